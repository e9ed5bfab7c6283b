#include "integrations/ct_hub/requests.hpp"

#include "foundation/encoding.hpp"
#include "foundation/json_record.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::ct_hub {
namespace {

constexpr std::size_t LONGEST_IDENTIFIER = 256;  // characters

struct SignXmlRequest {
  std::string request_id;
  std::string serial;
  std::string data_file;
  std::string file_path;
  std::vector<std::string> node_names;
  std::string container_path;
};

// The keys are spelt as the portal spells them.
JsonResult<SignXmlRequest> parse_sign_xml_request(std::string_view body) {
  auto value = parse_json(body);
  if (!value) return pass_on(value);
  JsonRecord record(*value, "SignXmlRequest", {.takes_arrays = true});
  SignXmlRequest request;
  request.request_id = record.required("requestId", json_text);
  request.serial = record.required("serinumber", json_text);
  record.defaulted("base64Cert", json_text);
  request.data_file = record.required("dataFile", json_text);
  request.file_path = record.defaulted("filePath", json_text);
  request.node_names = record.required("dataBV", json_list(json_text));
  request.container_path = record.required("cks", json_text);
  return record.finish(std::move(request));
}

std::unexpected<ServiceError> invalid_request(std::string message) {
  return failure("invalid_request", std::move(message));
}

bool has_valid_length(std::string_view text) {
  return !trim(text).empty() && character_count(text) <= LONGEST_IDENTIFIER;
}

Result<SignXmlTarget> validate_sign_xml_request(const SignXmlRequest& request) {
  if (!has_valid_length(request.request_id))
    return invalid_request("requestId is required and must not exceed 256 characters");
  if (!has_valid_length(request.serial))
    return invalid_request("serinumber is required and must not exceed 256 characters");
  if (!trim(request.file_path).empty())
    return failure("unsupported_request", "filePath signing is not supported; send XML in dataFile");

  const std::string_view node = request.node_names.empty() ? "" : trim(request.node_names.front());
  if (!is_simple_xml_name(node)) return invalid_request("dataBV must contain one XML element name");

  const std::string_view path = request.container_path;
  const std::size_t slash = path.find('/');
  const std::string_view root = trim(path.substr(0, slash));
  const std::string_view container = slash == path.npos ? "" : trim(path.substr(slash + 1));
  if (!is_simple_xml_name(root) || !is_simple_xml_name(container))
    return invalid_request("cks must have the form root/signature-container");
  return SignXmlTarget{std::string(node), std::string(root), std::string(container)};
}

// The limit of the body is the limit of the document.
Result<Bytes> decode_sign_xml_data(std::string_view data_file) {
  auto xml = decode_base64(trim(data_file));
  if (!xml) return invalid_request("dataFile is not valid Base64");
  if (xml->empty()) return invalid_request("decoded XML is empty or exceeds the size limit");
  if (!is_utf8(as_text(*xml))) return failure("invalid_xml", "XML must be UTF-8");
  return std::move(*xml);
}

}  // namespace

Result<SignXmlOrder> read_sign_xml_order(std::string_view body) {
  auto request = parse_sign_xml_request(body);
  if (!request) return invalid_request("request JSON is invalid: " + request.error().with_place(body));
  auto target = validate_sign_xml_request(*request);
  if (!target) return pass_on(target);
  auto xml = decode_sign_xml_data(request->data_file);
  if (!xml) return pass_on(xml);
  return SignXmlOrder{std::move(request->request_id), std::move(request->serial), std::move(*target),
                      std::move(*xml)};
}

}  // namespace vezuz_izev::ct_hub
