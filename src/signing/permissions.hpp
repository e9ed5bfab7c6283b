#pragma once

#include "signing/service.hpp"

// What a person has allowed a website: to send requests at all, and to use a token. Each signature asks anew.
namespace vezuz_izev {

// What an approval grants besides the signature, because it was still missing.
struct ApprovalScope {
  bool pair_website = false;
  bool allow_token = false;
};

Result<ApprovalScope> missing_permissions(SignerStore& store, const std::string& origin,
                                          const std::string& token_id);
std::vector<std::string> approval_scope_notes(ApprovalScope scope);

// The parts that are there, with a blank line between them; nothing when none has text.
std::optional<std::string> join_description_and_notes(std::optional<std::string> description,
                                                      std::string notes);

// The canonical origin, once the person has allowed the website to connect; asks only when that is still
// open. The service and the signal must outlive the call.
Task<Result<std::string>> confirm_website_pairing(SigningService& service, std::string origin,
                                                  CancellationSignal& cancellation);

}  // namespace vezuz_izev
