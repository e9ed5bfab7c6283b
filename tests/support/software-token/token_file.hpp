#pragma once

#include <filesystem>
#include <string_view>

#include "tests/support/software-token/software_card.hpp"

namespace vezuz_izev::testing {

// "name=Công ty A; issuer=VIRI ROOT CA; tax=0101234567; serial=5404FF; expired; without-key". What is left
// out has a default. Throws std::invalid_argument with a text for people.
struct CertificateWish {
  IdentityOptions options;
  bool with_key = true;
};
CertificateWish parse_certificate_wish(std::string_view text, int number);

// Identities that were kept in the folder by an earlier run, in their order; none where there is no folder
// yet.
std::vector<HeldIdentity> load_identities(const std::filesystem::path& folder);
void keep_identities(const std::filesystem::path& folder, const std::vector<HeldIdentity>& identities);

}  // namespace vezuz_izev::testing
