#include "remote/known_links.hpp"

#include <algorithm>

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t MOST_LINKS = 64;

}  // namespace

void KnownLinks::add(std::string request_hash, UnixSeconds invite_expires_at, UnixSeconds now) {
  std::lock_guard lock(mutex_);
  forget_expired(now);
  if (expiries_.size() == MOST_LINKS)
    expiries_.erase(std::ranges::min_element(expiries_, {}, [](const auto& link) { return link.second; }));
  expiries_[std::move(request_hash)] = invite_expires_at;
}

bool KnownLinks::contain(const std::string& request_hash, UnixSeconds now) {
  std::lock_guard lock(mutex_);
  forget_expired(now);
  return expiries_.contains(request_hash);
}

void KnownLinks::forget_expired(UnixSeconds now) {
  std::erase_if(expiries_, [now](const auto& link) { return link.second < now; });
}

}  // namespace vezuz_izev::remote
