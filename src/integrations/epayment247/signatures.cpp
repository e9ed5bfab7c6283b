#include "integrations/epayment247/signatures.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "document-signing/cms.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "integrations/epayment247/certificates.hpp"
#include "integrations/epayment247/replies.hpp"
#include "integrations/epayment247/xml_signature.hpp"
#include "settings/settings.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::epayment247 {
namespace {

// What the signatures of one request have in common.
struct Signer {
  PageSession& page;
  EpaymentCertificate certificate;
  Function function;
  std::string uri;
  std::string transaction_id;  // never empty
  std::shared_ptr<EpaymentLegacyKeyStore> keys;
  bool transaction_is_bound = true;

  Caller caller(ItemKind kind, std::int32_t index) const {
    const std::string_view format = kind == ItemKind::txt ? "cms" : "xml";
    Caller caller = page.caller(fmt::format("epayment247:{}:{}:{}", format, transaction_id, index),
                                fmt::format("EPayment247 ký {} · mục {}", ascii_upper(format), index),
                                certificate.selected.token_id);
    caller.binding = transaction_is_bound ? Binding::for_good : Binding::while_open;
    return caller;
  }

  // Pages try a payment again under its old transaction, and always all of it. Data has another digest each
  // time, since that covers the time of signing. So only what was signed as a whole binds a transaction.
  bool has_signed(const std::vector<EpaymentDataItem>& items) const {
    return std::ranges::all_of(items, [this](const EpaymentDataItem& item) {
      return was_signed(caller(item.kind, item.index)).value_or(true);
    });
  }

  bool uses_legacy_key() const {
    return function == Function::sign_xml && page.origin() == settings::CUSTOMS_PAYMENT_ORIGIN;
  }
};

Task<Result<SignedDigest>> ask_for_signature(Caller caller, DigestKind kind, ByteView digest) {
  if (kind == DigestKind::sha256) return sign_digest(std::move(caller), base64(digest));
  Sha1 legacy;
  std::ranges::copy(digest, legacy.begin());
  return sign_legacy_sha1_digest(std::move(caller), legacy);
}

Task<Result<Bytes>> sign_with_token(const Signer& signer, Caller caller, DigestKind kind, Bytes digest) {
  if (signer.page.has_left()) co_return std::unexpected(website_disconnected_error());
  auto answer = co_await ask_for_signature(std::move(caller), kind, digest);
  if (!answer) co_return pass_on(answer);
  if (answer->certificate.serial != signer.certificate.selected.serial)
    co_return failure("certificate_mismatch", "Signature validate failed");
  auto signature = decode_base64(answer->signature_base64);
  if (!signature) co_return failure(SIGNING_FAILED, "Signing failed");
  if (signature->empty()) co_return failure(SIGNING_FAILED, "token returned an empty signature");
  co_return std::move(*signature);
}

Task<Result<Bytes>> sign_with_legacy_key(const Signer& signer, DigestKind kind, Bytes digest) {
  return run_blocking(
      [keys = signer.keys, identity = signer.certificate.selected.token_id, kind,
       digest = std::move(digest)] { return keys->sign_with_legacy_key(identity, kind, digest); });
}

Task<Result<Bytes>> sign_epayment247_cms_item(const Signer& signer, std::int32_t index, Bytes content) {
  auto structure = co_await run_blocking([certificate = signer.certificate.x509, content = std::move(content),
                                          now = signer.page.service().clock()] mutable {
    return CmsSignedData::encapsulating(certificate, std::move(content), {.signing_time = now});
  });
  auto signature = co_await sign_with_token(signer, signer.caller(ItemKind::txt, index), DigestKind::sha256,
                                            copy_bytes(structure.digest_to_sign()));
  if (!signature) co_return pass_on(signature);
  co_return co_await run_blocking([structure = std::move(structure), signature = std::move(*signature)] {
    return structure.build(signature);
  });
}

Task<Result<Bytes>> sign_epayment247_xml(const Signer& signer, std::int32_t index, Bytes xml) {
  auto prepared = co_await run_blocking([xml = std::move(xml), uri = signer.uri, function = signer.function,
                                         certificate = signer.certificate.x509] {
    return prepare_epayment247_xml(as_text(xml), uri, function, certificate);
  });
  if (!prepared) co_return pass_on(prepared);
  auto signing = signer.uses_legacy_key() ? sign_with_legacy_key(signer, prepared->kind, prepared->digest)
                                          : sign_with_token(signer, signer.caller(ItemKind::xml, index),
                                                            prepared->kind, prepared->digest);
  auto signature = co_await std::move(signing);
  if (!signature) co_return pass_on(signature);
  co_return co_await run_blocking(
      [prepared = std::move(*prepared), signature = std::move(*signature)] mutable {
        return copy_bytes(as_bytes(finish_epayment247_xml(std::move(prepared), signature)));
      });
}

Task<Result<Bytes>> sign_item(const Signer& signer, EpaymentDataItem item) {
  if (item.kind == ItemKind::txt && signer.function == Function::sign_xml)
    co_return failure(UNSUPPORTED_ITEM, "File not support");
  auto content = co_await run_blocking([input = std::move(item.input)] { return decode_base64(input); });
  if (!content) co_return failure(BAD_INPUT, "Bad input");
  if (item.kind == ItemKind::xml)
    co_return co_await sign_epayment247_xml(signer, item.index, std::move(*content));
  co_return co_await sign_epayment247_cms_item(signer, item.index, std::move(*content));
}

}  // namespace

Task<std::string> sign_items(PageSession& page, std::shared_ptr<EpaymentLegacyKeyStore> keys,
                             EpaymentRequest request) {
  std::vector<EpaymentItemResult> results;
  if (auto certificate = co_await select_epayment247_certificate(page, std::move(request.serial))) {
    // What was signed binds its identifier: one for all requests without a transaction would serve once.
    std::string transaction_id = request.transaction_id.empty() ? new_uuid() : request.transaction_id;
    Signer signer{page,
                  std::move(*certificate),
                  request.function,
                  std::move(request.uri),
                  std::move(transaction_id),
                  std::move(keys)};
    signer.transaction_is_bound = signer.has_signed(request.items);
    ItemSigning items;
    for (EpaymentDataItem& item : request.items) {
      EpaymentItemResult result{item.index, item.kind};
      result.data = co_await items.sign(page.keeping_frames(sign_item(signer, std::move(item))));
      if (page.has_left()) co_return "";
      results.push_back(std::move(result));
    }
  } else {
    for (const EpaymentDataItem& item : request.items)
      results.push_back({item.index, item.kind, std::unexpected(certificate.error())});
  }
  co_return co_await run_blocking(
      [results = std::move(results), transaction_id = std::move(request.transaction_id)] mutable {
        return results_list(std::move(results), transaction_id);
      });
}

}  // namespace vezuz_izev::epayment247
