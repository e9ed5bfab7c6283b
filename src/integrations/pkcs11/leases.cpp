#include "integrations/pkcs11/leases.hpp"

#include <csignal>

#include "foundation/encoding.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

constexpr std::size_t MAX_BRIDGE_LEASES = 128;

std::string new_lease_id() {
  std::array<std::uint8_t, 32> chance;
  random_bytes(chance);
  std::string id = base64url(chance);
  wipe(chance);
  return id;
}

bool has_ended(std::uint32_t process_id) {
  return ::kill(static_cast<pid_t>(process_id), 0) != 0 && errno == ESRCH;
}

}  // namespace

Result<std::string> LeaseStore::open(BridgeLease lease) {
  std::string id = new_lease_id();
  const auto lock = lock_and_prune();
  // Many programs end without logging out. Only when room is needed: one in a container reports a number that
  // means nothing here.
  if (entries_.size() >= MAX_BRIDGE_LEASES)
    std::erase_if(entries_,
                  [](const auto& entry) { return has_ended(entry.second.lease.caller.process_id); });
  if (entries_.size() >= MAX_BRIDGE_LEASES)
    return failure("too_many_sessions", "too many PKCS#11 login sessions are active");
  entries_.emplace(id, Entry{std::move(lease), limits_.clock() + lifetime()});
  return id;
}

Result<BridgeLease> LeaseStore::borrow(const std::string& id, const bridge_protocol::ReportedCaller& caller) {
  const auto lock = lock_and_prune();
  const auto found = entries_.find(id);
  if (found == entries_.end())
    return failure("login_required", "PKCS#11 login session is missing or expired");
  const BridgeLease& lease = found->second.lease;
  if (lease.caller != caller)
    return failure("caller_mismatch", "PKCS#11 login session belongs to a different reported caller");
  return BridgeLease{.token = lease.token,
                     .caller = lease.caller,
                     .pin = lease.pin ? std::optional(lease.pin->copy()) : std::nullopt,
                     .trusted_pin_entry = lease.trusted_pin_entry};
}

bool LeaseStore::close(const std::string& id, std::uint32_t process_id) {
  const auto lock = lock_and_prune();
  const auto found = entries_.find(id);
  if (found == entries_.end() || found->second.lease.caller.process_id != process_id) return false;
  entries_.erase(found);
  return true;
}

void LeaseStore::close_all_with(const std::string& token_id, const SecretText& pin) {
  const auto lock = lock_and_prune();
  std::erase_if(entries_, [&](const auto& entry) {
    const BridgeLease& lease = entry.second.lease;
    return lease.token.token_id == token_id && lease.pin && lease.pin->view() == pin.view();
  });
}

void LeaseStore::prune_expired_leases() {
  lock_and_prune();
}

std::unique_lock<std::mutex> LeaseStore::lock_and_prune() {
  std::unique_lock lock(mutex_);
  const SteadyTime now = limits_.clock();
  std::erase_if(entries_, [now](const auto& entry) { return entry.second.expires_at <= now; });
  return lock;
}

}  // namespace vezuz_izev::pkcs11
