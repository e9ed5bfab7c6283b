#include "integrations/dvc/replies.hpp"

#include "dialect/certificate_facts.hpp"
#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::dvc {
namespace {

// The day in UTC, even where it is already the next one in Vietnam.
std::string format_tax_portal_date(std::optional<UtcTime> time) {
  return time ? format_utc(*time, "%d/%m/%Y") : "";
}

}  // namespace

HttpResponse tax_portal_refusal(unsigned status, std::string_view code) {
  return json_response(status, write_json(JsonObject{{"CODE", code}, {"SUCCESS", "FALSE"}}));
}

std::string tax_portal_failure_reply(const TaxPortalFailure& failure) {
  return write_json(JsonObject{
      {"CERT", ""},
      {"CERT_CHAIN", ""},
      {"CODE", failure.code},
      {"MESSAGE", failure.message},
      {"PIN_CODE", ""},
      {"SIGNED_CONTENT", ""},
      {"SUCCESS", "FALSE"},
  });
}

std::string tax_portal_version_reply() {
  return write_json(
      JsonObject{{"RESULT", "SUCC"}, {"IS_UPDATE", "N"}, {"CODE", CheckVersion::CODE}, {"SUCCESS", "TRUE"}});
}

std::string tax_portal_certificate_reply(const Certificate& certificate) {
  return write_json(JsonObject{
      {"CERT_CHAIN", ""},
      {"PIN_CODE", ""},
      {"CERT", base64(certificate.der())},
      {"HEX_SERIAL", certificate.serial()},
      {"CERT_ISSUER", name_text(certificate.issuer_name(), TAX_PORTAL_NAMES)},
      {"NGAY_HHAN", format_tax_portal_date(certificate.not_after())},
      {"CERT_SUBJECT", name_text(certificate.subject_name(), TAX_PORTAL_NAMES)},
      {"NGAY_HLUC", format_tax_portal_date(certificate.not_before())},
      {"CODE", DescribeCertificate::CODE},
      {"SUCCESS", "TRUE"},
  });
}

std::string tax_portal_file_reply(const FileChoice& file) {
  return write_json(JsonObject{
      {"TKHAI_FORMAT", file ? "9" : ""},
      {"FULL_PATH_URL", file ? valid_utf8(file->native()) : ""},
      {"FILE_NAME", file ? valid_utf8(file->filename().native()) : ""},
      {"CODE", ChooseDeclaration::CODE},
      {"SUCCESS", file ? "TRUE" : "FALSE"},
  });
}

std::string tax_portal_sign_reply(std::string_view signed_form, const Certificate& certificate) {
  return write_json(JsonObject{
      {"CERT_CHAIN", ""},
      {"CODE", SignRegistration::CODE},
      {"SUCCESS", "TRUE"},
      {"SIGNED_CONTENT", base64(as_bytes(signed_form))},
      {"CERT", base64(certificate.der())},
      {"PIN_CODE", ""},
  });
}

std::string tax_portal_code_reply() {
  return write_json(JsonObject{{"CODE", SignDeclaration::CODE}, {"SUCCESS", "TRUE"}});
}

std::string tax_portal_pin_reply(std::string_view document_code) {
  return write_json(
      JsonObject{{"PIN_CODE", document_code}, {"CODE", UploadDeclaration::CODE}, {"SUCCESS", "TRUE"}});
}

}  // namespace vezuz_izev::dvc
