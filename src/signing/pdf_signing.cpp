#include <fmt/format.h>

#include "document-signing/timestamp.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "signing/signing.hpp"
#include "signing/while_wanted.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t SMALLEST_PDF = 5;
constexpr std::size_t MARKER_RANGE = 1024;

// A program that hangs up and asks again at once can be heard before its end of the first call is noticed.
constexpr auto NEWS_OF_LEAVING = std::chrono::milliseconds(100);

constexpr FlowTexts PDF{
    .operation = "pdf",
    .token_choice_title = "Chọn token để ký",
    .identifier_conflict = "clientRequestId is already bound to a different PDF",
    .rejection = "local operator rejected the PDF signing request",
    .certificate_change = "USB token changed certificate during PDF signing",
};

bool wants_timestamp(TimestampMode mode, std::optional<bool> answer) {
  if (mode == TimestampMode::never || !timestamp_server_is_configured()) return false;
  return mode == TimestampMode::automatic || answer.value_or(true);
}

// Finds out before anybody is asked whether the document can be signed at all.
Task<Result<>> rehearse(const SigningCall& call, std::string token_id, std::string request_id, Bytes pdf) {
  auto prepared = co_await call.service->pdf_backend->prepare_pdf(std::move(token_id), std::move(request_id),
                                                                  std::move(pdf));
  if (!prepared) co_return failure("invalid_pdf", std::move(prepared.error().message));
  co_return Result<>{};
}

ApprovalPrompt word_pdf_prompt(const SigningCall& call, const StoredRequest& stored,
                               const PdfSigningRequest& request,
                               const std::optional<std::string>& description) {
  return site_profile_for_origin(call.service->site_profiles, call.origin)
      ->pdf_prompt({.origin = call.origin,
                    .company_name = stored.token.entry.company_name,
                    .file_name = request.file_name,
                    .description = description});
}

}  // namespace

Result<PdfSigningLock> PdfSigningLock::take(const Caller& caller, bool is_known) {
  SigningService& service = *caller.service;
  const auto is_held = [](const std::weak_ptr<const PdfCaller>& place) {
    const auto holder = place.lock();
    return holder && !holder->gone->fired();
  };
  std::lock_guard guard(service.pdf_lock_mutex);
  if (is_held(service.pdf_caller) || (!is_known && is_held(service.strange_pdf_caller)))
    return failure("token_busy", "another PDF signing request is already in progress");
  const auto holder = std::make_shared<const PdfCaller>(caller.cancellation);
  (is_known ? service.pdf_caller : service.strange_pdf_caller) = holder;
  return PdfSigningLock(holder);
}

Result<> check_pdf_bytes(ByteView pdf) {
  if (pdf.size() < SMALLEST_PDF || pdf.size() > LARGEST_PDF)
    return failure("invalid_pdf", fmt::format("PDF must be between 5 bytes and {} bytes", LARGEST_PDF));
  if (!as_text(pdf.first(std::min(pdf.size(), MARKER_RANGE))).contains("%PDF-"))
    return failure("invalid_pdf", "selected file is not a PDF document");
  return {};
}

std::string signed_pdf_file_name(std::string_view name) {
  std::string safe;
  for (std::size_t i = 0; i < name.size(); ++i) {
    const auto byte = static_cast<unsigned char>(name[i]);
    const auto next = i + 1 < name.size() ? static_cast<unsigned char>(name[i + 1]) : 0;
    const bool is_long_control = byte == 0xC2 && next >= 0x80 && next <= 0x9F;  // U+0080 to U+009F
    const bool is_unsafe = byte < 0x20 || byte == 0x7F || byte == '\\' || byte == '/' || is_long_control;
    safe.push_back(is_unsafe ? '_' : name[i]);
    if (is_long_control) ++i;
  }
  std::string_view stem = trim(safe);
  const bool is_named = stem.size() > 4 && (stem.ends_with(".pdf") || stem.ends_with(".PDF"));
  stem = is_named ? stem.substr(0, stem.size() - 4) : "document";
  return fmt::format("{}-signed.pdf", stem);
}

PdfSigningResult pdf_signing_result(SignedPdf document, std::string request_id,
                                    std::string_view unsigned_name) {
  return {.pdf = std::move(document.pdf),
          .signing_request_id = std::move(request_id),
          .file_name = signed_pdf_file_name(unsigned_name),
          .company_name = std::move(document.company_name),
          .page_number = document.page_number,
          .field_name = std::move(document.field_name),
          .certificate = std::move(document.certificate),
          .algorithm = std::move(document.algorithm)};
}

Task<Result<PdfSigningResult>> sign_pdf_for_origin(Caller caller, PdfSigningRequest request) {
  if (auto valid = make_origin_canonical(caller); !valid) co_return pass_on(valid);
  const bool is_known = is_trusted(co_await asio::this_coro::executor);
  auto lock = PdfSigningLock::take(caller, is_known);
  if (!lock) {
    co_await sleep_for(NEWS_OF_LEAVING);
    lock = PdfSigningLock::take(caller, is_known);
  }
  if (!lock) co_return pass_on(lock);
  if (auto checked = check_pdf_bytes(request.pdf); !checked) co_return pass_on(checked);

  const auto description = caller.description;  // the dialog shows none where the row gets one of ours
  caller.description = description.value_or("Sign PDF " + request.file_name);
  const SigningCall call{std::move(caller), PDF, hex_upper(sha256(request.pdf))};
  if (auto free = check_identifier(call); !free) co_return pass_on(free);
  auto token = co_await choose_token(call);
  if (!token) co_return pass_on(token);
  const std::string token_id = token->entry.token_id;
  const std::string request_id = new_uuid();
  if (!token->entry.remote) {
    auto rehearsed = co_await rehearse(call, token_id, request_id, request.pdf);
    if (!rehearsed) co_return pass_on(rehearsed);
  }
  auto stored = store_request(call, std::move(*token), request_id);
  if (!stored) co_return pass_on(stored);

  Result<SignedPdf> document;
  SecretText pin;
  if (stored->token.entry.remote) {
    if (auto begun = begin_remote_signing(call, *stored); !begun) co_return pass_on(begun);
    RemotePdfRequest remote{.origin = call.origin,
                            .request_id = request_id,
                            .file_name = request.file_name,
                            .pdf = std::move(request.pdf),
                            .description = description,
                            .signature_id = request.signature_id,
                            .visual_signature_mode = request.visual_signature_mode,
                            .cancellation = call.cancellation};
    document = co_await sign_pdf_via_remote_token(*call.service->remote_tokens, token_id, std::move(remote));
  } else {
    auto prompt = word_pdf_prompt(call, *stored, request, description);
    const auto kind = request.timestamp_mode == TimestampMode::operator_choice ? ConfirmationKind::pdf_signing
                                                                               : ConfirmationKind::standard;
    auto approval = co_await obtain_approval(call, *stored, std::move(prompt), kind);
    if (!approval) co_return pass_on(approval);
    pin = std::move(approval->pin);
    PdfSignJob job{.signing_request_id = request_id,
                   .signature_id = request.signature_id,
                   .token_id = token_id,
                   .file_name = request.file_name,
                   .pdf = std::move(request.pdf),
                   .pin = pin.copy(),
                   .timestamp = wants_timestamp(request.timestamp_mode, approval->timestamp),
                   .efy_appearance = request.efy_appearance,
                   .visual_signature_mode = request.visual_signature_mode};
    auto signing = call.service->pdf_backend->sign_pdf(std::move(job));
    document = co_await while_wanted(call.cancellation, std::move(signing));
    if (document && document->pdf.empty())
      document = failure("invalid_signed_pdf", "PDF backend returned no data");
  }
  if (!document) co_return fail_request(stored->guard, std::move(document.error()));

  PdfSigningResult result = pdf_signing_result(std::move(*document), request_id, request.file_name);
  auto recorded =
      record_success(call, *stored, result.certificate, write_pdf_signing_result(result), std::move(pin));
  if (!recorded) co_return pass_on(recorded);
  co_return result;
}

Task<Result<PdfSigningResult>> sign_website_pdf(Caller caller, Bytes pdf, std::string file_name) {
  PdfSigningRequest request{
      .pdf = std::move(pdf), .signature_id = caller.client_request_id, .file_name = std::move(file_name)};
  return sign_pdf_for_origin(std::move(caller), std::move(request));
}

}  // namespace vezuz_izev
