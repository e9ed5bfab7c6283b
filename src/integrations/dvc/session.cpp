#include "integrations/dvc/session.hpp"

#include <fmt/format.h>

#include "integrations/dvc/replies.hpp"
#include "integrations/dvc/signing.hpp"
#include "integrations/dvc/upload.hpp"

namespace vezuz_izev::dvc {
namespace {

// Also when the page has gone: the person's declaration may now lie where only this tells.
void notify(PageSession& page, std::string_view message) {
  page.service().ui->notify_error(fmt::format("Dịch vụ công Thuế: {}", message));
}

Reply report_failure(PageSession& page, const TaxPortalFailure& failure) {
  notify(page, failure.message);
  return tax_portal_failure_reply(failure);
}

// Each command gives the text of its reply, or an error that is answered under the command's name.
struct Commands {
  PageSession& page;
  UploadLimits limits;

  Task<Result<std::string>> operator()(CheckVersion) { co_return tax_portal_version_reply(); }

  Task<Result<std::string>> operator()(DescribeCertificate) {
    auto chosen = co_await select_certificate_exclusively(page, "");
    if (!chosen) co_return pass_on(chosen);
    auto certificate = chosen_certificate(*chosen);
    if (!certificate) co_return pass_on(certificate);
    co_return tax_portal_certificate_reply(*certificate);
  }

  Task<Result<std::string>> operator()(ChooseDeclaration) {
    const auto chosen = co_await page.keeping_frames(
        choose_local_file(page.service(), FileChooserMode::xml_document, page.cancellation()));
    if (!chosen && !page.has_left())
      notify(page, fmt::format("không thể mở hộp thoại chọn tệp ({})", chosen.error().message));
    co_return tax_portal_file_reply(chosen.value_or(std::nullopt));
  }

  Task<Result<std::string>> operator()(SignRegistration command) {
    return sign_registration_xml(page, std::move(command));
  }

  Task<Result<std::string>> operator()(SignDeclaration command) {
    return sign_offline_xml(page, std::move(command));
  }

  Task<Result<std::string>> operator()(UploadDeclaration command) {
    return page.keeping_frames(upload_signed_declaration(std::move(command), limits));
  }
};

}  // namespace

Task<Reply> dispatch_tax_portal_request(UploadLimits limits, PageSession& page, std::string text) {
  auto command = co_await run_blocking([text = std::move(text)] { return read_tax_portal_request(text); });
  if (!command) co_return report_failure(page, command.error());

  page.running_command = std::visit([](const auto& known) { return known.CODE; }, *command);
  Commands commands{page, limits};
  auto reply = co_await std::visit(commands, std::move(*command));
  if (reply) co_return std::move(*reply);
  const bool page_left_first = reply.error().code == website_disconnected_error().code;
  if (page_left_first) co_return std::nullopt;
  co_return report_failure(page, {page.running_command, reply.error().message});
}

Reply refuse_binary_frame(PageSession& page, std::string_view) {
  return report_failure(page, {"", "JSON text frames only"});
}

Reply refuse_as_busy(PageSession& page, std::string_view) {
  return report_failure(page, {page.running_command, "another signing request is already in progress"});
}

}  // namespace vezuz_izev::dvc
