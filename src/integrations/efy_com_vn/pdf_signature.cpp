#include "integrations/efy_com_vn/pdf_signature.hpp"

#include <fmt/format.h>

#include "integrations/efy_com_vn/replies.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::efy_com_vn {

Task<Result<std::string>> carry_out(PageSession& page, EfyPdfSignRequest request) {
  const Filing& filing = request.filing;
  auto signer = co_await select_signer(page, filing, "selected certificate changed during PDF signing");
  if (!signer) co_return pass_on(signer);

  Caller caller = page.caller("efy-pdf:" + filing.id_session,
                              fmt::format("Ký PDF EFY {} · MST {}", excerpt(filing.name), filing.tax_code),
                              signer->selected.token_id);
  // For another try, after a wrong PIN or a refusal, the portal makes the document anew.
  caller.binding = Binding::once_signed;
  PdfSigningRequest signing{.pdf = std::move(request.pdf),
                            .signature_id = caller.client_request_id,
                            .file_name = std::string(excerpt(filing.name)),
                            .efy_appearance = true,
                            .timestamp_mode = TimestampMode::never};
  auto document = co_await page.exclusively(sign_pdf_for_origin(std::move(caller), std::move(signing)));
  if (!document) co_return pass_on(document);
  if (auto same = check_signer(document->certificate, *signer); !same) co_return pass_on(same);
  // A local token cannot bring this about, but a paired machine can.
  if (document->pdf.empty()) co_return failure("SIGNING_FAILED", "signer returned an empty PDF");

  const auto certificate = request.wants_certificate ? CertificateInReply::yes : CertificateInReply::no;
  co_return co_await run_blocking([filing, pdf = std::move(document->pdf), signer = std::move(*signer),
                                   certificate] { return efy_sign_reply(filing, pdf, signer, certificate); });
}

}  // namespace vezuz_izev::efy_com_vn
