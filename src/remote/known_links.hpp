#pragma once

#include <map>
#include <mutex>
#include <string>

#include "remote/wire/unix_time.hpp"

namespace vezuz_izev::remote {

// Links that must not be opened, or not again, until they have expired anyway.
class KnownLinks {
 public:
  void add(std::string request_hash, UnixSeconds invite_expires_at, UnixSeconds now);
  bool contain(const std::string& request_hash, UnixSeconds now);

 private:
  void forget_expired(UnixSeconds now);

  std::mutex mutex_;
  std::map<std::string, UnixSeconds> expiries_;  // by the request's hash, which covers its identifier
};

}  // namespace vezuz_izev::remote
