#pragma once

#include <unordered_map>

#include "foundation/time.hpp"
#include "integrations/pkcs11/agent_key.hpp"
#include "net/http.hpp"

namespace vezuz_izev::pkcs11 {

// The nonces of the last minute. Safe from any thread.
class NonceCache {
 public:
  // False for a nonce that was seen, and for all while the cache is full: to forget one early would let its
  // request be replayed.
  bool remember_nonce(const std::string& nonce, std::uint64_t now);

 private:
  std::mutex mutex_;
  std::unordered_map<std::string, std::uint64_t> accepted_at_;
};

// What the proof of a request covers, beside its own headers.
struct ProvenParts {
  std::string_view method;
  std::string_view path;
  std::string_view body;
};

// The nonce of a request that is fresh, new and made with the key. Why another is refused, nobody is told.
std::optional<std::string> verify_bridge_request(const AgentKey& key, NonceCache& nonces,
                                                 const HttpHeaders& headers, const ProvenParts& parts,
                                                 UtcTime time);

}  // namespace vezuz_izev::pkcs11
