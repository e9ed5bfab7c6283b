#include "foundation/encoding.hpp"
#include "signing/signing.hpp"
#include "signing/while_wanted.hpp"

namespace vezuz_izev {
namespace {

constexpr FlowTexts DIGEST{
    .operation = "digest",
    .token_choice_title = "Chọn token để ký",
    .identifier_conflict = "clientRequestId is already bound to a different digest",
    .rejection = "local operator rejected the signing request",
    .certificate_change = "USB token changed certificate during signing",
};

constexpr FlowTexts LEGACY_SHA1{
    .operation = "sha1_digest",
    .token_choice_title = "Chọn token để ký D-Erazado",
    .identifier_conflict = "client request ID is already bound to a different SHA-1 payload",
    .shared_token_refusal = "legacy SHA-1 signing is only supported on a local USB token",
    .rejection = "local operator rejected the D-Erazado signing request",
    .certificate_change = "USB token changed certificate during legacy SHA-1 signing",
};

Result<SignedDigest> record_signed_digest(const SigningCall& call, StoredRequest& request,
                                          const TokenSignature& signature, SecretText pin) {
  SignedDigest result{request.id(), base64(signature.signature), signature.signer(), signature.algorithm};
  auto recorded =
      record_success(call, request, result.certificate, signed_digest_json(result), std::move(pin));
  if (!recorded) return pass_on(recorded);
  return result;
}

}  // namespace

Result<Sha256> decode_digest(std::string_view text) {
  const auto bytes = decode_base64(text);
  if (!bytes) return failure("invalid_digest", "digestBase64 is invalid");
  Sha256 digest;
  if (bytes->size() != digest.size())
    return failure("invalid_digest", "digest must decode to exactly 32 SHA-256 bytes");
  std::ranges::copy(*bytes, digest.begin());
  return digest;
}

Task<Result<SignedDigest>> sign_digest(Caller caller, std::string digest_base64) {
  if (auto valid = make_origin_canonical(caller); !valid) co_return pass_on(valid);
  auto digest = decode_digest(digest_base64);
  if (!digest) co_return pass_on(digest);

  const SigningCall call{std::move(caller), DIGEST, hex_upper(*digest)};
  auto stored = co_await open_request(call);
  if (!stored) co_return pass_on(stored);

  const std::string& token_id = stored->token.entry.token_id;
  Result<TokenSignature> signature;
  SecretText pin;
  if (stored->token.entry.remote) {
    if (auto begun = begin_remote_signing(call, *stored); !begun) co_return pass_on(begun);
    RemoteDigestRequest remote{.origin = call.origin,
                               .request_id = stored->id(),
                               .description = call.description,
                               .digest = *digest,
                               .cancellation = call.cancellation};
    signature = co_await sign_via_remote_token(*call.service->remote_tokens, token_id, std::move(remote));
  } else {
    auto prompt = word_digest_prompt(call, *stored, call.description);
    auto approval = co_await obtain_approval(call, *stored, std::move(prompt));
    if (!approval) co_return pass_on(approval);
    pin = std::move(approval->pin);
    SecretText pin_for_token = pin.copy();
    auto signing = call.service->backend->sign_sha256_digest(token_id, *digest, std::move(pin_for_token));
    signature = co_await while_wanted(call.cancellation, std::move(signing));
  }
  if (!signature) co_return fail_request(stored->guard, std::move(signature.error()));
  co_return record_signed_digest(call, *stored, *signature, std::move(pin));
}

Task<Result<SignedDigest>> sign_legacy_sha1_digest(Caller caller, Sha1 digest) {
  if (auto valid = make_origin_canonical(caller); !valid) co_return pass_on(valid);

  const SigningCall call{std::move(caller), LEGACY_SHA1, hex_upper(sha256(digest))};
  auto stored = co_await open_request(call);
  if (!stored) co_return pass_on(stored);

  const std::string digest_text = "D-Erazado legacy SHA-1 digest:\n" + hex_upper(digest);
  auto prompt = word_digest_prompt(call, *stored, join_description_and_notes(call.description, digest_text));
  auto approval = co_await obtain_approval(call, *stored, std::move(prompt));
  if (!approval) co_return pass_on(approval);

  SecretText pin_for_token = approval->pin.copy();
  auto signing =
      call.service->backend->sign_sha1_digest(stored->token.entry.token_id, digest, std::move(pin_for_token));
  auto signature = co_await while_wanted(call.cancellation, std::move(signing));
  if (!signature) co_return fail_request(stored->guard, std::move(signature.error()));
  co_return record_signed_digest(call, *stored, *signature, std::move(approval->pin));
}

}  // namespace vezuz_izev
