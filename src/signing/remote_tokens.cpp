#include "signing/remote_tokens.hpp"

#include "document-signing/pdf.hpp"
#include "foundation/certificate.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev {
namespace {

// An end that cannot be read sets no limit.
bool has_ended(const RemoteTokenEntry& entry) {
  const auto end = entry.token.active_until ? parse_rfc3339(*entry.token.active_until) : std::nullopt;
  return end && std::chrono::floor<std::chrono::seconds>(*end) <=
                    std::chrono::floor<std::chrono::seconds>(entry.clock());
}

bool has_quota(const TokenCertificateEntry& token, std::uint32_t signature_count) {
  return !token.quota_remaining || *token.quota_remaining >= signature_count;
}

bool comes_from(const TokenCertificateEntry& token, const Sha256& digest, const TokenSignature& signature) {
  const auto certificate = Certificate::parse(token.certificate_der);
  return signature.signer_fingerprint == token.certificate_fingerprint && certificate &&
         certificate->verifies(DigestKind::sha256, digest, signature.signature);
}

// What was sent, in a few bytes: a document may be large, and the person may take their time.
struct SentDocument {
  std::size_t size;
  Sha256 digest;
};

Result<SignedPdf> checked(SignedPdf document, const TokenCertificateEntry& token, const SentDocument& sent) {
  if (document.certificate.sha256_fingerprint != token.certificate_fingerprint)
    return failure("certificate_mismatch", std::string(REMOTE_PDF_CERTIFICATE_CHANGE));
  const ByteView pdf = document.pdf;
  const auto certificate = Certificate::parse(token.certificate_der);
  if (!certificate || pdf.size() < sent.size || sha256(pdf.first(sent.size)) != sent.digest ||
      !pdf_is_signed_by(*certificate, pdf, sent.size))
    return failure("document_signing_failed", "the other machine did not return the document signed");
  return document;
}

}  // namespace

ServiceError remote_disconnected_error() {
  return service_error("remote_disconnected", "phiên token từ xa đã ngắt kết nối");
}

ServiceError remote_reconnecting_error() {
  return service_error("remote_reconnecting", "token từ xa đang kết nối lại; hãy thử lại sau");
}

ServiceError wrong_temporary_pin_error() {
  return service_error("remote_approval_incorrect_pin", "PIN tạm của phiên chia sẻ không đúng");
}

void prune_expired_remote_tokens(RemoteTokenRegistry& registry) {
  std::unique_lock lock(registry.mutex);
  std::erase_if(registry.entries, [](const auto& entry) { return has_ended(entry.second); });
}

std::vector<TokenCertificateEntry> snapshot_remote_tokens(RemoteTokenRegistry& registry) {
  prune_expired_remote_tokens(registry);
  std::vector<TokenCertificateEntry> tokens;
  std::shared_lock lock(registry.mutex);
  tokens.reserve(registry.entries.size());
  for (const auto& [id, entry] : registry.entries) tokens.push_back(entry.token);
  return tokens;
}

bool remote_token_is_granted(RemoteTokenRegistry& registry, std::string_view origin,
                             std::uint32_t signature_count, const std::string& token_id) {
  std::shared_lock lock(registry.mutex);
  const auto found = registry.entries.find(token_id);
  if (found == registry.entries.end()) return false;
  const RemoteTokenEntry& entry = found->second;
  return origin_is_listed(entry.origins, origin) && entry.token.status == "ready" && !has_ended(entry) &&
         has_quota(entry.token, signature_count);
}

Result<RemoteGrant> check_remote_token_grant(RemoteTokenRegistry& registry, std::string_view origin,
                                             const std::string& token_id) {
  prune_expired_remote_tokens(registry);
  std::shared_lock lock(registry.mutex);
  const auto found = registry.entries.find(token_id);
  if (found == registry.entries.end())
    return failure("remote_token_not_found", "token từ xa không còn khả dụng");

  const RemoteTokenEntry& entry = found->second;
  if (!origin_is_listed(entry.origins, origin))
    return failure("remote_origin_denied", "origin không nằm trong grant của token từ xa");
  if (entry.token.status == "reconnecting") return std::unexpected(remote_reconnecting_error());
  if (entry.token.status != "ready" || has_ended(entry))
    return failure("remote_grant_expired", "phiên token từ xa đã hết hạn hoặc token không còn sẵn sàng");
  if (!has_quota(entry.token, 1))
    return failure("remote_quota_exhausted", "token từ xa không còn đủ lượt ký");
  if (!entry.session) return std::unexpected(remote_disconnected_error());
  return RemoteGrant{entry.session, entry.holder_token_id, entry.token};
}

Task<Result<TokenSignature>> sign_via_remote_token(RemoteTokenRegistry& registry, std::string token_id,
                                                   RemoteDigestRequest request) {
  auto grant = check_remote_token_grant(registry, request.origin, token_id);
  if (!grant) co_return pass_on(grant);
  request.holder_token_id = std::move(grant->holder_token_id);
  request.token = grant->token;
  const Sha256 digest = request.digest;
  auto signature = co_await grant->session->sign_digest(std::move(request));
  if (signature && !comes_from(grant->token, digest, *signature))
    co_return failure("certificate_mismatch", std::string(REMOTE_CERTIFICATE_CHANGE));
  co_return signature;
}

Task<Result<SignedPdf>> sign_pdf_via_remote_token(RemoteTokenRegistry& registry, std::string token_id,
                                                  RemotePdfRequest request) {
  auto grant = check_remote_token_grant(registry, request.origin, token_id);
  if (!grant) co_return pass_on(grant);
  request.holder_token_id = std::move(grant->holder_token_id);
  request.token = grant->token;
  const SentDocument sent{request.pdf.size(), sha256(request.pdf)};
  auto document = co_await grant->session->sign_pdf(std::move(request));
  if (!document) co_return pass_on(document);
  co_return co_await run_blocking([document = std::move(*document), token = std::move(grant->token),
                                   sent]() mutable { return checked(std::move(document), token, sent); });
}

}  // namespace vezuz_izev
