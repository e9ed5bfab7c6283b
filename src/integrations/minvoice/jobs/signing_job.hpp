#pragma once

#include "integrations/minvoice/client/calls.hpp"
#include "integrations/minvoice/jobs/invoice_xml.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::minvoice {

// A signing command that has passed the dispatcher's checks.
struct MinvoiceJobRequest {
  Caller caller;
  std::string command_name;
  BrowserInfo browser_info;
  std::vector<std::string> invoice_ids;  // 1 to 256 UUIDs, as the page has written them
  std::string serial_number;             // blank: any certificate
  std::optional<std::string> tax_code;
};

// The steps of every signing command: certificate, login, download, one PIN, upload. Where the documents come
// from and go to is the deriving job's affair.
class SigningJob {
 public:
  Task<Result<std::string>> run();  // gives the reply to a success

 protected:
  struct Habits {
    std::string_view flow;  // in the timing lines
    ProfileChoice profile;
    bool logs_in = true;            // else the page's tenant and this machine's clock must do
    std::string_view other_signer;  // the message when another certificate has signed
  };

  SigningJob(MinvoiceJobRequest request, const Habits& habits);
  ~SigningJob() = default;

  // Each file is named by the Id of the element to sign.
  virtual Task<Result<std::vector<InvoiceXmlFile>>> download() = 0;
  virtual void look_at(const PreparedInvoiceSignature&) const {}
  virtual std::string describe_documents() const = 0;  // for the person who approves
  virtual Task<Result<>> upload(std::vector<InvoiceXmlFile> signed_files) = 0;

  virtual Task<> clean_up_after(ServiceError error) = 0;
  virtual void log_failure(std::string_view code, std::string_view redacted_message) const = 0;

  // Writes a bundle and says where.
  Task<> save_diagnostics(std::string_view failed_stage, ServiceError error,
                          std::shared_ptr<const std::string> response_zip = nullptr) const;

  const MinvoiceJobRequest request_;
  const StageReport trace_;
  std::optional<MinvoiceApiSession> session_;  // there from `download` on
  std::string_view stage_ = "request";         // the one under way, which a failure is told by

 private:
  Task<Result<>> run_steps();
  Task<Result<std::string>> open_session();  // gives the signing time
  Task<Result<std::vector<std::string>>> sign(const std::vector<PreparedInvoiceSignature>& documents,
                                              const SelectedCertificate& signer);

  const Habits habits_;
};

}  // namespace vezuz_izev::minvoice
