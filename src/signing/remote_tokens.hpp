#pragma once

#include <map>
#include <shared_mutex>

#include "async/async.hpp"
#include "drivers/records.hpp"
#include "foundation/time.hpp"

// Tokens that paired machines share with this one, as the signing service sees them.
namespace vezuz_izev {

struct RemoteDigestRequest {
  std::string origin;
  std::string request_id;
  std::string holder_token_id;
  TokenCertificateEntry token;
  std::optional<std::string> description;
  Sha256 digest;
  std::shared_ptr<CancellationSignal> cancellation = std::make_shared<CancellationSignal>();
};

struct RemotePdfRequest {
  std::string origin;
  std::string request_id;
  std::string holder_token_id;
  TokenCertificateEntry token;
  std::string file_name;
  Bytes pdf;
  std::optional<std::string> description;
  std::string signature_id;
  VisualSignatureMode visual_signature_mode = VisualSignatureMode::automatic;
  std::shared_ptr<CancellationSignal> cancellation = std::make_shared<CancellationSignal>();
};

// The way to the machine that holds the token. Nobody is asked there: the person here approves each request
// with the share's temporary PIN. A session that has ended, or ends before it answers, gives
// `remote_disconnected`.
class RemoteHolder {
 public:
  virtual ~RemoteHolder() = default;
  virtual Task<Result<TokenSignature>> sign_digest(RemoteDigestRequest request) = 0;
  virtual Task<Result<SignedPdf>> sign_pdf(RemotePdfRequest request) = 0;
};

struct RemoteTokenEntry {
  TokenCertificateEntry token;       // status "ready", or "reconnecting" while the session is being resumed
  std::string holder_token_id;       // the token's name on the holder's machine
  std::vector<std::string> origins;  // what the grant covers: exact origins and wildcard patterns
  std::shared_ptr<RemoteHolder> session;
  WallClock clock = system_time;  // by which the grant ends
};

struct RemoteTokenRegistry {
  std::shared_mutex mutex;
  std::map<std::string, RemoteTokenEntry> entries;  // by the name under which this machine lists the token
};

ServiceError remote_disconnected_error();
ServiceError remote_reconnecting_error();
ServiceError wrong_temporary_pin_error();

// Both machines check which certificate signed, and say the same when it is another.
inline constexpr std::string_view REMOTE_CERTIFICATE_CHANGE =
    "USB token changed certificate during remote signing";
inline constexpr std::string_view REMOTE_PDF_CERTIFICATE_CHANGE =
    "USB token changed certificate during remote PDF signing";

void prune_expired_remote_tokens(RemoteTokenRegistry& registry);

// Forgets expired grants first.
std::vector<TokenCertificateEntry> snapshot_remote_tokens(RemoteTokenRegistry& registry);

// Looks at this one only: its holder may share hundreds, each as large as it likes.
bool remote_token_is_granted(RemoteTokenRegistry& registry, std::string_view origin,
                             std::uint32_t signature_count, const std::string& token_id);

struct RemoteGrant {
  std::shared_ptr<RemoteHolder> session;
  std::string holder_token_id;
  TokenCertificateEntry token;
};

// Whether the token may sign for the origin now, and the way to it.
Result<RemoteGrant> check_remote_token_grant(RemoteTokenRegistry& registry, std::string_view origin,
                                             const std::string& token_id);

// The request's token is filled in here. The registry must outlive the call. The other machine is not
// believed: a result that names another certificate than the token's, or a digest's signature that does not
// verify with it, gives `certificate_mismatch`, and anything but the document with its signature
// `document_signing_failed`.
Task<Result<TokenSignature>> sign_via_remote_token(RemoteTokenRegistry& registry, std::string token_id,
                                                   RemoteDigestRequest request);
Task<Result<SignedPdf>> sign_pdf_via_remote_token(RemoteTokenRegistry& registry, std::string token_id,
                                                  RemotePdfRequest request);

}  // namespace vezuz_izev
