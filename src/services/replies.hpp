#pragma once

#include <optional>

#include "services/service_facts.hpp"

namespace vezuz_izev::services {

enum class Blame { requester, responder };

// One code has several statuses, by who raises it; so a refusal carries its own.
struct Refusal {
  unsigned status;
  ServiceError error;
  Blame blame = Blame::requester;
};

template <class T>
using Outcome = std::expected<T, Refusal>;

std::unexpected<Refusal> refuse(unsigned status, ServiceError error, Blame blame = Blame::requester);

// For errors of the signing service, where the code alone decides.
std::unexpected<Refusal> map_sign_error(const ServiceFacts& facts, ServiceError error);

// What a reply says back, once it is known.
struct Echo {
  std::optional<std::string> origin;      // canonical; brings the CORS headers
  std::optional<std::string> request_id;  // as received, also when it is refused
};

struct SignedDocument {
  std::string signing_request_id;
  Bytes content;
};

HttpResponse dss_error_response(const ServiceFacts& facts, const Refusal& refusal, const Echo& echo = {});
HttpResponse dss_success_response(const ServiceFacts& facts, std::string_view document_id,
                                  const SignedDocument& document, const Echo& echo);
HttpResponse preflight_response(const std::string& origin);

}  // namespace vezuz_izev::services
