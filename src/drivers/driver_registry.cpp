#include <algorithm>
#include <stdexcept>

#include "drivers/adapter_rules.hpp"
#include "drivers/token_readers.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

bool is_fingerprint(std::string_view text) {
  return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

// A certificate without its key, or with a key of another kind, can be shown but not signed with.
bool can_sign(const CardCertificate& card) {
  return card.has_private_key && card.certificate.rsa_modulus_size() > 0;
}

}  // namespace

void DriverRegistry::append(TokenDriver driver) {
  if (std::ranges::find(drivers_, driver.name_space, &TokenDriver::name_space) != drivers_.end())
    throw std::logic_error("driver namespace is already registered");
  drivers_.push_back(std::move(driver));
}

Result<const TokenDriver*> DriverRegistry::driver_of(std::string_view token_id) const {
  const auto colon = token_id.find(':');
  if (colon == 0 || colon == std::string_view::npos || !is_fingerprint(token_id.substr(colon + 1)))
    return failure("token_not_found", "invalid token identifier");

  const auto driver = std::ranges::find(drivers_, token_id.substr(0, colon), &TokenDriver::name_space);
  if (driver == drivers_.end()) return failure("token_not_found", "no driver owns this token namespace");
  return &*driver;
}

std::vector<DriverCertificate> DriverRegistry::certificates_in(const TokenReader& reader) const {
  std::vector<DriverCertificate> certificates;
  for (const CardCertificate& card : reader.certificates()) {
    const auto driver = std::ranges::find_if(drivers_, [&](const TokenDriver& candidate) {
      return (candidate.uses_usb || !reader.road->is_usb) && candidate.takes(card.certificate);
    });
    if (driver != drivers_.end() && can_sign(card))
      certificates.push_back(driver_certificate(driver->name_space, card.certificate));
  }
  return certificates;
}

}  // namespace vezuz_izev
