#pragma once

#include "verification/path_certificate.hpp"

namespace vezuz_izev::verification {

struct PemSection {
  std::string label;  // "CERTIFICATE"
  Bytes content;
};

// Every section of a text in its order, a damaged one as what is wrong with it: OpenSSL's reader would lose
// the sound one behind it.
std::vector<Outcome<PemSection>> read_pem_sections(std::string_view text);

std::optional<Bytes> first_pem_content(std::string_view text);

// Strict Base64, but for ASCII white space anywhere.
std::optional<Bytes> decode_base64_lines(std::string_view text);

}  // namespace vezuz_izev::verification
