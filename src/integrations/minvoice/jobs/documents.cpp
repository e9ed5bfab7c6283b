#include "integrations/minvoice/jobs/documents.hpp"

#include "foundation/text.hpp"
#include "integrations/minvoice/log.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr DocumentKind KINDS[] = {
    {.command_name = "SignDeclaration",
     .profile = ProfileChoice::declaration,
     .download_route = "declare-register-invoice/download-xml-sign/{}",
     .upload_route = "declare-register-invoice/{}/upload-xml",
     .upload_has_request_id = true},
    {.command_name = "SignSS04",
     .profile = ProfileChoice::ss04,
     .download_route = "wrong-invoice/download-xml-sign/{}",
     .upload_route = "wrong-invoice/{}/upload-xml"},
    {.command_name = "StatementInvoice",
     .profile = ProfileChoice::statement_seller,
     .download_route = "statement-invoice/download-xml-sign/{}",
     .upload_route = "statement-invoice/{}/upload-xml"},
    {.command_name = "StatementInvoiceBuyer",
     .profile = ProfileChoice::statement_buyer,
     .download_route = "statement-invoice/{}/download-xml-buyer-sign?taxCode={}",
     .upload_route = "statement-invoice/{}/upload-xml-buyer-sign",
     .is_for_buyer = true},
};

class DocumentJob final : public SigningJob {
 public:
  DocumentJob(const DocumentKind& kind, MinvoiceJobRequest request)
      : SigningJob(std::move(request),
                   {.flow = "single_document",
                    .profile = kind.profile,
                    .logs_in = !kind.is_for_buyer,
                    .other_signer = "USB token returned a signature from an unexpected certificate"}),
        kind_(kind) {}

 private:
  // The element's Id must be spelt as the page has spelt it; routes and file names want lower case.
  const std::string& document_id() const { return request_.invoice_ids.front(); }

  std::string route(std::string_view pattern) const {
    return fmt::format(fmt::runtime(pattern), ascii_lower(document_id()), request_.tax_code.value_or(""));
  }

  Task<Result<std::vector<InvoiceXmlFile>>> download() override {
    stage_ = "download_xml";
    auto xml = co_await download_signing_xml(*session_, route(kind_.download_route));
    if (!xml) co_return pass_on(xml);
    std::vector<InvoiceXmlFile> files;
    files.push_back({document_id(), std::move(*xml)});
    co_return files;
  }

  std::string describe_documents() const override { return "tài liệu " + document_id(); }

  Task<Result<>> upload(std::vector<InvoiceXmlFile> signed_files) override {
    InvoiceXmlFile& file = signed_files.front();
    if (file.xml.size() > MAX_INVOICE_XML_BYTES)
      co_return failure("upload_too_large", "signed D-Erazado XML exceeds the 8 MiB limit");
    file.name = kind_.is_for_buyer ? request_.tax_code.value() : ascii_lower(document_id());
    co_return co_await upload_signed_xml(*session_, {.route = route(kind_.upload_route),
                                                     .files = std::move(signed_files),
                                                     .has_request_id = kind_.upload_has_request_id,
                                                     .when_unsent = "could not upload signed D-Erazado XML"});
  }

  Task<> clean_up_after(ServiceError error) override { return save_diagnostics(stage_, std::move(error)); }

  void log_failure(std::string_view code, std::string_view redacted_message) const override {
    log_line("D-Erazado signing failed: origin={} command={} stage={} code={} message={}",
             request_.caller.origin, request_.command_name, stage_, code, redacted_message);
  }

  const DocumentKind& kind_;
};

}  // namespace

const DocumentKind* find_document_kind(std::string_view command_name) {
  const auto* found = std::ranges::find(KINDS, command_name, &DocumentKind::command_name);
  return found == std::end(KINDS) ? nullptr : found;
}

Task<Result<std::string>> run_minvoice_adapter(const DocumentKind& kind, MinvoiceJobRequest request) {
  DocumentJob job(kind, std::move(request));
  co_return co_await job.run();
}

}  // namespace vezuz_izev::minvoice
