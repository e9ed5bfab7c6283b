#include "remote/holder/opened_links.hpp"

namespace vezuz_izev::remote {

OpenedLinks::Opening OpenedLinks::open(const std::string& request_hash) {
  std::lock_guard lock(known_->mutex);
  std::shared_ptr<Decision>& decision = known_->decisions[request_hash];
  if (decision) return {decision, false};

  decision = std::make_shared<Decision>();
  auto forget = [known = known_, request_hash, decision](Decision*) {
    std::unique_lock lock(known->mutex);
    known->decisions.erase(request_hash);
    lock.unlock();
    decision->settled.fire();
  };
  return {std::shared_ptr<Decision>(decision.get(), std::move(forget)), true};
}

}  // namespace vezuz_izev::remote
