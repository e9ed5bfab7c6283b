#pragma once

#include "bridge-protocol/records.hpp"
#include "integrations/pkcs11/pkcs11.hpp"

namespace vezuz_izev::pkcs11 {

// What a login has established.
struct BridgeLease {
  TokenCertificateEntry token;  // as it was then
  bridge_protocol::ReportedCaller caller;
  std::optional<SecretText> pin;   // none where the token's holder verifies the user
  bool trusted_pin_entry = false;  // the PIN was typed into our own window, which counts as the approval
};

// In memory only. An expired lease is never seen. Safe from any thread.
class LeaseStore {
 public:
  explicit LeaseStore(BridgeLimits limits) : limits_(std::move(limits)) {}

  std::chrono::seconds lifetime() const { return limits_.lease_lifetime; }

  Result<std::string> open(BridgeLease lease);  // its identifier, or `too_many_sessions`

  // A copy for one signature; `login_required` or `caller_mismatch`.
  Result<BridgeLease> borrow(const std::string& id, const bridge_protocol::ReportedCaller& caller);

  bool close(const std::string& id, std::uint32_t process_id);  // false when that process has no such lease

  void close_all_with(const std::string& token_id, const SecretText& pin);

  void prune_expired_leases();

 private:
  struct Entry {
    BridgeLease lease;
    SteadyTime expires_at;
  };
  std::unique_lock<std::mutex> lock_and_prune();

  const BridgeLimits limits_;
  std::mutex mutex_;
  std::map<std::string, Entry> entries_;
};

}  // namespace vezuz_izev::pkcs11
