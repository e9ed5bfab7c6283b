#include "integrations/dvc/signing.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "integrations/dvc/replies.hpp"
#include "integrations/dvc/signature.hpp"
#include "integrations/dvc/tax_codes.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::dvc {
namespace {

struct SignedXml {
  std::string text;
  Certificate certificate;
};

struct Occasion {
  std::string_view identifier_prefix;
  std::string description;
};

Task<Result<SignedXml>> sign_prepared(PageSession& page, PreparedTaxPortalSignature prepared,
                                      SelectedCertificate chosen, Occasion occasion) {
  Caller caller = page.caller(fmt::format("{}:{}", occasion.identifier_prefix, new_uuid()),
                              std::move(occasion.description), chosen.token_id);
  auto answer = co_await page.exclusively(sign_digest(std::move(caller), base64(prepared.digest)));
  if (!answer) co_return pass_on(answer);
  if (auto accepted = accept_signed_digest(*answer, chosen); !accepted) co_return pass_on(accepted);
  auto certificate = chosen_certificate(chosen);
  if (!certificate) co_return pass_on(certificate);

  auto text = finish_tax_portal_signed_xml(std::move(prepared), answer->signature_base64, *certificate);
  if (!text) co_return pass_on(text);
  co_return SignedXml{std::move(*text), std::move(*certificate)};
}

Result<> require_tax_code(std::string_view xml, const ElementPath& data_path, std::string_view expected) {
  auto normalized = normalize_tax_portal_xml(xml, data_path);
  if (!normalized) return pass_on(normalized);
  const auto found = find_document_tax_code(normalized->copy.text(), expected);
  if (!found) return failure("tax_code_mismatch", "XML tax code field was not found for TIN validation");
  if (found != expected) return failure("tax_code_mismatch", OTHER_TAX_CODE);
  return {};
}

struct PreparedDeclaration {
  std::string as_read;
  PreparedTaxPortalSignature signature;
};

Result<PreparedDeclaration> prepare_declaration(const SignDeclaration& command, UtcTime now) {
  auto xml = read_regular_file(command.file);
  if (!xml) return failure(xml.error().code, "cannot read local XML file: " + xml.error().message);
  if (command.tax_code)
    if (auto same = require_tax_code(*xml, command.data_path, *command.tax_code); !same) return pass_on(same);
  auto normalized = normalize_declaration(*xml, command.data_path, command.sign_path);
  if (!normalized) return pass_on(normalized);
  auto signature = prepare_tax_portal_signature(std::move(*normalized), now);
  if (!signature) return pass_on(signature);
  return PreparedDeclaration{std::move(*xml), std::move(*signature)};
}

}  // namespace

Task<Result<SelectedCertificate>> select_certificate_exclusively(PageSession& page, std::string serial) {
  return page.exclusively(
      select_tax_portal_certificate(page.service(), page.origin(), std::move(serial), page.cancellation()));
}

Task<Result<std::string>> sign_registration_xml(PageSession& page, SignRegistration command) {
  auto prepared =
      co_await run_blocking([form = std::move(command.form), now = page.service().clock()] mutable {
        return prepare_tax_portal_signature(std::move(form), now);
      });
  if (!prepared) co_return pass_on(prepared);
  auto chosen = co_await select_certificate_exclusively(page, command.serial);
  if (!chosen) co_return pass_on(chosen);

  const Occasion occasion{"dichvucong", fmt::format("Đăng ký dịch vụ Thuế · MST {} · thời điểm {} {}",
                                                    command.tax_code, command.time.date, command.time.zone)};
  auto form = co_await sign_prepared(page, std::move(*prepared), std::move(*chosen), occasion);
  if (!form) co_return pass_on(form);
  co_return tax_portal_sign_reply(form->text, form->certificate);
}

Task<Result<std::string>> sign_offline_xml(PageSession& page, SignDeclaration command) {
  auto prepared = co_await run_blocking(
      [command, now = page.service().clock()] { return prepare_declaration(command, now); });
  if (!prepared) co_return pass_on(prepared);

  auto chosen = co_await select_certificate_exclusively(page, command.serial);
  if (!chosen) co_return pass_on(chosen);
  if (command.tax_code)
    if (auto same = check_tax_code_match(chosen->subject, *command.tax_code); !same) co_return pass_on(same);

  const Occasion occasion{"dichvucong-offline",
                          fmt::format("DVC offline XML · {} · thời điểm {} {}", command.file,
                                      command.time.date, command.time.zone)};
  auto declaration =
      co_await sign_prepared(page, std::move(prepared->signature), std::move(*chosen), occasion);
  if (!declaration) co_return pass_on(declaration);

  const auto written =
      co_await rewrite_regular_file(command.file, std::move(prepared->as_read), std::move(declaration->text));
  if (!written)
    co_return failure(written.error().code, "cannot update local XML file: " + written.error().message);
  co_return tax_portal_code_reply();
}

}  // namespace vezuz_izev::dvc
