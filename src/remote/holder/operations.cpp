#include "remote/holder/operations.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "remote/holder/token_signing.hpp"
#include "remote/wire/approval_key.hpp"
#include "remote/wire/proofs.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t LONGEST_REQUEST_ID = 128;
constexpr std::size_t LONGEST_ORIGIN = 2048;
constexpr std::size_t LONGEST_FILE_NAME = 255;  // characters
constexpr std::size_t HASH_DIGITS = 64;
constexpr UnixSeconds LARGEST_AGE = 120;  // of an envelope, either way
constexpr UnixSeconds AGE_PER_MEBIBYTE = 60;

// A request that fails costs no quota, and leaves these in the history all the same.
bool texts_are_within_bounds(const OperationEnvelope& envelope) {
  return !envelope.token_id.empty() && envelope.token_id.size() <= LONGEST_TOKEN_ID &&
         !envelope.request_id.empty() && envelope.request_id.size() <= LONGEST_REQUEST_ID &&
         envelope.origin.size() <= LONGEST_ORIGIN && envelope.payload_sha256.size() == HASH_DIGITS;
}

// A large document may have been on its way for long.
UnixSeconds largest_age(const SignDigest&) {
  return LARGEST_AGE;
}
UnixSeconds largest_age(const SignPdf& operation) {
  return LARGEST_AGE + AGE_PER_MEBIBYTE * static_cast<UnixSeconds>(operation.pdf_base64->size() >> 20);
}

std::unexpected<ServiceError> outside_the_grant() {
  return failure("remote_policy_denied", "yêu cầu không thuộc grant hoặc sai sequence");
}

// What stays when an operation is sent again under another number.
auto operation_key(const OperationEnvelope& envelope) {
  return std::tie(envelope.request_id, envelope.operation, envelope.origin, envelope.token_id,
                  envelope.payload_sha256);
}

Task<Result<Sha256>> approved_payload(SignDigest operation) {
  const auto bytes = decode_base64(operation.digest_base64);
  if (!bytes) co_return failure("invalid_digest", "digest base64 không hợp lệ");
  Sha256 digest;
  if (bytes->size() != digest.size()) co_return failure("invalid_digest", "digest phải có 32 byte");
  std::ranges::copy(*bytes, digest.begin());
  if (digest_payload_hash(digest) != operation.envelope.payload_sha256)
    co_return failure("payload_mismatch", "digest không khớp nội dung requester đã ký");
  co_return digest;
}

Task<Result<PdfSignJob>> approved_payload(SignPdf operation) {
  return run_blocking([operation = std::move(operation)]() -> Result<PdfSignJob> {
    auto pdf = decode_base64(*operation.pdf_base64);
    if (!pdf) return failure("invalid_pdf", "PDF base64 không hợp lệ");
    if (pdf_payload_hash(*pdf, operation.visual_signature_mode, operation.signature_id) !=
        operation.envelope.payload_sha256)
      return failure("payload_mismatch", "PDF không khớp nội dung requester đã ký");
    return PdfSignJob{.signature_id = operation.signature_id,
                      .file_name = std::string(shorten(operation.file_name, LONGEST_FILE_NAME)),
                      .pdf = std::move(*pdf),
                      .visual_signature_mode = operation.visual_signature_mode};
  });
}

Task<Result<DigestResult>> sign(Caller caller, Sha256 digest) {
  return sign_digest_for_requester(std::move(caller), digest);
}

Task<Result<PdfResult>> sign(Caller caller, PdfSignJob job) {
  return sign_pdf_for_requester(std::move(caller), std::move(job));
}

void address(RemoteMessage& answer, const OperationEnvelope& envelope, std::uint32_t remaining_signatures) {
  std::visit(
      [&](auto& message) {
        if constexpr (requires { message.sequence; }) {
          message.sequence = envelope.sequence;
          message.request_id = envelope.request_id;
        }
        if constexpr (requires { message.remaining_signatures; })
          message.remaining_signatures = remaining_signatures;
      },
      answer);
}

Error error_message(ServiceError error, std::optional<std::string> request_id = std::nullopt) {
  return {.request_id = std::move(request_id),
          .code = std::move(error.code),
          .message = std::move(error.message)};
}

}  // namespace

// The origin is judged as it will be recorded, not as the requester spelt it.
template <class Operation>
Result<std::string> OperationDesk::admitted_origin(const Operation& operation) const {
  const OperationEnvelope& envelope = operation.envelope;
  if (!texts_are_within_bounds(envelope)) return outside_the_grant();
  const UnixSeconds now = unix_seconds(grant_.clock());
  auto origin = validate_origin(envelope.origin);
  const bool is_granted =
      envelope.protocol_version == PROTOCOL_VERSION && envelope.session_id == grant_.session_id &&
      envelope.sequence == grant_.expected_sequence && envelope.operation == Operation::OPERATION && origin &&
      origin_is_listed(grant_.origins, *origin) && envelope.created_at >= now - largest_age(operation) &&
      envelope.created_at <= now + LARGEST_AGE;
  if (!is_granted) return outside_the_grant();

  const auto signature = decode_base64url(operation.approval_signature_base64url);
  if (!signature) return failure("invalid_remote_signature", "chữ ký approval không phải base64url");
  if (!verify_approval_signature(grant_.approval_key, operation_approval_transcript(envelope), *signature))
    return failure("invalid_remote_signature", "không xác minh được chữ ký requester");
  return origin;
}

template <class Operation>
Task<Result<RemoteMessage>> OperationDesk::carry_out(Operation operation, std::string origin) {
  const OperationEnvelope envelope = operation.envelope;
  Caller caller{.service = service_,
                .origin = std::move(origin),
                .client_request_id = fmt::format("remote:{}:{}", grant_.session_id, envelope.request_id),
                .preferred_token_id = envelope.token_id,
                .description = operation.description};
  auto payload = co_await approved_payload(std::move(operation));
  if (!payload) co_return pass_on(payload);

  if (last_ && operation_key(last_->envelope) == operation_key(envelope)) co_return last_->answer;
  if (grant_.remaining_signatures == 0)
    co_return failure("remote_quota_exhausted", "phiên không còn lượt ký");

  auto result = co_await sign(std::move(caller), std::move(*payload));
  if (!result) co_return pass_on(result);
  --grant_.remaining_signatures;
  co_return std::move(*result);
}

template <class Operation>
Task<RemoteMessage> OperationDesk::handle(Operation operation) {
  OperationEnvelope envelope = operation.envelope;
  auto origin = admitted_origin(operation);
  if (!origin) co_return error_message(std::move(origin.error()), envelope.request_id);

  auto outcome = co_await carry_out(std::move(operation), std::move(*origin));
  RemoteMessage answer = outcome ? std::move(*outcome) : error_message(std::move(outcome.error()));
  address(answer, envelope, grant_.remaining_signatures);
  ++grant_.expected_sequence;
  last_ = {std::move(envelope), answer};
  co_return answer;
}

Task<RemoteMessage> OperationDesk::handle_remote_operation(RemoteMessage message) {
  if (auto* digest = std::get_if<SignDigest>(&message)) co_return co_await handle(std::move(*digest));
  if (auto* pdf = std::get_if<SignPdf>(&message)) co_return co_await handle(std::move(*pdf));
  co_return error_message({"invalid_remote_message", "message không phải yêu cầu ký"});
}

RemoteMessage OperationDesk::withdraw_last_answer(ServiceError error) {
  last_->answer = error_message(std::move(error));
  address(last_->answer, last_->envelope, grant_.remaining_signatures);
  return last_->answer;
}

}  // namespace vezuz_izev::remote
