#pragma once

#include "foundation/encoding.hpp"
#include "signing/caller.hpp"
#include "signing/permissions.hpp"
#include "signing/request_guard.hpp"
#include "signing/token_choice.hpp"

// The steps that all signatures for websites share, in the order in which a flow takes them. A flow adds only
// what it signs and how.
namespace vezuz_izev {

// What one flow says that another does not.
struct FlowTexts {
  std::string_view operation;  // names the flow in telemetry
  std::string_view token_choice_title;
  std::string_view identifier_conflict;   // the client's identifier stands for something else already
  std::string_view shared_token_refusal;  // empty: tokens of paired machines may sign too
  std::string_view rejection;             // the person refused
  std::string_view certificate_change;    // another certificate signed than the chosen one
};

// Told how long a wait took and how it went.
using StageReport =
    std::function<void(std::string_view stage, std::string_view outcome, std::chrono::nanoseconds elapsed)>;

class StageTimer {
 public:
  StageTimer(const StageReport& report, std::string_view stage) : report_(report), name_(stage) {}
  void end(std::string_view outcome) const;

 private:
  const StageReport& report_;
  std::string_view name_;
  std::chrono::steady_clock::time_point started_ = std::chrono::steady_clock::now();
};

// The first step of every flow: from here on the caller's origin is canonical.
Result<> make_origin_canonical(Caller& caller);

// Lives as long as its flow; so the steps take it by reference.
struct SigningCall : Caller {
  const FlowTexts& texts;
  std::string
      bound_value;  // what the identifier stands for: a digest in hexadecimal, or a batch's binding text
  std::uint32_t item_count = 1;
  StageReport report_stage = nullptr;
};

struct ChosenToken {
  TokenCertificateEntry entry;
  std::uint64_t epoch = 0;  // of the token list, when the choice was made
};

struct StoredRequest {
  RequestDropGuard guard;
  ChosenToken token;
  ApprovalScope scope;  // still missing when the request was stored

  const std::string& id() const { return guard.request_id(); }
};

struct Approval {
  SecretText pin;
  std::optional<bool> timestamp;  // only from a PDF dialog
};

// Refuses an identifier that stands for something else. The same payload again is a new request.
Result<> check_identifier(const SigningCall& call);

// Whether what the caller's identifier last stood for was signed.
Result<bool> was_signed(const Caller& caller);

Task<Result<ChosenToken>> choose_token(const SigningCall& call);

// From here on the guard answers for the row.
Result<StoredRequest> store_request(const SigningCall& call, ChosenToken token,
                                    std::string request_id = new_uuid());

// The three steps above, for flows that have nothing to do between them.
Task<Result<StoredRequest>> open_request(const SigningCall& call);

// The dialog's words, as the website's profile has them.
ApprovalPrompt word_digest_prompt(const SigningCall& call, const StoredRequest& request,
                                  std::optional<std::string> description);

// Asks the person, records what the approval grants and moves the row on to signing. What the dialog shows as
// technical text is the bound value. `own_notes` have a fixed place, before those on the permissions.
Task<Result<Approval>> obtain_approval(const SigningCall& call, StoredRequest& request, ApprovalPrompt prompt,
                                       ConfirmationKind kind = ConfirmationKind::standard,
                                       std::vector<std::string> own_notes = {});

// On either of two paired machines, where the share's temporary PIN is the approval: moves the row on to
// signing.
Result<> begin_remote_signing(const SigningCall& call, StoredRequest& request);

// Fails the request when the website has gone.
Result<> check_connected(const SigningCall& call, StoredRequest& request);

ServiceError certificate_changed_error(const SigningCall& call);

// Checks that the chosen certificate signed, records the result and keeps the PIN for paired machines. `pin`
// is empty where none was typed for this request.
Result<> record_success(const SigningCall& call, StoredRequest& request, const CertificateIdentity& signer,
                        std::string result_json, SecretText pin);

}  // namespace vezuz_izev
