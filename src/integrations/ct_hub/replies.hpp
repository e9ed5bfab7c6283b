#pragma once

#include "foundation/json.hpp"
#include "foundation/result.hpp"
#include "net/http.hpp"

namespace vezuz_izev::ct_hub {

// What the page reads as "status".
inline constexpr unsigned SUCCEEDED = 200;
inline constexpr unsigned NO_CERTIFICATE = 301;
inline constexpr unsigned NOT_FOUND = 404;
inline constexpr unsigned FAILED = 500;

struct CtHubEnvelope {
  unsigned status;
  std::string message;
  Json data = "";
};

template <class T>
using Outcome = std::expected<T, CtHubEnvelope>;

std::unexpected<CtHubEnvelope> refuse(std::string message);

// For the signing service's errors only: the endpoint's own are FAILED, whatever they are about.
std::unexpected<CtHubEnvelope> map_service_error(ServiceError error);

std::string write_ct_hub_envelope(CtHubEnvelope envelope);

// Always HTTP 200. Without an origin no page may read it.
HttpResponse ct_hub_response(std::string body, std::optional<std::string_view> origin);

}  // namespace vezuz_izev::ct_hub
