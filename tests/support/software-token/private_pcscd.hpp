#pragma once

#include <sys/types.h>

namespace vezuz_izev::testing {

// The real PC/SC daemon, with two virtual readers, for this process alone. The first one moves the process
// into a network and a /run of its own, where it stays; so make it before any thread.
class PrivatePcscd {
 public:
  static bool is_possible();  // false where this user may not make such a place

  PrivatePcscd() { start(); }
  ~PrivatePcscd() { stop(); }
  PrivatePcscd(const PrivatePcscd&) = delete;
  PrivatePcscd& operator=(const PrivatePcscd&) = delete;

  void start();
  void stop();   // in good order
  void crash();  // leaves its socket behind

 private:
  void end(int signal);

  pid_t process_ = -1;
};

}  // namespace vezuz_izev::testing
