#pragma once

#include "signing/service.hpp"

// A program's signature in the window and in the history, whichever end speaks to the token. The service and
// the signal must outlive the calls that take them.
namespace vezuz_izev::pkcs11 {

struct BridgeSigningContext {
  std::string client_request_id;
  std::string caller_text;  // for the dialog
  std::string origin;       // for the history; begins with PKCS11_ORIGIN_PREFIX
  std::string mechanism;
  std::string token_text;
  std::string token_id;
  std::string digest_sha256;  // upper-case hexadecimal
  bool token_is_shared = false;
  std::optional<std::string> executable_path;
};

// Both give the identifier of a stored request that stands at `signing`; the second asks nobody.
Task<Result<std::string>> confirm_bridge_signing(SigningService& service, BridgeSigningContext context,
                                                 CancellationSignal& caller_gone);
Result<std::string> record_trusted_bridge_signing(SigningService& service,
                                                  const BridgeSigningContext& context);

// While it lives, telemetry hears of the request's outcome and how long it took.
class SignatureUnderWay {
 public:
  SignatureUnderWay(SigningService& service, std::string request_id, const TokenCertificateEntry& token);
  SignatureUnderWay(const SignatureUnderWay&) = delete;
  SignatureUnderWay& operator=(const SignatureUnderWay&) = delete;
  ~SignatureUnderWay();

 private:
  SigningService& service_;
  std::string request_id_;
};

// The signature's SHA-256 in hexadecimal, or the code of what went wrong.
using SigningOutcome = std::expected<std::string, std::string>;

// False when the request had already ended that way.
Result<bool> finish_bridge_signing_request(SigningService& service, const std::string& request_id,
                                           const SigningOutcome& outcome);

// The person approved, and refused when a shared token's temporary PIN was asked for. False when the request
// had ended already.
Result<bool> reject_bridge_signing_request(SigningService& service, const std::string& request_id);

}  // namespace vezuz_izev::pkcs11
