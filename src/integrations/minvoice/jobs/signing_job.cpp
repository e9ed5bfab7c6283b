#include "integrations/minvoice/jobs/signing_job.hpp"

#include "integrations/minvoice/client/login.hpp"
#include "integrations/minvoice/jobs/certificates.hpp"
#include "integrations/minvoice/jobs/diagnostics/bundles.hpp"
#include "integrations/minvoice/jobs/diagnostics/redaction.hpp"
#include "integrations/minvoice/jobs/replies.hpp"
#include "integrations/minvoice/log.hpp"
#include "signing/certificate_serial.hpp"
#include "signing/while_wanted.hpp"

namespace vezuz_izev::minvoice {
namespace {

// The next order of the same documents waits for it, and would lose them to one that goes on at the service.
constexpr auto LONGEST_CLEAN_UP = std::chrono::seconds(8);

using Prepared = std::vector<PreparedInvoiceSignature>;

Task<Result<Prepared>> prepare_all(std::vector<InvoiceXmlFile> files, std::string signing_time,
                                   ProfileChoice profile) {
  return run_blocking([files = std::move(files), signing_time, profile]() mutable -> Result<Prepared> {
    Prepared documents;
    for (InvoiceXmlFile& kept : files) {
      InvoiceXmlFile file = std::move(kept);  // goes as soon as its copy is there
      auto document = build_invoice_xmldsig(std::move(file.name), file.xml, signing_time, profile);
      if (!document) return pass_on(document);
      documents.push_back(std::move(*document));
    }
    return documents;
  });
}

Task<Result<std::vector<InvoiceXmlFile>>> finish_all(Prepared documents, std::vector<std::string> signatures,
                                                     SelectedCertificate signer) {
  return run_blocking([documents = std::move(documents), signatures = std::move(signatures),
                       signer = std::move(signer)]() mutable -> Result<std::vector<InvoiceXmlFile>> {
    std::vector<InvoiceXmlFile> files;
    for (std::size_t i = 0; i < documents.size(); ++i) {
      std::string name = documents[i].document_id;
      auto xml = finish_invoice_xmldsig(std::move(documents[i]), signatures[i], signer);
      if (!xml) return pass_on(xml);
      files.push_back({std::move(name), std::move(*xml)});
    }
    return files;
  });
}

bool same_certificate_serial(std::string_view left, std::string_view right) {
  const auto serial = parse_certificate_serial(left);
  return serial && serial == parse_certificate_serial(right);
}

}  // namespace

SigningJob::SigningJob(MinvoiceJobRequest request, const Habits& habits)
    : request_(std::move(request)), trace_(new_minvoice_trace(habits.flow)), habits_(habits) {}

Task<Result<std::string>> SigningJob::run() {
  const StageTimer total(trace_, "total");
  const auto outcome = co_await while_wanted(request_.caller.cancellation, run_steps());
  if (!outcome) co_await end_within(LONGEST_CLEAN_UP, clean_up_after(outcome.error()));
  total.end(outcome ? "ok" : "error");
  if (outcome) co_return net_success_reply(request_.command_name);

  // The service's error pages repeat what they were sent. The page may see that: it is its own.
  log_failure(outcome.error().code, redact_error_message(outcome.error().message));
  co_return pass_on(outcome);
}

Task<Result<>> SigningJob::run_steps() {
  stage_ = "certificate_selection";
  auto signer = co_await timed(trace_, "certificate_scan_selection",
                               select_minvoice_certificate(request_.caller, request_.serial_number));
  if (!signer) co_return pass_on(signer);

  auto signing_time = co_await open_session();
  if (!signing_time) co_return pass_on(signing_time);
  auto files = co_await download();
  if (!files) co_return pass_on(files);

  stage_ = "prepare_xml";
  auto documents = co_await timed(trace_, "xml_preparation",
                                  prepare_all(std::move(*files), *signing_time, habits_.profile));
  if (!documents) co_return pass_on(documents);
  for (const PreparedInvoiceSignature& document : *documents) look_at(document);

  auto signatures = co_await sign(*documents, *signer);
  if (!signatures) co_return pass_on(signatures);

  stage_ = "finish_xml";
  files = co_await timed(trace_, "xml_finish",
                         finish_all(std::move(*documents), std::move(*signatures), *signer));
  if (!files) co_return pass_on(files);

  stage_ = "upload_xml";
  co_return co_await timed(trace_, "upload", upload(std::move(*files)));
}

Task<Result<std::string>> SigningJob::open_session() {
  stage_ = habits_.logs_in ? "login" : "browser_session";
  auto session = habits_.logs_in ? co_await minvoice_api_login(request_.browser_info, trace_)
                                 : MinvoiceApiSession::validate_link_api(request_.browser_info);
  if (!session) co_return pass_on(session);
  session_ = std::move(*session);
  if (!habits_.logs_in) co_return format_local(request_.caller.service->clock(), "%Y-%m-%dT%H:%M:%S");

  stage_ = "tenant_time";
  co_return co_await timed(trace_, "tenant_time", fetch_minvoice_tenant_time(*session_));
}

Task<Result<std::vector<std::string>>> SigningJob::sign(const Prepared& documents,
                                                        const SelectedCertificate& signer) {
  Caller caller = request_.caller;
  caller.preferred_token_id = signer.token_id;
  caller.description = fmt::format("D-Erazado {} · {}{}", request_.command_name, describe_documents(),
                                   request_.tax_code ? " · MST " + *request_.tax_code : "");
  std::vector<Sha1> digests;
  for (const PreparedInvoiceSignature& document : documents) digests.push_back(document.signed_info_sha1);

  stage_ = "token_sign";
  auto batch = co_await sign_sha1_digest_batch(std::move(caller), std::move(digests), trace_);
  if (!batch) co_return failure("signing_failed", std::move(batch.error().message));

  // The documents will name the certificate that was chosen, and the token may be another by now.
  stage_ = "validate_signature";
  if (batch->signatures_base64.size() != documents.size() ||
      !same_certificate_serial(batch->certificate.serial, signer.serial))
    co_return failure("certificate_mismatch", std::string(habits_.other_signer));
  co_return std::move(batch->signatures_base64);
}

Task<> SigningJob::save_diagnostics(std::string_view failed_stage, ServiceError error,
                                    std::shared_ptr<const std::string> response_zip) const {
  const MinvoiceDiagnosticsRequest bundle{std::string(failed_stage), error, request_.invoice_ids,
                                          std::move(response_zip)};
  const auto path = co_await run_blocking([bundle] { return write_minvoice_diagnostics(bundle); });
  if (path)
    log_line("D-Erazado diagnostic bundle saved: stage={} path={}", failed_stage, path->native());
  else
    log_line("D-Erazado diagnostic bundle could not be saved: stage={} code={}", failed_stage, error.code);
}

}  // namespace vezuz_izev::minvoice
