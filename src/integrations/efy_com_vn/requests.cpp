#include "integrations/efy_com_vn/requests.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/encoding.hpp"
#include "foundation/json_record.hpp"
#include "foundation/text.hpp"
#include "integrations/efy_com_vn/date_sign.hpp"
#include "signing/signing.hpp"
#include "xml-signing/screening.hpp"

namespace vezuz_izev::efy_com_vn {
namespace {

constexpr std::size_t EFY_MAX_ID_SESSION_BYTES = 128;

constexpr std::size_t LONGEST_EXCERPT = 1024;

// No document may be this deep, so the rest of a longer path changes nothing but our memory.
constexpr std::size_t MOST_PATH_NAMES = 1024;

// They must be texts, but steer nothing: the signature always looks the same.
constexpr const char* PDF_APPEARANCE_KEYS[] = {"Alignment", "PageSign", "SignPosition", "DisplaySignDate",
                                               "SignedBy"};

// The texts of these two stay in the JSON value that they were read from.
struct Envelope {
  std::string_view service;
  std::string_view app_code;
};
struct SignData {
  Filing filing;
  std::string_view content;
  std::string_view node_sign;
};

enum class Format { xml, pdf };

// This plug-in has its own word for null.
std::unexpected<JsonFault> wrong_type(const Json& value, std::string_view expected) {
  JsonFault fault = json_type_fault(value.text() != nullptr ? Json(excerpt(*value.text())) : value, expected);
  if (value.is_null()) fault.message = fmt::format("invalid type: unit value, expected {}", expected);
  return std::unexpected(std::move(fault));
}

JsonResult<std::string_view> read_text(const Json& value) {
  if (value.text() == nullptr) return wrong_type(value, "a string");
  return *value.text();
}

JsonResult<Envelope> read_envelope(const Json& value) {
  if (value.object() == nullptr) return wrong_type(value, "struct Envelope");
  JsonRecord record(value, "Envelope");
  const Envelope envelope{record.required("SvcName", read_text), record.required("AppCode", read_text)};
  record.defaulted("Data", [](const Json&) { return JsonResult<bool>(); });  // anything, but only once
  return record.finish(envelope);
}

JsonResult<SignData> read_sign_data(const Json& value, Format format) {
  JsonRecord record(value, "SignData");
  SignData data;
  data.filing.id_session = record.required("IdSession", read_text);
  data.filing.serial_number = record.required("SerialNumber", read_text);
  data.filing.name = record.required("Name", read_text);
  data.content = record.required("Content", read_text);
  if (format == Format::xml) data.node_sign = record.required("NodeSign", read_text);
  data.filing.date_sign = record.required("DateSign", read_text);
  data.filing.tax_code = record.required("Taxcode", read_text);
  if (format == Format::pdf)
    for (const char* key : PDF_APPEARANCE_KEYS) record.optional(key, read_text);
  return record.finish(std::move(data));
}

Result<Bytes> named_document(const SignData& data) {
  const Filing& filing = data.filing;
  if (filing.id_session.empty() || filing.id_session.size() > EFY_MAX_ID_SESSION_BYTES || filing.name.empty())
    return failure("INVALID_REQUEST", "IdSession and Name are required");
  auto document = decode_base64(data.content);
  if (!document) return failure("INVALID_BASE64", "Content is invalid Base64");
  return std::move(*document);
}

Result<> check_efy_tax_code(std::string_view text) {
  if (text.size() >= 10 && text.size() <= 14 && std::ranges::all_of(text, is_ascii_digit)) return {};
  return failure("INVALID_TAX_CODE", "Taxcode has an invalid format");
}

Result<std::vector<std::string>> check_node_sign(std::string_view text) {
  std::vector<std::string> names;
  for (std::size_t at = text.find_first_not_of('/'); at != text.npos && names.size() < MOST_PATH_NAMES;) {
    const std::size_t end = text.find('/', at);
    names.emplace_back(text.substr(at, end - at));
    at = text.find_first_not_of('/', end);
  }
  if (names.empty()) return failure("INVALID_SIGN_PATH", "NodeSign must identify an XML element");
  return names;
}

bool efy_flag_is_true(const Json* flag) {
  if (flag == nullptr) return false;
  return flag->text() != nullptr ? equal_ignoring_ascii_case(*flag->text(), "true") : flag->boolean() == true;
}

Result<EfyRequest> visit_xml_sign_data(const Json& value) {
  auto data = read_sign_data(value, Format::xml);
  if (!data) return failure("INVALID_REQUEST", "invalid XML signing request: " + data.error().message);
  auto xml = named_document(*data);
  if (!xml) return pass_on(xml);
  if (!is_utf8(as_text(*xml))) return failure("INVALID_XML", "Content must contain UTF-8 XML");
  if (mentions_doctype_or_entity(as_text(*xml)))
    return failure("INVALID_XML", "DTD and entities are not allowed");
  if (auto valid = check_efy_tax_code(data->filing.tax_code); !valid) return pass_on(valid);
  auto path = check_node_sign(data->node_sign);
  if (!path) return pass_on(path);
  if (auto valid = check_date_sign(data->filing.date_sign); !valid) return pass_on(valid);
  return EfyXmlSignRequest{std::move(data->filing), std::move(*xml), std::move(*path)};
}

Result<EfyRequest> visit_pdf_sign_data(const Json& value) {
  auto data = read_sign_data(value, Format::pdf);
  if (!data) return failure("INVALID_REQUEST", "invalid PDF signing request: " + data.error().message);
  auto pdf = named_document(*data);
  if (!pdf) return pass_on(pdf);
  if (pdf->size() > LARGEST_PDF)
    return failure("REQUEST_TOO_LARGE", fmt::format("PDF exceeds {} bytes", LARGEST_PDF));
  if (!as_text(*pdf).starts_with("%PDF-"))
    return failure("INVALID_PDF", "Content must contain a PDF document");
  if (auto valid = check_efy_tax_code(data->filing.tax_code); !valid) return pass_on(valid);
  if (auto valid = check_date_sign(data->filing.date_sign); !valid) return pass_on(valid);
  return EfyPdfSignRequest{std::move(data->filing), std::move(*pdf), efy_flag_is_true(value.find("GetCert"))};
}

Result<EfyRequest> read_signing_request(const Json* data) {
  if (data == nullptr || data->is_null()) return failure("INVALID_REQUEST", "Data is required");
  const Json* extension = data->find("Extension");
  if (extension == nullptr || extension->text() == nullptr)
    return failure("INVALID_REQUEST", "Data.Extension is required");
  if (equal_ignoring_ascii_case(*extension->text(), "xml")) return visit_xml_sign_data(*data);
  if (equal_ignoring_ascii_case(*extension->text(), "pdf")) return visit_pdf_sign_data(*data);
  return failure("UNSUPPORTED_FORMAT",
                 fmt::format("unsupported signing format: {}", excerpt(*extension->text())));
}

std::unexpected<ServiceError> not_json(std::string_view description) {
  return failure("INVALID_JSON", fmt::format("request is not valid JSON: {}", description));
}

}  // namespace

std::string_view excerpt(std::string_view text) {
  return shorten(text, LONGEST_EXCERPT);
}

Result<EfyRequest> parse_efy_envelope(std::string_view text) {
  auto frame = parse_json(text, JsonGrammar::relaxed);
  if (!frame) return not_json(frame.error().with_place(text));
  const auto envelope = read_envelope(*frame);
  if (!envelope) return not_json(envelope.error().message);

  if (envelope->service == CERTIFICATE_SERVICE) {
    if (envelope->app_code != "BHXH")
      return failure("INVALID_APP_CODE", "efy_GetCertificate requires AppCode BHXH");
    return GetCertificate{};
  }
  if (envelope->service != SIGNING_SERVICE) return failure("UNSUPPORTED_SERVICE", "unsupported EFY service");
  if (envelope->app_code != "IHD") return failure("INVALID_APP_CODE", "efy_Sign requires AppCode IHD");

  // Inside Data the last of a repeated name counts, and wrong types are found in the order of the names.
  const Json sorted = sort_members(std::move(*frame));
  return read_signing_request(sorted.find("Data"));
}

}  // namespace vezuz_izev::efy_com_vn
