#include "integrations/vnpt/signatures.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/text.hpp"
#include "integrations/vnpt/certificates.hpp"
#include "integrations/vnpt/replies.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::vnpt {
namespace {

// A batch repeats its unknown type for every item: a long one would make a reply of gigabytes.
constexpr std::size_t LONGEST_QUOTED_TYPE = 100;

using VnptHash = std::variant<Sha1, Sha256>;

template <class Digest>
Digest digest_of(ByteView bytes) {
  Digest digest;
  std::ranges::copy(bytes, digest.begin());
  return digest;
}

// Hexadecimal, also in groups as fingerprints are written; else Base64.
Result<VnptHash> parse_vnpt_hash(std::string_view text) {
  text = trim(text);
  if (text.empty()) return failure(INVALID_INPUT, "hash data is empty");
  std::string digits(text);
  std::erase_if(digits, [](char character) { return std::string_view(" -:").contains(character); });
  auto bytes = digits.empty() ? std::nullopt : decode_hex(digits);
  if (!bytes) bytes = decode_base64(text);
  if (!bytes) return failure(INVALID_INPUT, "hash must be hex or Base64");
  if (bytes->size() == Sha1().size()) return digest_of<Sha1>(*bytes);
  if (bytes->size() == Sha256().size()) return digest_of<Sha256>(*bytes);
  return failure(INVALID_INPUT, "hash must be 20-byte SHA-1 or 32-byte SHA-256");
}

// A page may send megabytes in place of a digest.
Task<Result<VnptHash>> decode_hash(std::string text) {
  return run_blocking([text = std::move(text)] { return parse_vnpt_hash(text); });
}

Task<Result<Bytes>> decode_pdf(std::string text) {
  return run_blocking([text = std::move(text)]() -> Result<Bytes> {
    auto pdf = decode_base64(trim(text));
    if (!pdf) return failure(INVALID_INPUT, "PDF input is not valid Base64");
    return std::move(*pdf);
  });
}

// What the signatures of one command have in common.
struct Signer {
  PageSession& page;
  SelectedCertificate certificate;
  bool pkcs11_requested = false;  // changes nothing but the dialog's words

  // An identifier is bound to its first payload for good, so the kind of request alone would serve only once.
  Caller caller(std::string_view kind, std::string label) const {
    return page.caller(fmt::format("{}:{}", kind, new_uuid()), std::move(label), certificate.token_id);
  }

  Result<> check(const CertificateIdentity& signed_by) const {
    if (is_signed_with(certificate, signed_by)) return {};
    return failure("certificate_mismatch", "signature came from a different certificate");
  }
};

const char* hash_label(const Signer& signer, const VnptHash& hash) {
  if (!signer.pkcs11_requested) return "VNPT-CA Plugin ky hash";
  if (std::holds_alternative<Sha256>(hash)) return "VNPT-CA Plugin ky hash (PKCS#11 requested)";
  return "VNPT-CA Plugin ky hash (SHA-1 legacy fallback; PKCS#11 requested)";
}

// These two give the signature, or the signed document, in Base64.

Task<Result<std::string>> sign_vnpt_hash(const Signer& signer, std::string kind, VnptHash hash) {
  Caller caller = signer.caller(kind, hash_label(signer, hash));
  auto signing = std::holds_alternative<Sha1>(hash)
                     ? sign_legacy_sha1_digest(std::move(caller), std::get<Sha1>(hash))
                     : sign_digest(std::move(caller), base64(std::get<Sha256>(hash)));
  auto signature = co_await signer.page.exclusively(std::move(signing));
  if (!signature) co_return pass_on(signature);
  if (auto same = signer.check(signature->certificate); !same) co_return pass_on(same);
  co_return std::move(signature->signature_base64);
}

Task<Result<std::string>> sign_vnpt_pdf(const Signer& signer, std::string kind, Bytes pdf) {
  auto document = co_await signer.page.exclusively(
      sign_website_pdf(signer.caller(kind, "VNPT-CA Plugin ky PDF"), std::move(pdf), "document.pdf"));
  if (!document) co_return pass_on(document);
  if (auto same = signer.check(document->certificate); !same) co_return pass_on(same);
  co_return co_await run_blocking([pdf = std::move(document->pdf)] { return base64(pdf); });
}

Task<Result<std::string>> sign_item(const Signer& signer, std::string_view list, std::size_t position,
                                    std::string_view type, std::string data) {
  if (type != "hash" && type != "pdf")
    co_return failure("unsupported",
                      fmt::format("unsupported VNPT {} type: {}", list, shorten(type, LONGEST_QUOTED_TYPE)));
  std::string kind = fmt::format("vnpt:{}:{}:{}", list, type, position);
  if (type == "hash") {
    auto hash = co_await decode_hash(std::move(data));
    if (!hash) co_return pass_on(hash);
    co_return co_await sign_vnpt_hash(signer, std::move(kind), *hash);
  }
  auto pdf = co_await decode_pdf(std::move(data));
  if (!pdf) co_return pass_on(pdf);
  co_return co_await sign_vnpt_pdf(signer, std::move(kind), std::move(*pdf));
}

Task<std::string> write_list(JsonArray replies) {
  return run_blocking([list = Json(std::move(replies))] { return write_json(list); });
}

}  // namespace

Task<Result<std::string>> carry_out(PageSession& page, HashSignature command) {
  auto hash = co_await decode_hash(std::move(command.digest));
  if (!hash) co_return pass_on(hash);
  auto certificate = co_await select_vnpt_certificate(page);
  if (!certificate) co_return pass_on(certificate);
  const Signer signer{page, std::move(*certificate)};
  co_return vnpt_reply(co_await sign_vnpt_hash(signer, "vnpt:hash", *hash));
}

Task<Result<std::string>> carry_out(PageSession& page, PdfSignature command) {
  if (command.is_multi && !command.has_options)
    co_return failure(OPTIONS_REQUIRED, "PDF signature options are required");
  auto pdf = co_await decode_pdf(std::move(command.pdf_base64));
  if (!pdf) co_return pass_on(pdf);
  auto certificate = co_await select_vnpt_certificate(page);
  if (!certificate) co_return pass_on(certificate);
  const Signer signer{page, std::move(*certificate)};
  const char* kind = command.is_multi ? "vnpt:pdf:multi" : "vnpt:pdf";
  co_return vnpt_reply(co_await sign_vnpt_pdf(signer, kind, std::move(*pdf)));
}

Task<Result<std::string>> carry_out(PageSession& page, ListSignature command) {
  auto certificate = co_await select_vnpt_certificate(page, std::move(command.serial));
  if (!certificate) co_return pass_on(certificate);
  const Signer signer{page, std::move(*certificate), command.pkcs11_requested};
  const char* const list = command.is_advanced ? "advanced" : "batch";
  ItemSigning items;
  JsonArray replies;
  for (auto& [data, own_type] : command.items) {
    const std::string& type = command.is_advanced ? own_type : command.batch_type;
    auto signature = co_await items.sign(sign_item(signer, list, replies.size(), type, std::move(data)));
    if (page.has_left()) co_return std::unexpected(website_disconnected_error());
    replies.emplace_back(command.is_advanced
                             ? advanced_item_reply(std::move(signature), signer.certificate.serial, type)
                             : vnpt_reply(std::move(signature)));
  }
  co_return co_await write_list(std::move(replies));
}

}  // namespace vezuz_izev::vnpt
