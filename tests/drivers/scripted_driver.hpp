#pragma once

#include <atomic>
#include <functional>
#include <stdexcept>
#include <thread>

#include "drivers/token_driver.hpp"

namespace vezuz_izev::testing {

// Answers what it is told to, and notices two calls at once.
class ScriptedDriver final : public TokenDriver {
 public:
  struct Script {
    std::function<Result<std::vector<DriverCertificate>>()> list = [] {
      return std::vector<DriverCertificate>();
    };
    std::size_t signatures_too_many = 0;
    bool throws = false;
    std::atomic<int> signings = 0;
  };
  static inline std::atomic<int> running = 0;
  static inline std::atomic<bool> overlapped = false;

  explicit ScriptedDriver(std::shared_ptr<Script> script) : script_(std::move(script)) {}

  Result<std::vector<DriverCertificate>> list_certificates(CardReadings&) override { return script_->list(); }
  Result<> verify_pin(std::string_view, const SecretText&) override {
    if (script_->throws) throw std::runtime_error("driver is broken");
    return {};
  }
  Result<std::vector<TokenSignature>> sign_sha256_digests(std::string_view,
                                                          const std::vector<Sha256>& digests,
                                                          const SecretText&) override {
    return sign(digests.size());
  }
  Result<std::vector<TokenSignature>> sign_sha1_digests(std::string_view, const std::vector<Sha1>& digests,
                                                        const SecretText&) override {
    return sign(digests.size());
  }

 private:
  Result<std::vector<TokenSignature>> sign(std::size_t count) {
    ++script_->signings;
    if (running++ > 0) overlapped = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    --running;
    return std::vector<TokenSignature>(count + script_->signatures_too_many);
  }

  std::shared_ptr<Script> script_;
};

}  // namespace vezuz_izev::testing
