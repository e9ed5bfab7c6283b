#include "tests/support/software_backend.hpp"

#include "document-signing/pdf.hpp"
#include "drivers/tax_code.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev::testing {
namespace {

template <class Digest>
std::vector<Bytes> as_byte_lists(const std::vector<Digest>& digests) {
  std::vector<Bytes> lists;
  lists.reserve(digests.size());
  for (const Digest& digest : digests) lists.emplace_back(digest.begin(), digest.end());
  return lists;
}

Result<TokenSignature> only_one(Result<std::vector<TokenSignature>> signatures) {
  if (!signatures) return pass_on(signatures);
  return std::move(signatures->front());
}

TokenSignature make_signature(const Identity& identity, DigestKind kind, ByteView digest) {
  const Certificate& certificate = identity.certificate;
  return {.signature = identity.sign(kind, digest),
          .signer_subject = certificate.subject(),
          .signer_serial = certificate.serial(),
          .signer_fingerprint = certificate.sha256_fingerprint(),
          .algorithm = kind == DigestKind::sha1 ? "RSASSA-PKCS1-v1_5/SHA-1" : "RSASSA-PKCS1-v1_5/SHA-256"};
}

}  // namespace

TokenCertificateEntry SoftwareBackend::plug_in(const Identity& identity, std::string_view token_name) {
  const Certificate& certificate = identity.certificate;
  const std::string company = certificate.subject_common_name().value_or("");
  const std::string issuer = certificate.issuer_common_name().value_or("");
  TokenCertificateEntry entry{.token_id = "software:" + hex_lower(sha256(as_bytes(token_name))),
                              .provider = issuer,
                              .company_name = company,
                              .display_name = issuer + " · " + company,
                              .tax_code = extract_tax_code(certificate.subject()),
                              .certificate_subject = certificate.subject(),
                              .certificate_serial = certificate.serial(),
                              .certificate_fingerprint = certificate.sha256_fingerprint(),
                              .certificate_not_after = rfc3339(certificate.not_after().value(), 0),
                              .certificate_der = certificate.der(),
                              .status = "ready"};
  std::lock_guard lock(mutex_);
  tokens_.insert_or_assign(entry.token_id, Token{identity, entry});
  return entry;
}

void SoftwareBackend::unplug(const std::string& token_id) {
  std::lock_guard lock(mutex_);
  tokens_.erase(token_id);
}

Task<Result<std::vector<TokenCertificateEntry>>> SoftwareBackend::list_tokens() {
  std::vector<TokenCertificateEntry> entries;
  std::lock_guard lock(mutex_);
  entries.reserve(tokens_.size());
  for (const auto& [id, token] : tokens_) entries.push_back(token.entry);
  co_return entries;
}

Task<Result<TokenSignature>> SoftwareBackend::sign_sha256_digest(std::string token_id, Sha256 digest,
                                                                 SecretText pin) {
  co_return only_one(
      co_await sign_sha256_digests(std::move(token_id), std::vector(1, digest), std::move(pin)));
}

Task<Result<std::vector<TokenSignature>>> SoftwareBackend::sign_sha256_digests(std::string token_id,
                                                                               std::vector<Sha256> digests,
                                                                               SecretText pin) {
  return sign(std::move(token_id), DigestKind::sha256, as_byte_lists(digests), std::move(pin));
}

Task<Result<TokenSignature>> SoftwareBackend::sign_sha1_digest(std::string token_id, Sha1 digest,
                                                               SecretText pin) {
  co_return only_one(co_await sign_sha1_digests(std::move(token_id), std::vector(1, digest), std::move(pin)));
}

Task<Result<std::vector<TokenSignature>>> SoftwareBackend::sign_sha1_digests(std::string token_id,
                                                                             std::vector<Sha1> digests,
                                                                             SecretText pin) {
  return sign(std::move(token_id), DigestKind::sha1, as_byte_lists(digests), std::move(pin));
}

Task<Result<>> SoftwareBackend::verify_pin(std::string token_id, SecretText pin) {
  const auto token = open(token_id, pin);
  if (!token) co_return pass_on(token);
  co_return Result<>{};
}

Task<Result<>> SoftwareBackend::prepare_pdf(std::string, std::string, Bytes) {
  if (preparation_failure) co_return std::unexpected(*preparation_failure);
  co_return Result<>{};
}

Task<Result<SignedPdf>> SoftwareBackend::sign_pdf(PdfSignJob job) {
  return run_blocking([this, job = std::move(job)]() mutable -> Result<SignedPdf> {
    TokenSignature made;
    const auto sign_one = [&](const Sha256& digest) -> Result<Bytes> {
      auto signatures =
          sign_now(job.token_id, DigestKind::sha256, as_byte_lists(std::vector(1, digest)), job.pin);
      if (!signatures) return pass_on(signatures);
      made = std::move(signatures->front());
      return made.signature;
    };

    auto prepared = prepare_pdf_signature(
        job.pdf,
        {.field_name = job.signature_id, .signing_time = system_time(), .place_visible_rectangle = false});
    if (const auto token = open(job.token_id, job.pin); token && prepared) {
      const auto signed_pdf = sign_prepared_pdf(*prepared, token->identity.certificate, sign_one);
      if (!signed_pdf) return pass_on(signed_pdf);
      job.pdf = std::move(prepared->document);
    } else {
      const auto signature = sign_one(sha256(job.pdf));
      if (!signature) return pass_on(signature);
      append_bytes(job.pdf, as_bytes("\n%" + base64(*signature)));
    }
    return SignedPdf{.pdf = std::move(job.pdf),
                     .company_name = made.signer_subject,
                     .page_number = 1,
                     .field_name = std::move(job.signature_id),
                     .certificate = made.signer(),
                     .algorithm = made.algorithm + (job.timestamp ? "+RFC3161" : "")};
  });
}

Result<SoftwareBackend::Token> SoftwareBackend::open(const std::string& token_id,
                                                     const SecretText& pin) const {
  std::lock_guard lock(mutex_);
  const auto token = tokens_.find(token_id);
  if (token == tokens_.end()) return failure("token_not_found", "no such token");
  if (sha256(pin.as_bytes()) != pin_digest_) return failure("pin_incorrect", "wrong PIN");
  return token->second;
}

Result<std::vector<TokenSignature>> SoftwareBackend::sign_now(const std::string& token_id, DigestKind kind,
                                                              const std::vector<Bytes>& digests,
                                                              const SecretText& pin) const {
  if (when_signing) when_signing();
  if (signing_failure) return std::unexpected(*signing_failure);
  const auto token = open(token_id, pin);
  if (!token) return pass_on(token);
  std::vector<TokenSignature> signatures;
  signatures.reserve(digests.size());
  for (const Bytes& digest : digests) signatures.push_back(make_signature(token->identity, kind, digest));
  if (tamper) tamper(signatures);
  return signatures;
}

// As with real drivers, the token goes on to the end even when nobody waits any more.
Task<Result<std::vector<TokenSignature>>> SoftwareBackend::sign(std::string token_id, DigestKind kind,
                                                                std::vector<Bytes> digests, SecretText pin) {
  return run_blocking([this, token_id = std::move(token_id), kind, digests = std::move(digests),
                       pin = std::move(pin)] { return sign_now(token_id, kind, digests, pin); });
}

}  // namespace vezuz_izev::testing
