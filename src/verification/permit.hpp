#pragma once

#include <semaphore>

namespace vezuz_izev::verification {

// One of a semaphore's permits for as long as this lives; false when none was free. It never waits.
class Permit {
 public:
  explicit Permit(std::counting_semaphore<>& permits) : permits_(permits), is_held_(permits.try_acquire()) {}
  ~Permit() {
    if (is_held_) permits_.release();
  }
  Permit(const Permit&) = delete;
  Permit& operator=(const Permit&) = delete;

  explicit operator bool() const { return is_held_; }

 private:
  std::counting_semaphore<>& permits_;
  const bool is_held_;
};

}  // namespace vezuz_izev::verification
