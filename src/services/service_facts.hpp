#pragma once

#include <cstddef>
#include <string_view>

#include "net/server.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::services {

inline constexpr std::size_t LARGEST_XML = 16 << 20;

enum class Format { xml, pdf };

struct ServiceFacts {
  Format format;
  std::string_view profile;
  std::string_view signature_type;
  std::string_view media_type;  // of the signed document
  std::size_t body_limit;
  OversizedBody oversized_body;
  unsigned invalid_origin_status;  // for the header; the signing service's own refusal is 400 in both
  std::size_t longest_token_id;
};

inline constexpr ServiceFacts XML_SERVICE{
    .format = Format::xml,
    .profile = "urn:zarvo:profile:dss-x:xml-xades-baseline-b:1",
    .signature_type = "urn:ietf:rfc:3275",
    .media_type = "application/xml",
    .body_limit = 24 << 20,
    .oversized_body = OversizedBody::refused,
    .invalid_origin_status = 400,
    .longest_token_id = 512,
};

inline constexpr ServiceFacts PDF_SERVICE{
    .format = Format::pdf,
    .profile = "urn:zarvo:profile:dss-x:pdf-pades-baseline-b:1",
    .signature_type = "urn:ietf:rfc:3369",
    .media_type = "application/pdf",
    .body_limit = LARGEST_PDF * 4 / 3 + (2 << 20),
    .oversized_body = OversizedBody::handed_over,
    .invalid_origin_status = 403,
    .longest_token_id = 256,
};

}  // namespace vezuz_izev::services
