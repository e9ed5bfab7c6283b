#include "integrations/minvoice/jobs/certificates.hpp"

#include "dialect/certificate_facts.hpp"
#include "integrations/minvoice/jobs/replies.hpp"
#include "integrations/minvoice/log.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr CertificateChoiceRules CHOICE{
    .title = "D-Erazado yêu cầu chọn chứng thư số",
    .content = "Chọn chứng thư dùng để ký các hóa đơn trong yêu cầu này.",
    .content_without_serial =
        "Chứng thư D-Erazado yêu cầu hiện không có trên USB. Chọn chứng thư dùng để ký các hóa đơn trong yêu "
        "cầu này.",
    .check_origin = minvoice_origin_allowed,
    .serial_rule = SerialRule::preferred,
    .shared_tokens = false,
};

Result<JsonObject> describe(const SelectedCertificate& selected) {
  const auto certificate = certificate_of(selected);
  if (!certificate) return failure("certificate_invalid", "USB token returned an invalid public certificate");
  const auto not_before = certificate->not_before(), not_after = certificate->not_after();
  if (!not_before || !not_after)
    return failure("certificate_invalid", "USB token certificate contains an invalid validity period");
  return JsonObject{{"Issuer", name_text(certificate->issuer_name(), INVOICE_NAMES)},
                    {"NotAfter", rfc3339(*not_after, 0)},
                    {"NotBefore", rfc3339(*not_before, 0)},
                    {"SerialNumber", selected.serial},
                    {"Subject", name_text(certificate->subject_name(), INVOICE_NAMES)}};
}

std::unexpected<ServiceError> token_info_failure(const Caller& caller, std::string_view stage,
                                                 const ServiceError& error) {
  log_line("D-Erazado TokenInfo failed: origin={} stage={} code={} message={}", caller.origin, stage,
           error.code, error.message);
  return std::unexpected(error);
}

}  // namespace

Task<Result<SelectedCertificate>> select_minvoice_certificate(Caller caller, std::string requested_serial) {
  auto selected = co_await select_certificate(CHOICE, *caller.service, caller.origin,
                                              std::move(requested_serial), *caller.cancellation);
  if (!selected) selected.error().code = "certificate_selection_failed";
  co_return selected;
}

Task<Result<std::string>> handle_token_info(Caller caller) {
  const auto selected = co_await select_minvoice_certificate(caller, "");
  if (!selected) co_return token_info_failure(caller, "certificate_selection", selected.error());
  const auto description = describe(*selected);
  if (!description) co_return token_info_failure(caller, "certificate_metadata", description.error());
  co_return net_success_reply("TokenInfo", {{"token", *description}});
}

}  // namespace vezuz_izev::minvoice
