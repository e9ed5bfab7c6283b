#include "integrations/dvc/requests.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"
#include "foundation/url.hpp"
#include "integrations/dvc/tax_codes.hpp"

namespace vezuz_izev::dvc {
namespace {

// Reads a request's members. After a failure it goes on with empty values, and only the first one counts.
// Which failures are answered under the command's name, and which under none, is the plug-in's habit.
class Fields {
 public:
  Fields(const Json& request, std::string_view command) : request_(request), command_(command) {}

  void require(bool holds, std::string message) {
    if (!holds) fail(command_, std::move(message));
  }

  template <class T>
  T take(Result<T> result) {
    if (!result) fail("", result.error().message);
    return result ? std::move(*result) : T{};
  }

  std::string text(std::string_view key) {
    const std::string* value = find_text(key);
    if (!value) fail("", fmt::format("{} must be a string", key));
    return value ? *value : "";
  }

  std::string nonblank_text(std::string_view key) {
    const std::string* value = find_text(key);
    require(value && !trim(*value).empty(), fmt::format("{} must be a non-empty string", key));
    return value ? *value : "";
  }

  ElementPath path(std::string_view key) { return take(parse_gdt_sign_path(text(key))); }

  // The first spelling that is there decides.
  bool flag(std::initializer_list<std::string_view> spellings) {
    const auto* spelling = std::ranges::find_if(spellings, [&](auto key) { return request_.find(key); });
    const auto flag = spelling == spellings.end() ? false : read_flag(*request_.find(*spelling));
    require(flag.has_value(), fmt::format("{} must equal true or false", *spellings.begin()));
    return flag.value_or(false);
  }

  const std::optional<TaxPortalFailure>& failure() const { return failure_; }

 private:
  static std::optional<bool> read_flag(const Json& value) {
    if (value.is_null()) return false;
    if (!value.text()) return value.boolean();
    if (equal_ignoring_ascii_case(*value.text(), "true")) return true;
    if (equal_ignoring_ascii_case(*value.text(), "false") || trim(*value.text()).empty()) return false;
    return std::nullopt;
  }

  const std::string* find_text(std::string_view key) const {
    const Json* value = request_.find(key);
    return value ? value->text() : nullptr;
  }

  void fail(std::string_view code, std::string message) {
    if (!failure_) failure_ = {std::string(code), std::move(message)};
  }

  const Json& request_;
  std::string_view command_;
  std::optional<TaxPortalFailure> failure_;
};

constexpr char INVALID_TAX_CODE[] = "TIN_VALID has an invalid format";

bool read_check_tin(Fields& fields) {
  return fields.flag({"CHECK_TIN", "Check_tin", "check_tin"});
}

std::string read_time_zone(Fields& fields) {
  std::string zone = fields.text("TIMEZONE_SIGNING");
  fields.require(zone == "Asia/Ho_Chi_Minh", "TIMEZONE_SIGNING must equal Asia/Ho_Chi_Minh");
  return zone;
}

std::string read_form_text(Fields& fields) {
  const auto bytes = decode_base64(fields.text("BASE64_VALUE"));
  fields.require(bytes.has_value(), "BASE64_VALUE is invalid");
  std::string xml(bytes ? as_text(*bytes) : "");
  fields.require(is_utf8(xml), "BASE64_VALUE must contain UTF-8 XML");
  fields.require(!mentions_doctype_or_entity(xml), "DTD and entities are not allowed");
  return xml;
}

template <class Plain>
TaxPortalCommand without_fields(Fields&) {
  return Plain{};
}

TaxPortalCommand read_version_check(Fields& fields) {
  fields.text("ROOT_URL");
  return CheckVersion{};
}

TaxPortalCommand read_registration(Fields& fields) {
  SignRegistration command;
  const ElementPath data_path = fields.path("GDT_SIGN_PATH");
  fields.require(fields.text("BANK_SIGN_PATH").empty(), "BANK_SIGN_PATH must be empty");
  fields.require(!read_check_tin(fields), "CHECK_TIN must equal false");
  const std::string xml = read_form_text(fields);
  command.tax_code = fields.text("TIN_VALID");
  fields.require(is_document_tax_code(command.tax_code), INVALID_TAX_CODE);
  if (fields.failure()) return command;

  command.form = fields.take(normalize_tax_portal_xml(xml, data_path));
  command.time.zone = read_time_zone(fields);
  const auto in_form = find_document_tax_code(command.form.copy.text(), command.tax_code);
  fields.require(!in_form || in_form == command.tax_code, OTHER_TAX_CODE);
  command.serial = fields.text("SERIAL_NUMBER");
  command.time.date = fields.text("DATE_SIGNING");
  return command;
}

TaxPortalCommand read_declaration_signing(Fields& fields) {
  SignDeclaration command;
  command.time.zone = read_time_zone(fields);
  const bool checks_serial = fields.flag({"CHECK_CERT_SERIAL"});
  const bool checks_tax_code = read_check_tin(fields);

  const std::string serial = fields.text("SERIAL_NUMBER");
  fields.require(!checks_serial || !trim(serial).empty(),
                 "SERIAL_NUMBER must be provided when CHECK_CERT_SERIAL is true");
  if (checks_serial) command.serial = serial;

  const std::string tax_code = fields.text("TIN_VALID");
  fields.require(!checks_tax_code || !trim(tax_code).empty(),
                 "TIN_VALID must be provided when CHECK_TIN is true");
  fields.require(tax_code.empty() || is_document_tax_code(tax_code), INVALID_TAX_CODE);
  if (checks_tax_code) command.tax_code = tax_code;

  command.file = fields.text("URL_FILE_NAME");
  command.data_path = fields.path("XPATH_DATA");
  command.sign_path = fields.path("XPATH_SIGN");
  command.time.date = fields.text("DATE_SIGNING");
  return command;
}

TaxPortalCommand read_upload(Fields& fields) {
  UploadDeclaration command;
  command.chunk_size = parse_decimal<std::uint64_t>(fields.nonblank_text("CHUNKSIZE")).value_or(0);
  fields.require(command.chunk_size > 0, "CHUNKSIZE must be a positive integer string");
  command.url = fields.nonblank_text("REQUEST_URL_ACTION");
  const auto url = parse_url(command.url);
  fields.require(url && (url->scheme == "http" || url->scheme == "https"),
                 "REQUEST_URL_ACTION must be a valid HTTP(S) URL");
  command.file = fields.nonblank_text("URL_FILE_NAME");
  command.uploaded_name = fields.nonblank_text("UPLOADED_FILE_NAME");
  command.cookie = fields.nonblank_text("COOKIE_NAME") + '=';
  command.cookie += fields.nonblank_text("COOKIE_VALUE");
  return command;
}

struct CommandRow {
  std::string_view code;
  TaxPortalCommand (*read)(Fields& fields);
};

constexpr CommandRow COMMANDS[] = {
    {CheckVersion::CODE, read_version_check},
    {DescribeCertificate::CODE, without_fields<DescribeCertificate>},
    {ChooseDeclaration::CODE, without_fields<ChooseDeclaration>},
    {SignRegistration::CODE, read_registration},
    {SignDeclaration::CODE, read_declaration_signing},
    {UploadDeclaration::CODE, read_upload},
};

std::unexpected<TaxPortalFailure> refuse(std::string code, std::string message) {
  return std::unexpected(TaxPortalFailure{std::move(code), std::move(message)});
}

std::unexpected<TaxPortalFailure> refuse_unsupported(const std::string& code) {
  std::vector<std::string_view> known;
  for (const CommandRow& row : COMMANDS) known.push_back(row.code);
  return refuse(code,
                fmt::format("unsupported CODE {}; supported codes are {}", code, fmt::join(known, ", ")));
}

}  // namespace

std::expected<TaxPortalCommand, TaxPortalFailure> read_tax_portal_request(std::string_view text) {
  const auto request = parse_json(text);
  if (!request) return refuse("", "request is not valid JSON");
  if (!request->object()) return refuse("", "request must be a JSON object");

  Fields envelope(*request, "");
  const std::string code = envelope.text("CODE");
  if (envelope.failure()) return std::unexpected(*envelope.failure());
  const auto* row = std::ranges::find(COMMANDS, code, &CommandRow::code);
  if (row == std::end(COMMANDS)) return refuse_unsupported(code);

  Fields fields(*request, code);
  TaxPortalCommand command = row->read(fields);
  if (fields.failure()) return std::unexpected(*fields.failure());
  return command;
}

}  // namespace vezuz_izev::dvc
