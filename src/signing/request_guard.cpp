#include "signing/request_guard.hpp"

#include "telemetry/telemetry.hpp"

namespace vezuz_izev {

RequestDropGuard::RequestDropGuard(std::shared_ptr<SignerStore> store, Subject subject)
    : store_(std::move(store)), subject_(std::move(subject)) {}

RequestDropGuard::RequestDropGuard(RequestDropGuard&& other) noexcept = default;

RequestDropGuard::~RequestDropGuard() {
  if (!pending()) return;
  std::ignore = store_->fail_unfinished_request(subject_.request_id, "request_cancelled");
  report("signing_cancelled", "request_cancelled");
}

void RequestDropGuard::report(std::string event, std::string error_code) {
  store_ = nullptr;
  const auto elapsed = std::chrono::steady_clock::now() - started_;
  send_telemetry_event({.event = std::move(event),
                        .operation = subject_.operation,
                        .error_code = std::move(error_code),
                        .token_type = sanitize_telemetry_value(subject_.token_type, "unknown"),
                        .origin = telemetry_origin_label(subject_.origin),
                        .item_count = subject_.item_count,
                        .duration = std::chrono::duration_cast<std::chrono::milliseconds>(elapsed)});
}

RequestDropGuard start_request_telemetry(std::shared_ptr<SignerStore> store,
                                         RequestDropGuard::Subject subject) {
  send_telemetry_event({.event = "signing_requested",
                        .operation = subject.operation,
                        .token_type = sanitize_telemetry_value(subject.token_type, "unknown"),
                        .origin = telemetry_origin_label(subject.origin),
                        .item_count = subject.item_count});
  return RequestDropGuard(std::move(store), std::move(subject));
}

std::unexpected<ServiceError> fail_request(RequestDropGuard& guard, ServiceError error) {
  if (!guard.pending()) return std::unexpected(std::move(error));
  const auto recorded = guard.store_->update_request_state(guard.request_id(), SigningRequestState::failed,
                                                           std::nullopt, error.code);
  if (recorded) guard.report("signing_failed", sanitize_telemetry_value(error.code, "other"));
  return std::unexpected(std::move(error));
}

void report_request_succeeded(RequestDropGuard& guard) {
  if (guard.pending()) guard.report("signing_succeeded", "none");
}

void report_request_rejected(RequestDropGuard& guard) {
  if (guard.pending()) guard.report("signing_cancelled", "signing_rejected");
}

}  // namespace vezuz_izev
