#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/result.hpp"
#include "foundation/time.hpp"

// The agent's durable state: paired websites, permissions, requests with their outcomes, the audit log.
namespace vezuz_izev {

enum class SigningRequestState {
  pending_website_pairing,
  pending_token_permission,
  pending_confirmation,
  signing,
  succeeded,
  rejected,
  failed,
};

// As it is stored and as pages are told it: "pending_confirmation".
std::string_view signing_request_state_text(SigningRequestState state);

// Begins the origin of a request that comes from a program and not from a website.
inline constexpr std::string_view PKCS11_ORIGIN_PREFIX = "PKCS#11 · ";

struct SigningRequestRecord {
  std::string id;
  std::string client_request_id;
  std::string origin;  // canonical, or the prefix above and the program's name
  std::string token_id;
  std::string digest_sha256;  // upper-case hexadecimal, or a batch's binding text
  std::optional<std::string> description;
  SigningRequestState state = SigningRequestState::pending_confirmation;
  std::string created_at;
  std::optional<std::string> resolved_at;
  std::optional<std::string> result_json;
  std::optional<std::string> error_code;
};

struct NewSigningRequest {
  std::string id;
  std::string client_request_id;
  std::string origin;
  std::string token_id;
  std::string digest_sha256;
  std::optional<std::string> description;
  SigningRequestState state = SigningRequestState::pending_confirmation;
};

// Every operation on an open store fails as `internal_error`, in words for a page. This is the cause alone,
// for the window.
std::string store_error_text(const ServiceError& error);

std::string damaged_state_advice(const std::string& file);

// One connection behind one lock. What a call changes stands or falls together with its rows in the audit
// log. Safe from any thread; each call may wait for the disk.
class SignerStore {
 public:
  // ":memory:" keeps the state for the life of the process. Failures: "state_directory",
  // "schema_too_new", "damaged", "sqlite".
  static Result<std::shared_ptr<SignerStore>> open(const std::filesystem::path& path,
                                                   WallClock clock = system_time);
  ~SignerStore();

  Result<std::optional<SigningRequestRecord>> find_request(const std::string& id);

  // The newest request with that identifier.
  Result<std::optional<SigningRequestRecord>> find_request_by_client_id(const std::string& origin,
                                                                        const std::string& client_request_id);
  // By that request or an earlier one.
  Result<bool> newest_payload_was_signed(const std::string& origin, const std::string& client_request_id);
  Result<bool> website_is_paired(const std::string& origin);
  Result<bool> token_is_allowed_for_website(const std::string& origin, const std::string& token_id);

  Result<SigningRequestRecord> insert_signing_request(const NewSigningRequest& request);

  // Whatever the state was before. An absent result or error code keeps the stored one, but a success has no
  // error.
  Result<> update_request_state(const std::string& id, SigningRequestState state,
                                std::optional<std::string> result_json = {},
                                std::optional<std::string> error_code = {});

  // The same, but only while the request stands at `signing`. Tells whether it did.
  Result<bool> complete_request(const std::string& id, SigningRequestState state,
                                std::optional<std::string> result_json,
                                std::optional<std::string> error_code = {});

  // The person cancels from the history: only while the request still waits for a confirmation. Tells whether
  // it did. Close the request's dialog after this and not before, or its refusal is recorded as the reason.
  Result<bool> cancel_pending_request(const std::string& id);

  // Closes a request that no outcome was recorded for. Tells whether there was anything to close. The audit
  // log names the source. Where this cannot be written, `reconcile_pkcs11_requests` does it later.
  Result<bool> fail_unfinished_request(const std::string& id, std::string_view error_code,
                                       std::string_view source = "request_drop_guard");

  Result<> record_website_pairing(const std::string& origin);
  Result<> grant_token_to_website(const std::string& origin, const std::string& token_id, bool pair_website,
                                  bool allow_token);

  Result<std::vector<SigningRequestRecord>> list_recent_requests(int count);  // newest first

  // Fails PKCS#11 requests whose module has not reported for ten minutes; returns how many.
  Result<int> reconcile_pkcs11_requests();

  // Whether an operation has met damage. Opening the store reads only a part of it.
  bool is_damaged() const;

  // For the upkeep, which has a connection of its own.
  const std::string& file() const;        // as SQLite is told it
  std::int64_t last_earlier_row() const;  // of the requests, when the store was opened

 private:
  class Operation;
  struct State;
  explicit SignerStore(std::unique_ptr<State> state);

  std::unique_ptr<State> state_;
};

}  // namespace vezuz_izev
