#pragma once

#include <variant>

#include "foundation/bytes.hpp"
#include "foundation/result.hpp"

namespace vezuz_izev::efy_com_vn {

inline constexpr std::string_view CERTIFICATE_SERVICE = "efy_GetCertificate";
inline constexpr std::string_view SIGNING_SERVICE = "efy_Sign";

// The beginning of a page's text, for a dialog or an error message. The whole may have megabytes: it would
// stall the window, fill the history, and grow sevenfold when it is escaped.
std::string_view excerpt(std::string_view text);

// What the portal says about a document of either kind, as it was written.
struct Filing {
  std::string id_session;
  std::string serial_number;
  std::string name;
  std::string date_sign;  // Vietnamese time: "2024-05-02 08:30:00"
  std::string tax_code;
};

struct GetCertificate {};
struct EfyXmlSignRequest {
  Filing filing;
  Bytes xml;                           // UTF-8
  std::vector<std::string> node_sign;  // the element that gets the signature, from the root on; never empty
};
struct EfyPdfSignRequest {
  Filing filing;
  Bytes pdf;
  bool wants_certificate = false;  // in the reply
};

using EfyRequest = std::variant<GetCertificate, EfyXmlSignRequest, EfyPdfSignRequest>;

// Reads JSON5, and checks all that needs neither the token nor the document's structure. Of a failure only
// the message reaches the page.
Result<EfyRequest> parse_efy_envelope(std::string_view text);

}  // namespace vezuz_izev::efy_com_vn
