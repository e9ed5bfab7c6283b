#include "services/requests.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "foundation/json_record.hpp"
#include "foundation/text.hpp"
#include "net/json_body.hpp"
#include "services/signer_headers.hpp"

namespace vezuz_izev::services {
namespace {

constexpr JsonRecordRules RECORD{.takes_arrays = true};

JsonResult<Base64Data> read_base64_data(const Json& value) {
  JsonRecord record(value, "Base64Data", RECORD);
  return record.finish(Base64Data{record.required("val", json_text), record.required("mimeType", json_text)});
}

JsonResult<InputDocument> read_input_document(const Json& value) {
  JsonRecord record(value, "InputDocument", RECORD);
  return record.finish(
      InputDocument{record.required("ID", json_text), record.required("b64Data", read_base64_data)});
}

JsonResult<std::vector<InputDocument>> read_input_documents(const Json& value) {
  JsonRecord record(value, "InputDocuments", RECORD);
  return record.finish(record.required("doc", json_list(read_input_document)));
}

JsonResult<OptionalInputs> read_optional_inputs(Format format, const Json& value) {
  JsonRecord record(value, "OptionalInputs", RECORD);
  OptionalInputs inputs{record.required("sigType", json_text)};
  if (format == Format::pdf) {
    inputs.visual_signature_mode = record.optional("visualSignatureMode", json_text);
    inputs.signature_id = record.optional("signatureId", json_text);
  }
  return record.finish(std::move(inputs));
}

JsonResult<SignRequest> read_sign_request(Format format, const Json& value) {
  JsonRecord record(value, "SignRequest", RECORD);
  SignRequest request;
  request.profile = format == Format::xml ? record.required("profile", json_list(json_text))
                                          : record.defaulted("profile", json_list(json_text));
  request.request_id = record.required("reqID", json_text);
  request.documents = record.required("inDocs", read_input_documents);
  request.optional_inputs =
      record.optional("optInp", [&](const Json& inputs) { return read_optional_inputs(format, inputs); });
  return record.finish(std::move(request));
}

std::unexpected<Refusal> bad_request(std::string code, std::string message) {
  return refuse(400, {std::move(code), std::move(message)});
}

Outcome<SignRequest> parse_xml_sign_request(const HttpRequest& request) {
  if (!has_plain_json_content_type(request.headers))
    return refuse(415, {"unsupported_content_type", "Content-Type must be application/json"});
  auto value = parse_json(request.body);
  auto read = value ? read_sign_request(Format::xml, *value) : pass_on(value);
  if (!read) return bad_request("invalid_json", "request body is not valid DSS-X JSON");
  return std::move(*read);
}

Outcome<SignRequest> parse_pdf_sign_request(const HttpRequest& request) {
  auto read =
      read_json_body(request, [](const Json& value) { return read_sign_request(Format::pdf, value); });
  if (!read) return refuse(400, std::move(read.error()));
  return std::move(*read);
}

std::unexpected<Refusal> bad_identifier(std::string code, std::string_view field) {
  return bad_request(std::move(code),
                     fmt::format("{} must contain 1-128 ASCII letters, digits, '.', '_', ':' or '-'", field));
}

Outcome<Bytes> decode_document(const Base64Data& data) {
  auto content = decode_base64(data.value);
  if (!content) return bad_request("invalid_base64", "b64Data.val is not valid RFC 4648 Base64");
  return std::move(*content);
}

Outcome<Bytes> read_xml(const Base64Data& data) {
  if (!equal_ignoring_ascii_case(data.media_type, "application/xml") &&
      !equal_ignoring_ascii_case(data.media_type, "text/xml"))
    return bad_request("unsupported_media_type", "b64Data.mimeType must be application/xml or text/xml");
  auto xml = decode_document(data);
  if (!xml) return xml;
  if (xml->empty() || xml->size() > LARGEST_XML)
    return bad_request("document_too_large", fmt::format("decoded XML must contain 1-{} bytes", LARGEST_XML));
  if (!is_utf8(as_text(*xml))) return bad_request("invalid_xml", "XML document must be UTF-8");
  return xml;
}

// Whether it is a PDF is for the signing service to say.
Outcome<Bytes> read_pdf(const Base64Data& data) {
  if (!equal_ignoring_ascii_case(data.media_type, "application/pdf"))
    return bad_request("unsupported_media_type", "b64Data.mimeType must be application/pdf");
  auto pdf = decode_document(data);
  if (pdf && pdf->size() > LARGEST_PDF)
    return bad_request("document_too_large", fmt::format("decoded PDF exceeds {} bytes", LARGEST_PDF));
  return pdf;
}

}  // namespace

Outcome<SignRequest> parse_sign_request(const ServiceFacts& facts, const HttpRequest& request) {
  return facts.format == Format::xml ? parse_xml_sign_request(request) : parse_pdf_sign_request(request);
}

Outcome<DocumentToSign> validate_sign_request(const ServiceFacts& facts, const SignRequest& request) {
  if (!is_identifier(request.request_id)) return bad_identifier("invalid_request_id", "reqID");
  if (request.profile.size() != 1 || request.profile.front() != facts.profile)
    return bad_request("unsupported_profile", fmt::format(R"(profile must be ["{}"])", facts.profile));

  const auto& inputs = request.optional_inputs;
  if (!inputs) return bad_request("missing_signature_type", "optInp.sigType is required");
  if (inputs->signature_type != facts.signature_type)
    return bad_request("unsupported_signature_type",
                       fmt::format(R"(optInp.sigType must be "{}")", facts.signature_type));
  const std::string mode = inputs->visual_signature_mode.value_or("automatic");
  if (mode != "automatic" && mode != "manual")
    return bad_request("unsupported_visual_signature_mode",
                       R"(optInp.visualSignatureMode must be "manual" or "automatic")");
  const std::string signature_id = inputs->signature_id.value_or(request.request_id);
  if (!is_identifier(signature_id)) return bad_identifier("invalid_signature_id", "optInp.signatureId");

  if (request.documents.size() != 1)
    return bad_request("invalid_document_count", "exactly one input document is required");
  const InputDocument& document = request.documents.front();
  if (!is_identifier(document.id)) return bad_identifier("invalid_document_id", "document ID");
  auto content = facts.format == Format::xml ? read_xml(document.data) : read_pdf(document.data);
  if (!content) return pass_on(content);

  return DocumentToSign{document.id, std::move(*content), signature_id,
                        mode == "manual" ? VisualSignatureMode::manual : VisualSignatureMode::automatic};
}

}  // namespace vezuz_izev::services
