#pragma once

#include "signing/store.hpp"

// The bookkeeping of one stored request, from its row to its recorded outcome.
namespace vezuz_izev {

// Dropped before an outcome was reported, it closes the row as cancelled. So no request stays open, whatever
// ends a flow: an error, a store that fails, or a client that hangs up.
class RequestDropGuard {
 public:
  struct Subject {
    std::string request_id;
    std::string operation;   // names the flow in telemetry
    std::string token_type;  // token_type_label()
    std::string origin;
    std::uint64_t item_count = 1;
  };

  RequestDropGuard(std::shared_ptr<SignerStore> store, Subject subject);
  RequestDropGuard(RequestDropGuard&& other) noexcept;
  RequestDropGuard& operator=(RequestDropGuard&&) = delete;
  ~RequestDropGuard();

  const std::string& request_id() const { return subject_.request_id; }
  bool pending() const { return store_ != nullptr; }

  // For a request whose outcome somebody else will record.
  void disarm() { store_ = nullptr; }

 private:
  friend std::unexpected<ServiceError> fail_request(RequestDropGuard& guard, ServiceError error);
  friend void report_request_succeeded(RequestDropGuard& guard);
  friend void report_request_rejected(RequestDropGuard& guard);
  void report(std::string event, std::string error_code);  // the last word: disarms the guard

  std::shared_ptr<SignerStore> store_;  // absent once an outcome was reported
  Subject subject_;
  std::chrono::steady_clock::time_point started_ = std::chrono::steady_clock::now();
};

// Reports the request and hands out its guard. The row must exist.
RequestDropGuard start_request_telemetry(std::shared_ptr<SignerStore> store,
                                         RequestDropGuard::Subject subject);

// Records the failure, in the row too, and passes the error on. If the store refuses, the guard stays armed
// and tries again when it is dropped.
std::unexpected<ServiceError> fail_request(RequestDropGuard& guard, ServiceError error);

// The row already holds these outcomes.
void report_request_succeeded(RequestDropGuard& guard);
void report_request_rejected(RequestDropGuard& guard);

}  // namespace vezuz_izev
