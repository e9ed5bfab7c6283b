#include "integrations/minvoice/client/calls.hpp"

#include <fmt/format.h>

#include <array>

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::size_t MAX_JSON_BYTES = 8 << 20;
constexpr const char* INVALID_JSON = "D-Erazado returned invalid JSON";
constexpr std::size_t LONGEST_TIME = 100;  // bytes; every document repeats it

void add_request_id_header(OutgoingRequest& request) {
  request.headers.add("x_req_id", new_uuid());
}

Result<OutgoingRequest> invoice_list_request(const MinvoiceApiSession& session, std::string_view route,
                                             const std::vector<std::string>& invoice_ids) {
  auto request = session.request("POST", route);
  if (!request) return request;
  add_request_id_header(*request);
  request->headers.add("Content-Type", "application/json");
  request->body = write_json(invoice_ids);
  return request;
}

// The service's versions spell a name in two ways and wrap their answers differently.
struct TextField {
  std::array<std::string_view, 2> names;
  const char* when_missing;
  std::size_t longest = std::string::npos;
};

constexpr TextField TENANT_TIME{
    {"CurrentDateTime", "currentDateTime"}, "tenant time is missing", LONGEST_TIME};
constexpr TextField INVOICE_SERIAL{{"InvoiceSerial", "invoiceSerial"}, "invoice serial is missing"};

const std::string* find_json_text_field(const Json& value, const TextField& field) {
  for (const std::string_view name : field.names)
    if (const Json* member = value.find(name); member && member->text()) return member->text();
  if (value.array())
    for (const Json& element : *value.array())
      if (const auto* found = find_json_text_field(element, field)) return found;
  if (value.object())
    for (const JsonMember& member : value.object()->members())
      if (const auto* found = find_json_text_field(member.value, field)) return found;
  return nullptr;
}

std::unexpected<ServiceError> invalid_response(const char* message) {
  return failure("invalid_api_response", message);
}

// An invoice may have any number of lines, so only the answer's bytes are limited.
Result<std::string> read_text_field(std::string_view json, const TextField& field) {
  auto value = parse_json(json, JsonGrammar::strict, json.size());
  if (!value) return invalid_response(INVALID_JSON);
  const Json sorted = sort_members(std::move(*value));  // which is the order to search in
  const std::string* const text = find_json_text_field(sorted, field);
  if (!text || text->size() > field.longest) return invalid_response(field.when_missing);
  return *text;
}

Task<Result<std::string>> fetch_text_field(const MinvoiceApiSession& session, std::string route,
                                           const TextField& field) {
  constexpr const char* CONTEXT = "D-Erazado API request failed";
  auto request = session.request("GET", route);
  if (!request) co_return pass_on(request);
  request->response_limit = MAX_JSON_BYTES;

  auto response = co_await fetch(std::move(*request));
  if (!response && was_answered(response.error())) co_return invalid_response(INVALID_JSON);
  if (!response) co_return failure("api_request_failed", CONTEXT);
  if (auto status = check_api_response_status(*response, CONTEXT); !status) co_return pass_on(status);

  co_return co_await run_blocking(
      [json = std::move(response->body), &field] { return read_text_field(json, field); });
}

}  // namespace

Task<Result<std::string>> fetch_minvoice_tenant_time(const MinvoiceApiSession& session) {
  return fetch_text_field(session, "tenant-company/current-tenant", TENANT_TIME);
}

Task<Result<std::string>> fetch_invoice_serial(const MinvoiceApiSession& session, std::string invoice_id) {
  return fetch_text_field(session, fmt::format("invoice/{}/detail", invoice_id), INVOICE_SERIAL);
}

Task<Result<std::string>> download_invoice_zip(const MinvoiceApiSession& session,
                                               std::vector<std::string> invoice_ids,
                                               bool from_cash_register) {
  const char* route =
      from_cash_register ? "release-invoice/download-xml-invoice-cash" : "release-invoice/download-xml";
  auto request = invoice_list_request(session, route, invoice_ids);
  if (!request) co_return pass_on(request);
  const auto zip = std::make_shared<std::string>();
  request->response_limit = std::numeric_limits<std::size_t>::max();
  request->sink = [zip](std::string_view piece) {
    zip->append(piece.substr(0, MAX_INVOICE_ZIP_BYTES + 1 - zip->size()));
    return zip->size() <= MAX_INVOICE_ZIP_BYTES;
  };

  const auto response = co_await fetch(std::move(*request));
  if (zip->size() > MAX_INVOICE_ZIP_BYTES) co_return std::move(*zip);
  if (!response)
    co_return failure("download_failed", was_answered(response.error()) ? "invoice ZIP response is invalid"
                                                                        : "could not download invoice XML");
  if (auto status = check_api_response_status(*response, "D-Erazado XML download failed"); !status)
    co_return pass_on(status);
  co_return std::move(*zip);
}

Task<> delete_invoice_xml_cache(const MinvoiceApiSession& session, std::vector<std::string> invoice_ids) {
  auto request = invoice_list_request(session, "release-invoice/delete-cache", invoice_ids);
  if (!request) co_return;
  request->ignores_body = true;
  co_await fetch(std::move(*request));
}

Task<Result<std::string>> download_signing_xml(const MinvoiceApiSession& session, std::string route) {
  auto request = session.request("GET", route);
  if (!request) co_return pass_on(request);
  request->response_limit = MAX_INVOICE_XML_BYTES;

  auto response = co_await fetch(std::move(*request));
  if (!response && response.error().code == "response_too_large")
    co_return failure("download_too_large", "D-Erazado XML exceeds the 8 MiB limit");
  if (!response)
    co_return failure("download_failed", was_answered(response.error())
                                             ? "D-Erazado XML response is invalid"
                                             : "could not download D-Erazado signing XML");
  if (auto status = check_api_response_status(*response, "D-Erazado signing XML download failed"); !status)
    co_return pass_on(status);
  if (!is_utf8(response->body)) co_return failure("invalid_xml", "D-Erazado XML is not UTF-8");
  co_return std::move(response->body);
}

Task<Result<>> upload_signed_xml(const MinvoiceApiSession& session, XmlUpload upload) {
  auto request = session.request("POST", upload.route);
  if (!request) co_return pass_on(request);
  if (upload.has_request_id) add_request_id_header(*request);
  for (InvoiceXmlFile& file : upload.files)
    request->form.push_back({"files", std::move(file.xml), file.name + ".xml", "text/xml"});
  request->ignores_body = true;

  const auto response = co_await fetch(std::move(*request));
  if (!response) co_return failure("upload_failed", std::string(upload.when_unsent));
  co_return check_api_response_status(*response, "D-Erazado signed XML upload failed");
}

}  // namespace vezuz_izev::minvoice
