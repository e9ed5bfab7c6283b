#include "integrations/minvoice/client/calls.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::size_t MAX_JSON_BYTES = 8 << 20;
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

// Members come sorted by name, which is the order that they are searched in.
Task<Result<Json>> fetch_minvoice_json(const MinvoiceApiSession& session, std::string route) {
  constexpr const char* CONTEXT = "D-Erazado API request failed";
  const auto invalid = failure("invalid_api_response", "D-Erazado returned invalid JSON");
  auto request = session.request("GET", route);
  if (!request) co_return pass_on(request);
  request->response_limit = MAX_JSON_BYTES;

  const auto response = co_await fetch(std::move(*request));
  if (!response) co_return was_answered(response.error()) ? invalid : failure("api_request_failed", CONTEXT);
  if (auto status = check_api_response_status(*response, CONTEXT); !status) co_return pass_on(status);
  auto value = parse_json(response->body);
  if (!value) co_return invalid;
  co_return sort_members(std::move(*value));
}

// The service's versions spell a name in two ways and wrap their answers differently.
const std::string* find_json_text_field(const Json& value, std::string_view first, std::string_view second) {
  for (const std::string_view name : {first, second})
    if (const Json* member = value.find(name); member && member->text()) return member->text();
  if (value.array())
    for (const Json& element : *value.array())
      if (const auto* found = find_json_text_field(element, first, second)) return found;
  if (value.object())
    for (const JsonMember& member : value.object()->members())
      if (const auto* found = find_json_text_field(member.value, first, second)) return found;
  return nullptr;
}

}  // namespace

Task<Result<std::string>> fetch_minvoice_tenant_time(const MinvoiceApiSession& session) {
  auto tenant = co_await fetch_minvoice_json(session, "tenant-company/current-tenant");
  if (!tenant) co_return pass_on(tenant);
  const auto* time = find_json_text_field(*tenant, "CurrentDateTime", "currentDateTime");
  if (time && time->size() <= LONGEST_TIME) co_return *time;
  co_return failure("invalid_api_response", "tenant time is missing");
}

Task<Result<std::string>> fetch_invoice_serial(const MinvoiceApiSession& session, std::string invoice_id) {
  auto detail = co_await fetch_minvoice_json(session, fmt::format("invoice/{}/detail", invoice_id));
  if (!detail) co_return pass_on(detail);
  if (const auto* serial = find_json_text_field(*detail, "InvoiceSerial", "invoiceSerial")) co_return *serial;
  co_return failure("invalid_api_response", "invoice serial is missing");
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
