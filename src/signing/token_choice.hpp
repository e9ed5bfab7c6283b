#pragma once

#include "signing/service.hpp"

// Which token signs. The service and the signal must outlive the calls that take them.
namespace vezuz_izev {

// What is known now, without reading a token: local tokens first, then by name. Certificates that have ended
// are on none of these lists.
std::vector<TokenCertificateEntry> list_local_and_remote_tokens(SigningService& service);

// The same list, for whoever looks for a certificate of some kind. The tokens are read when none is known,
// when a certificate has ended, because it may have been renewed, and when none of the kind is known.
// Strangers who keep asking for what is not there have them read only now and then.
using Wanted = std::function<bool(const TokenCertificateEntry&)>;
Task<Result<std::vector<TokenCertificateEntry>>> list_available_tokens(SigningService& service,
                                                                       Wanted is_wanted);

// The same list; the tokens are read in any case. A driver's error does not hide shared tokens.
Task<Result<std::vector<TokenCertificateEntry>>> refresh_token_list(SigningService& service);

// Whether its holder lets the origin make that many signatures with it now.
bool shared_token_is_granted(SigningService& service, std::string_view origin, std::uint32_t signature_count,
                             std::string_view token_id);

// Ready, with quota for that many signatures; a shared token must also be granted to the origin.
bool token_is_eligible(SigningService& service, std::string_view origin, std::uint32_t signature_count,
                       const TokenCertificateEntry& entry);

// What a dialog calls the token that signs: whose it is, by name, company and tax code. One holder's several
// certificates are told apart by their serial numbers and ends.
std::string token_label(SigningService& service, const TokenCertificateEntry& entry);

std::string describe_token_entry(const TokenCertificateEntry& entry, UtcTime now);
std::vector<ConfirmationChoice> token_choice_items(const std::vector<TokenCertificateEntry>& entries,
                                                   UtcTime now);
std::optional<TokenCertificateEntry> find_certificate_entry(std::vector<TokenCertificateEntry> entries,
                                                            std::string_view token_id);

struct TokenChoiceRequest {
  std::string origin;              // canonical
  std::string preferred_token_id;  // empty: none. A preferred token is never replaced by another.
  std::string title;               // of the dialog, which is shown only when several tokens qualify
  std::uint32_t signature_count = 1;
};

Task<Result<TokenCertificateEntry>> select_token(SigningService& service, TokenChoiceRequest request,
                                                 CancellationSignal& cancellation);

}  // namespace vezuz_izev
