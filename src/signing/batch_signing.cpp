#include <fmt/format.h>

#include "signing/certificate_serial.hpp"
#include "signing/signing.hpp"
#include "signing/while_wanted.hpp"

// Many digests as one request: one row, one dialog, one PIN, one visit to the token.
namespace vezuz_izev {
namespace {

constexpr std::size_t LARGEST_BATCH = 256;

struct BatchTexts {
  FlowTexts flow;
  std::string_view binding_prefix;
  std::string_view wrong_size;
  std::string_view dialog_line;  // takes the number of digests
  std::string_view no_signatures;
};

constexpr std::string_view WRONG_SIGNATURE_COUNT = "USB token returned an unexpected number of signatures";

constexpr BatchTexts INVOICES{
    .flow = {.operation = "batch_digest",
             .token_choice_title = "Chọn token để ký hóa đơn D-Erazado",
             .identifier_conflict = "client request ID is already bound to a different invoice batch",
             .shared_token_refusal = "D-Erazado SHA-1 batch signing is only supported on a local USB token",
             .rejection = "local operator rejected the D-Erazado signing request",
             .certificate_change = "USB token changed certificate during D-Erazado batch signing"},
    .binding_prefix = "BATCH-SHA1:SHA256:",
    .wrong_size = "D-Erazado requires between 1 and 256 SHA-1 digests",
    .dialog_line = "D-Erazado yêu cầu ký {} hóa đơn trong cùng một phiên PIN.",
    .no_signatures = "USB token returned no signatures for the D-Erazado batch",
};

constexpr BatchTexts VIRI{
    .flow = {.operation = "batch_digest",
             .identifier_conflict = "client request ID is already bound to a different digest batch",
             .rejection = "local operator rejected the VIRI signing request",
             .certificate_change = "USB token changed certificate or algorithm during batch signing"},
    .binding_prefix = "BATCH-SHA256:",
    .wrong_size = "VIRI SignHash requires between 1 and 256 SHA-256 digests",
    .dialog_line = "VIRI KYSO yêu cầu ký {} mã băm SHA-256.",
    .no_signatures = WRONG_SIGNATURE_COUNT,
};

using Signatures = std::vector<TokenSignature>;

Result<> check_batch_size(const BatchTexts& texts, std::size_t count) {
  if (count >= 1 && count <= LARGEST_BATCH) return {};
  return failure("invalid_digest_count", std::string(texts.wrong_size));
}

// What the call is bound to stands for the whole batch: another order or another count gives another text.
template <class Digest>
SigningCall batch_call(Caller caller, const BatchTexts& texts, const std::vector<Digest>& digests,
                       StageReport report_stage = nullptr) {
  Bytes bytes;
  for (int shift = 56; shift >= 0; shift -= 8)
    bytes.push_back(static_cast<std::uint8_t>(std::uint64_t{digests.size()} >> shift));
  for (const Digest& digest : digests) append_bytes(bytes, digest);
  return {std::move(caller), texts.flow, std::string(texts.binding_prefix) + hex_upper(sha256(bytes)),
          static_cast<std::uint32_t>(digests.size()), std::move(report_stage)};
}

Task<Result<ChosenToken>> token_with_serial(const SigningCall& call, std::string serial) {
  if (auto readable = parse_certificate_serial(serial); !readable) co_return pass_on(readable);
  auto tokens = co_await refresh_token_list(*call.service);
  if (!tokens) co_return pass_on(tokens);
  std::erase_if(*tokens, [&](const TokenCertificateEntry& entry) {
    return !token_is_eligible(*call.service, call.origin, call.item_count, entry) ||
           !has_serial(entry, serial, SerialRule::required);
  });
  if (tokens->empty())
    co_return failure("certificate_serial_not_found",
                      "no local USB token matches the requested certificate serial");
  if (tokens->size() > 1)
    co_return failure("ambiguous_certificate",
                      "more than one local USB token has the requested certificate serial");
  co_return ChosenToken{std::move(tokens->front()), call.service->tokens.token_epoch};
}

Result<BatchSignatureResult> record_batch(const SigningCall& call, StoredRequest& request,
                                          const Signatures& signatures, SecretText pin) {
  BatchSignatureResult result{request.id(), signatures_to_base64(signatures), signatures.front().signer(),
                              signatures.front().algorithm};
  auto recorded =
      record_success(call, request, result.certificate, write_batch_signature_result(result), std::move(pin));
  if (!recorded) return pass_on(recorded);
  return result;
}

bool have_one_signer(const Signatures& signatures) {
  return !signatures_differ_from_signer(signatures, signatures.front().signer(),
                                        signatures.front().algorithm);
}

Task<Result<Signatures>> ask_token(SignerBackend& backend, std::string token_id, std::vector<Sha1> digests,
                                   SecretText pin) {
  return backend.sign_sha1_digests(std::move(token_id), std::move(digests), std::move(pin));
}

Task<Result<Signatures>> ask_token(SignerBackend& backend, std::string token_id, std::vector<Sha256> digests,
                                   SecretText pin) {
  return backend.sign_sha256_digests(std::move(token_id), std::move(digests), std::move(pin));
}

template <class Digest>
Task<Result<BatchSignatureResult>> sign_on_local_token(const SigningCall& call, const BatchTexts& texts,
                                                       StoredRequest& request, std::vector<Digest> digests) {
  const std::string line = fmt::format(fmt::runtime(texts.dialog_line), call.item_count);
  auto prompt = word_digest_prompt(call, request, call.description);
  auto approval =
      co_await obtain_approval(call, request, std::move(prompt), ConfirmationKind::standard, {line});
  if (!approval) co_return pass_on(approval);

  const StageTimer stage(call.report_stage, "usb_signing");
  auto signing = ask_token(*call.service->backend, request.token.entry.token_id, std::move(digests),
                           approval->pin.copy());
  auto signatures = co_await while_wanted(call.cancellation, std::move(signing));
  stage.end(signatures ? "ok" : "error");
  if (!signatures) co_return fail_request(request.guard, std::move(signatures.error()));
  if (auto connected = check_connected(call, request); !connected) co_return pass_on(connected);
  if (signatures->size() != call.item_count) {
    const std::string message(signatures->empty() ? texts.no_signatures : WRONG_SIGNATURE_COUNT);
    co_return fail_request(request.guard, {"invalid_signature_count", message});
  }
  if (!have_one_signer(*signatures)) co_return fail_request(request.guard, certificate_changed_error(call));
  co_return record_batch(call, request, *signatures, std::move(approval->pin));
}

// A paired machine takes one digest at a time.
Task<Result<BatchSignatureResult>> sign_on_shared_token(const SigningCall& call, StoredRequest& request,
                                                        std::vector<Sha256> digests) {
  const TokenCertificateEntry& token = request.token.entry;
  if (!shared_token_is_granted(*call.service, call.origin, call.item_count, token.token_id))
    co_return fail_request(request.guard,
                           {"no_eligible_token", "token từ xa không còn đủ quota cho batch VIRI"});
  if (auto begun = begin_remote_signing(call, request); !begun) co_return pass_on(begun);

  const ServiceError changed{"certificate_mismatch",
                             "remote token changed certificate or algorithm during batch signing"};
  Signatures signatures;
  for (const Sha256& digest : digests) {
    RemoteDigestRequest remote{.origin = call.origin,
                               .request_id = fmt::format("{}:{}", request.id(), signatures.size()),
                               .description = call.description,
                               .digest = digest,
                               .cancellation = call.cancellation};
    auto signature =
        co_await sign_via_remote_token(*call.service->remote_tokens, token.token_id, std::move(remote));
    if (!signature && signature.error().code != changed.code)
      co_return fail_request(request.guard, std::move(signature.error()));
    if (signature) signatures.push_back(std::move(*signature));
    if (!signature || !have_one_signer(signatures)) co_return fail_request(request.guard, changed);
    if (auto connected = check_connected(call, request); !connected) co_return pass_on(connected);
  }
  co_return record_batch(call, request, signatures, SecretText());
}

}  // namespace

Task<Result<BatchSignatureResult>> sign_sha1_digest_batch(Caller caller, std::vector<Sha1> digests,
                                                          StageReport report_stage) {
  if (auto valid = make_origin_canonical(caller); !valid) co_return pass_on(valid);
  if (auto allowed = minvoice_origin_allowed(caller.origin); !allowed) co_return pass_on(allowed);
  if (auto fits = check_batch_size(INVOICES, digests.size()); !fits) co_return pass_on(fits);

  const SigningCall call = batch_call(std::move(caller), INVOICES, digests, std::move(report_stage));
  auto stored = co_await open_request(call);
  if (!stored) co_return pass_on(stored);
  co_return co_await sign_on_local_token(call, INVOICES, *stored, std::move(digests));
}

Task<Result<BatchSignatureResult>> sign_viri_batch(Caller caller, std::string serial,
                                                   std::vector<std::string> digests_base64) {
  if (auto valid = make_origin_canonical(caller); !valid) co_return pass_on(valid);
  if (auto allowed = viri_origin_allowed(caller.origin); !allowed) co_return pass_on(allowed);
  if (auto fits = check_batch_size(VIRI, digests_base64.size()); !fits) co_return pass_on(fits);
  std::vector<Sha256> digests;
  for (const std::string& text : digests_base64) {
    auto digest = decode_digest(text);
    if (!digest) co_return pass_on(digest);
    digests.push_back(*digest);
  }

  const SigningCall call = batch_call(std::move(caller), VIRI, digests);
  auto token = co_await token_with_serial(call, std::move(serial));
  if (!token) co_return pass_on(token);
  if (auto free = check_identifier(call); !free) co_return pass_on(free);
  auto stored = store_request(call, std::move(*token));
  if (!stored) co_return pass_on(stored);
  if (stored->token.entry.remote) co_return co_await sign_on_shared_token(call, *stored, std::move(digests));
  co_return co_await sign_on_local_token(call, VIRI, *stored, std::move(digests));
}

}  // namespace vezuz_izev
