#include "remote/requester/request_channel.hpp"

#include "foundation/encoding.hpp"
#include "remote/wire/proofs.hpp"
#include "remote/wire/share_request.hpp"
#include "signing/confirmation.hpp"

namespace vezuz_izev::remote {
namespace {

OperationEnvelope envelope_for(const auto& request, std::string_view operation, std::string payload_sha256) {
  return {.protocol_version = PROTOCOL_VERSION,
          .request_id = request.request_id,
          .origin = request.origin,
          .token_id = request.holder_token_id,
          .operation = std::string(operation),
          .payload_sha256 = std::move(payload_sha256)};
}

SignPdf pdf_operation(const RemotePdfRequest& request) {
  std::string payload = pdf_payload_hash(request.pdf, request.visual_signature_mode, request.signature_id);
  return {.envelope = envelope_for(request, SignPdf::OPERATION, std::move(payload)),
          .file_name = request.file_name,
          .pdf_base64 = std::make_shared<const std::string>(base64(request.pdf)),
          .description = request.description,
          .visual_signature_mode = request.visual_signature_mode,
          .signature_id = request.signature_id};
}

Result<SignedPdf> signed_document(const PdfResult& result) {
  auto pdf = decode_base64(*result.pdf_base64);
  if (!pdf) return failure("invalid_remote_response", "holder trả PDF base64 không hợp lệ");
  return SignedPdf{std::move(*pdf),   result.company_name, result.page_number,
                   result.field_name, result.certificate,  result.algorithm};
}

struct Wait {
  std::shared_ptr<CancellationSignal> ended = std::make_shared<CancellationSignal>();
  ~Wait() { ended->fire(); }
};

}  // namespace

Task<Result<TokenSignature>> RequestChannel::sign_digest(RemoteDigestRequest request) {
  SignDigest operation{
      .envelope = envelope_for(request, SignDigest::OPERATION, digest_payload_hash(request.digest)),
      .digest_base64 = base64(request.digest),
      .description = request.description};
  auto answer = co_await ask(std::move(operation), std::move(request.token), request.cancellation);
  if (!answer) co_return pass_on(answer);

  const auto& result = std::get<DigestResult>(*answer);
  auto signature = decode_base64(result.signature_base64);
  if (!signature) co_return failure("invalid_remote_response", "holder trả chữ ký base64 không hợp lệ");
  co_return TokenSignature{.signature = std::move(*signature),
                           .signer_subject = result.certificate.subject,
                           .signer_serial = result.certificate.serial,
                           .signer_fingerprint = result.certificate.sha256_fingerprint,
                           .algorithm = result.algorithm};
}

Task<Result<SignedPdf>> RequestChannel::sign_pdf(RemotePdfRequest request) {
  const auto cancellation = request.cancellation;
  TokenCertificateEntry token = std::move(request.token);
  SignPdf operation =
      co_await run_blocking([request = std::move(request)] { return pdf_operation(request); });
  auto answer = co_await ask(std::move(operation), std::move(token), cancellation);
  if (!answer) co_return pass_on(answer);
  co_return co_await run_blocking(
      [result = std::get<PdfResult>(std::move(*answer))] { return signed_document(result); });
}

void RequestChannel::close() {
  queue_.close();
  while (queue_.take()) {
  }
}

Task<Result<RemoteMessage>> RequestChannel::ask(std::variant<SignDigest, SignPdf> operation,
                                                TokenCertificateEntry token,
                                                std::shared_ptr<CancellationSignal> cancellation) {
  const auto* pdf = std::get_if<SignPdf>(&operation);
  const auto patience =
      limits_.answer + limits_.answer_per_mebibyte * (pdf ? pdf->pdf_base64->size() >> 20 : 0);
  auto answer = co_await with_limit(
      patience, await_answer(std::move(operation), std::move(token), std::move(cancellation)));
  if (!answer) co_return std::unexpected(remote_disconnected_error());
  co_return std::move(*answer);
}

Task<Result<RemoteMessage>> RequestChannel::await_answer(std::variant<SignDigest, SignPdf> operation,
                                                         TokenCertificateEntry token,
                                                         std::shared_ptr<CancellationSignal> cancellation) {
  const Wait wait;
  auto [sender, reply] = OneShot<Result<RemoteMessage>>::make();
  if (!co_await queue_.send(
          {std::move(operation), std::move(token), std::move(sender), cancellation, wait.ended}))
    co_return std::unexpected(remote_disconnected_error());
  if (co_await first_of(*cancellation, reply.settled()) == 0)
    co_return std::unexpected(website_disconnected_error());
  auto answer = reply.take().value_or(std::unexpected(remote_disconnected_error()));
  if (answer) trust(co_await asio::this_coro::executor);  // the person has agreed
  co_return answer;
}

}  // namespace vezuz_izev::remote
