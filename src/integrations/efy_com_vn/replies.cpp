#include "integrations/efy_com_vn/replies.hpp"

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"

namespace vezuz_izev::efy_com_vn {
namespace {

// Members of the plug-in's record that it always writes, and for which a signature gives no value.
constexpr const char* NULLS_BEFORE_ISSUER[] = {"typeView", "hinhthucxuat", "invoice_date"};
constexpr const char* NULLS_AFTER_ISSUER[] = {
    "statusCert", "signDateCompareCert", "signDateCompareInv", "statusFileXml",  "capBoi",
    "kyBoi",      "thoiHanChungThu",     "thoiGianKyHoaDon",   "SignatureSeller"};

JsonObject reply_head(std::string_view service, std::string_view status, std::string_view description) {
  return {{"SvcName", service}, {"Status", status}, {"Description", description}};
}

JsonObject certificate_object(const EfyCertificateInfo& info) {
  return {{"SerialNumber", info.certificate.serial()},
          {"Issuer", info.issuer},
          {"FriendlyName", info.subject_common_name},
          {"MST", info.tax_code},
          {"CMND", ""},
          {"DateFrom", info.valid_from},
          {"DateTo", info.valid_to},
          {"CertContent", info.selected.certificate_base64}};
}

}  // namespace

std::string efy_error_reply(std::string_view service, std::string_view message) {
  return write_json(reply_head(service, "error", message));
}

std::string efy_certificate_reply(const EfyCertificateInfo& info) {
  JsonObject reply = reply_head(CERTIFICATE_SERVICE, "success", "");
  reply.add("Data", certificate_object(info));
  return write_json(std::move(reply));
}

std::string efy_sign_reply(const Filing& filing, ByteView signed_document, const EfyCertificateInfo& info,
                           CertificateInReply certificate) {
  JsonObject data{{"IdSession", filing.id_session}, {"Name", filing.name}};
  data.add("Content", base64(signed_document));
  data.add("UnitNameSign", info.subject_common_name);
  for (const char* key : NULLS_BEFORE_ISSUER) data.add(key, nullptr);
  data.add("IssuerName", info.issuer_common_name);
  for (const char* key : NULLS_AFTER_ISSUER) data.add(key, nullptr);

  JsonObject reply = reply_head(SIGNING_SERVICE, "success", "Quá trình ký thành công!");
  reply.add("Data", std::move(data));
  reply.add("Cert", certificate == CertificateInReply::yes ? sort_members(certificate_object(info)) : Json());
  return write_json(std::move(reply));
}

}  // namespace vezuz_izev::efy_com_vn
