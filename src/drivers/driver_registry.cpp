#include <algorithm>
#include <stdexcept>

#include "drivers/token_driver.hpp"

namespace vezuz_izev {
namespace {

bool is_fingerprint(std::string_view text) {
  return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

}  // namespace

void DriverRegistry::append(std::string name_space, std::unique_ptr<TokenDriver> driver) {
  if (std::ranges::find(entries_, name_space, &Entry::name_space) != entries_.end())
    throw std::logic_error("driver namespace is already registered");
  entries_.push_back({std::move(name_space), std::move(driver)});
}

Result<TokenDriver*> DriverRegistry::driver_of(std::string_view token_id) const {
  const auto colon = token_id.find(':');
  if (colon == 0 || colon == std::string_view::npos || !is_fingerprint(token_id.substr(colon + 1)))
    return failure("token_not_found", "invalid token identifier");

  const auto entry = std::ranges::find(entries_, token_id.substr(0, colon), &Entry::name_space);
  if (entry == entries_.end()) return failure("token_not_found", "no driver owns this token namespace");
  return entry->driver.get();
}

}  // namespace vezuz_izev
