#include "remote/holder/token_signing.hpp"

#include <algorithm>

#include "document-signing/timestamp.hpp"
#include "foundation/text.hpp"
#include "remote/holder/shared_tokens.hpp"
#include "signing/pin_cache.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t LONGEST_DESCRIPTION = 1024;

constexpr FlowTexts REMOTE_DIGEST{
    .operation = "remote_digest",
    .identifier_conflict = "clientRequestId is already bound to a different digest",
    .certificate_change = REMOTE_CERTIFICATE_CHANGE,
};

constexpr FlowTexts REMOTE_PDF{
    .operation = "remote_pdf",
    .identifier_conflict = "clientRequestId is already bound to a different PDF",
    .certificate_change = REMOTE_PDF_CERTIFICATE_CHANGE,
};

// After these the kept PIN must not be presented again: nobody is there to see the token's tries run out.
constexpr std::string_view PIN_INVALIDATING_CODES[] = {"pin_blocked",     "pin_incorrect",
                                                       "pin_retries_low", "token_not_found",
                                                       "ambiguous_token", "certificate_mismatch"};

SigningCall call_of(Caller caller, const FlowTexts& texts, const Sha256& payload) {
  if (caller.description) caller.description = std::string(shorten(*caller.description, LONGEST_DESCRIPTION));
  return {std::move(caller), texts, hex_upper(payload)};
}

// The row comes before the token, so that the person finds a request for one that is gone in the history too.
Task<Result<StoredRequest>> open_remote_request(const SigningCall& call) {
  if (auto free = check_identifier(call); !free) co_return pass_on(free);
  auto stored = store_request(call, {.entry = {.token_id = *call.preferred_token_id}});
  if (!stored) co_return pass_on(stored);

  auto token = co_await find_local_ready_token(*call.service, *call.preferred_token_id);
  if (!token) co_return fail_request(stored->guard, std::move(token.error()));
  stored->token.entry = std::move(*token);
  co_return stored;
}

Result<CachedPin> begin_with_kept_pin(const SigningCall& call, StoredRequest& request) {
  auto kept = lookup_cached_pin(call.service->tokens.pin_cache, request.token.entry);
  if (!kept)
    return fail_request(
        request.guard, service_error("remote_pin_required",
                                     "token chưa có PIN được xác thực trong RAM; cần tạo lại phiên chia sẻ"));
  if (auto begun = begin_remote_signing(call, request); !begun) return pass_on(begun);
  return std::move(*kept);
}

std::unexpected<ServiceError> fail_with_pin(const SigningCall& call, StoredRequest& request,
                                            const CachedPin& kept, ServiceError error) {
  if (error.code == "pin_incorrect")
    forget_refused_pin(call.service->tokens.pin_cache, request.token.entry.token_id, kept.pin);
  if (std::ranges::count(PIN_INVALIDATING_CODES, error.code) > 0)
    forget_cached_pin(call.service->tokens.pin_cache, request.token.entry.token_id, kept.sequence);
  return fail_request(request.guard, std::move(error));
}

}  // namespace

Task<Result<DigestResult>> sign_digest_for_requester(Caller caller, Sha256 digest) {
  const SigningCall call = call_of(std::move(caller), REMOTE_DIGEST, digest);
  auto stored = co_await open_remote_request(call);
  if (!stored) co_return pass_on(stored);
  auto kept = begin_with_kept_pin(call, *stored);
  if (!kept) co_return pass_on(kept);

  auto signature = co_await call.service->backend->sign_sha256_digest(stored->token.entry.token_id, digest,
                                                                      kept->pin.copy());
  if (!signature) co_return fail_with_pin(call, *stored, *kept, std::move(signature.error()));

  const SignedDigest result{stored->id(), base64(signature->signature), signature->signer(),
                            signature->algorithm};
  auto recorded = record_success(call, *stored, result.certificate, signed_digest_json(result), {});
  if (!recorded) co_return fail_with_pin(call, *stored, *kept, std::move(recorded.error()));
  co_return DigestResult{.signature_base64 = result.signature_base64,
                         .certificate = result.certificate,
                         .algorithm = result.algorithm};
}

Task<Result<PdfResult>> sign_pdf_for_requester(Caller caller, PdfSignJob job) {
  const auto lock = PdfSigningLock::take(caller, is_trusted(co_await asio::this_coro::executor));
  if (!lock) co_return pass_on(lock);
  if (auto checked = check_pdf_bytes(job.pdf); !checked) co_return pass_on(checked);

  if (!caller.description) caller.description = "Remote sign PDF " + job.file_name;
  const SigningCall call = call_of(std::move(caller), REMOTE_PDF, sha256(job.pdf));
  auto stored = co_await open_remote_request(call);
  if (!stored) co_return pass_on(stored);
  job.signing_request_id = stored->id();
  job.token_id = stored->token.entry.token_id;

  auto rehearsed =
      co_await call.service->pdf_backend->prepare_pdf(job.token_id, job.signing_request_id, job.pdf);
  if (!rehearsed)
    co_return fail_request(stored->guard, service_error("invalid_pdf", std::move(rehearsed.error().message)));
  auto kept = begin_with_kept_pin(call, *stored);
  if (!kept) co_return pass_on(kept);

  const std::string file_name = job.file_name;
  job.pin = kept->pin.copy();
  job.timestamp = timestamp_server_is_configured();
  auto document = co_await call.service->pdf_backend->sign_pdf(std::move(job));
  if (document && document->pdf.empty())
    document = failure("invalid_signed_pdf", "PDF backend returned no data");
  if (!document) co_return fail_with_pin(call, *stored, *kept, std::move(document.error()));

  PdfSigningResult result = pdf_signing_result(std::move(*document), stored->id(), file_name);
  auto recorded = record_success(call, *stored, result.certificate, write_pdf_signing_result(result), {});
  if (!recorded) co_return fail_with_pin(call, *stored, *kept, std::move(recorded.error()));
  co_return co_await run_blocking([result = std::move(result)] {
    return PdfResult{.pdf_base64 = std::make_shared<const std::string>(base64(result.pdf)),
                     .file_name = result.file_name,
                     .company_name = result.company_name,
                     .page_number = result.page_number,
                     .field_name = result.field_name,
                     .certificate = result.certificate,
                     .algorithm = result.algorithm};
  });
}

}  // namespace vezuz_izev::remote
