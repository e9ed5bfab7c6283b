#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "settings/settings.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t LARGEST_BATCH = 256;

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

constexpr FlowTexts SHA1_BATCH{
    .operation = "batch_digest",
    .token_choice_title = "Chọn token để ký hóa đơn D-Erazado",
    .identifier_conflict = "client request ID is already bound to a different invoice batch",
    .shared_token_refusal = "D-Erazado SHA-1 batch signing is only supported on a local USB token",
    .rejection = "local operator rejected the D-Erazado signing request",
    .certificate_change = "USB token changed certificate during D-Erazado batch signing",
};

// Stands for the whole batch: another order or another count gives another text.
std::string batch_binding_text(const std::vector<Sha1>& digests) {
  Bytes bytes;
  for (int shift = 56; shift >= 0; shift -= 8)
    bytes.push_back(static_cast<std::uint8_t>(std::uint64_t{digests.size()} >> shift));
  for (const Sha1& digest : digests) append_bytes(bytes, digest);
  return "BATCH-SHA1:SHA256:" + hex_upper(sha256(bytes));
}

Result<SignedDigest> record_signed_digest(const SigningCall& call, StoredRequest& request,
                                          const TokenSignature& signature, SecretText pin) {
  SignedDigest result{request.id(), base64(signature.signature), signature.signer(), signature.algorithm};
  auto recorded =
      record_success(call, request, result.certificate, signed_digest_json(result), std::move(pin));
  if (!recorded) return pass_on(recorded);
  return result;
}

ServiceError signature_count_error(std::size_t count) {
  return service_error("invalid_signature_count",
                       count == 0 ? "USB token returned no signatures for the D-Erazado batch"
                                  : "USB token returned an unexpected number of signatures");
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
                               .digest = *digest};
    signature = co_await sign_via_remote_token(*call.service->remote_tokens, token_id, std::move(remote));
  } else {
    auto prompt = word_digest_prompt(call, *stored, call.description);
    auto approval = co_await obtain_approval(call, *stored, std::move(prompt));
    if (!approval) co_return pass_on(approval);
    pin = std::move(approval->pin);
    SecretText pin_for_token = pin.copy();
    signature =
        co_await call.service->backend->sign_sha256_digest(token_id, *digest, std::move(pin_for_token));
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
  auto signature = co_await call.service->backend->sign_sha1_digest(stored->token.entry.token_id, digest,
                                                                    std::move(pin_for_token));
  if (!signature) co_return fail_request(stored->guard, std::move(signature.error()));
  co_return record_signed_digest(call, *stored, *signature, std::move(approval->pin));
}

Task<Result<BatchSignatureResult>> sign_sha1_digest_batch(Caller caller, std::vector<Sha1> digests,
                                                          StageReport report_stage) {
  if (auto valid = make_origin_canonical(caller); !valid) co_return pass_on(valid);
  if (!origin_is_listed(settings::MINVOICE_NET_ORIGINS, caller.origin))
    co_return failure("origin_not_allowed",
                      "modern D-Erazado compatibility accepts only verified D-Erazado origins");
  const std::size_t count = digests.size();
  if (count == 0 || count > LARGEST_BATCH)
    co_return failure("invalid_digest_count", "D-Erazado requires between 1 and 256 SHA-1 digests");

  const SigningCall call{std::move(caller), SHA1_BATCH, batch_binding_text(digests),
                         static_cast<std::uint32_t>(count), std::move(report_stage)};
  auto stored = co_await open_request(call);
  if (!stored) co_return pass_on(stored);

  const std::string batch_text =
      fmt::format("D-Erazado yêu cầu ký {} hóa đơn trong cùng một phiên PIN.", count);
  auto prompt = word_digest_prompt(call, *stored, join_description_and_notes(call.description, batch_text));
  auto approval = co_await obtain_approval(call, *stored, std::move(prompt));
  if (!approval) co_return pass_on(approval);

  SecretText pin_for_token = approval->pin.copy();
  const StageTimer stage(call.report_stage, "usb_signing");
  auto signatures = co_await call.service->backend->sign_sha1_digests(
      stored->token.entry.token_id, std::move(digests), std::move(pin_for_token));
  stage.end(signatures ? "ok" : "error");
  if (!signatures) co_return fail_request(stored->guard, std::move(signatures.error()));
  if (auto connected = check_connected(call, *stored); !connected) co_return pass_on(connected);
  if (signatures->size() != count)
    co_return fail_request(stored->guard, signature_count_error(signatures->size()));

  BatchSignatureResult result{stored->id(), signatures_to_base64(*signatures), signatures->front().signer(),
                              signatures->front().algorithm};
  if (signatures_differ_from_signer(*signatures, result.certificate, result.algorithm))
    co_return fail_request(stored->guard, certificate_changed_error(call));
  auto recorded = record_success(call, *stored, result.certificate, write_batch_signature_result(result),
                                 std::move(approval->pin));
  if (!recorded) co_return pass_on(recorded);
  co_return result;
}

}  // namespace vezuz_izev
