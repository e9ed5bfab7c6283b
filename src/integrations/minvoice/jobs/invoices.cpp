#include "integrations/minvoice/jobs/invoices.hpp"

#include "foundation/text.hpp"
#include "integrations/minvoice/jobs/invoice_zip.hpp"
#include "integrations/minvoice/log.hpp"

namespace vezuz_izev::minvoice {
namespace {

class InvoiceJob final : public SigningJob {
 public:
  explicit InvoiceJob(MinvoiceJobRequest request)
      : SigningJob(std::move(request),
                   {.flow = "sign_invoices",
                    .profile = ProfileChoice::automatic,
                    .other_signer = "USB token returned signatures from an unexpected certificate"}) {}

 private:
  // The first invoice decides for all which route hands them out.
  Task<Result<std::vector<InvoiceXmlFile>>> download() override {
    stage_ = "classify_invoice";
    auto serial = co_await timed(trace_, "invoice_classification_detail",
                                 fetch_invoice_serial(*session_, request_.invoice_ids.front()));
    if (!serial) co_return pass_on(serial);
    from_cash_register_ = is_cash_register_serial(*serial);

    stage_ = "download_xml";
    co_return co_await timed(trace_, "zip_download", download_and_unpack());
  }

  Task<Result<std::vector<InvoiceXmlFile>>> download_and_unpack() {
    auto zip = co_await download_invoice_zip(*session_, request_.invoice_ids, from_cash_register_);
    if (!zip) {
      co_await delete_invoice_xml_cache(*session_, request_.invoice_ids);
      auto again = co_await download_invoice_zip(*session_, request_.invoice_ids, from_cash_register_);
      if (!again) co_return pass_on(zip);
      zip = std::move(again);
    }
    zip_ = std::make_shared<std::string>(std::move(*zip));
    co_return co_await run_blocking(
        [zip = zip_, ids = request_.invoice_ids] { return extract_invoice_zip(*zip, ids); });
  }

  void look_at(const PreparedInvoiceSignature& document) const override {
    if (document.cash_detected != from_cash_register_)
      log_line("D-Erazado XML signing shape overrides API classification: apiCashHint={} xmlCashInvoice={}",
               from_cash_register_, document.cash_detected);
  }

  std::string describe_documents() const override {
    return fmt::format("{} hóa đơn", request_.invoice_ids.size());
  }

  Task<Result<>> upload(std::vector<InvoiceXmlFile> signed_files) override {
    return upload_signed_xml(*session_,
                             {.route = fmt::format("release-invoice/{}/upload-xml", format_uuid(Uuid{})),
                              .files = std::move(signed_files),
                              .when_unsent = "could not upload signed invoice XML"});
  }

  // Before the download there is nothing to keep; without an archive the service has nothing to forget,
  // unless it was still at work on one.
  Task<> clean_up_after(ServiceError error) override {
    const bool was_downloading = stage_ == "download_xml";
    const bool is_called_off = request_.caller.cancellation->fired();
    if (zip_ || was_downloading)
      co_await save_diagnostics(zip_ && was_downloading ? "validate_zip" : stage_, std::move(error), zip_);
    if (zip_ || (was_downloading && is_called_off))
      co_await delete_invoice_xml_cache(*session_, request_.invoice_ids);
  }

  void log_failure(std::string_view code, std::string_view redacted_message) const override {
    log_line("D-Erazado signing failed: origin={} stage={} code={} message={}", request_.caller.origin,
             stage_, code, redacted_message);
  }

  bool from_cash_register_ = false;
  std::shared_ptr<const std::string> zip_;
};

}  // namespace

Task<Result<std::string>> run_minvoice_signing_job(MinvoiceJobRequest request) {
  InvoiceJob job(std::move(request));
  co_return co_await job.run();
}

bool is_cash_register_serial(std::string_view serial) {
  std::size_t units = 0;
  bool has_mark = false;
  for (std::size_t at = 0; at < serial.size();) {
    const char32_t character = next_character(serial, at).value();
    has_mark |= units == 4 && (character == 'M' || character == 'm');
    units += character > 0xFFFF ? 2 : 1;
  }
  return has_mark && units >= 7;
}

}  // namespace vezuz_izev::minvoice
