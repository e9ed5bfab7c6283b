#include "services/replies.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"

namespace vezuz_izev::services {
namespace {

constexpr std::string_view SUCCESS = "urn:oasis:names:tc:dss:1.0:resultmajor:Success";
constexpr std::string_view REQUESTER_ERROR = "urn:oasis:names:tc:dss:1.0:resultmajor:RequesterError";
constexpr std::string_view RESPONDER_ERROR = "urn:oasis:names:tc:dss:1.0:resultmajor:ResponderError";

struct CodeStatus {
  std::string_view code;
  unsigned status;
  std::optional<Format> only;
};

constexpr CodeStatus REQUESTER_CODES[] = {
    {"ambiguous_token", 409},
    {"duplicate_request", 409},
    {"request_id_conflict", 409},
    {"token_not_found", 404},
    {"certificate_serial_not_found", 404},
    {"signing_rejected", 403},
    {"request_cancelled", 403},
    {"website_not_paired", 403},
    {"invalid_pdf", 422, Format::pdf},
    {"invalid_pdf_length", 422, Format::pdf},
};

void apply_signer_cors(HttpResponse& response, const std::string& origin) {
  response.headers.set("access-control-allow-origin", origin);
  response.headers.set("vary", "Origin");
  response.headers.set("access-control-allow-methods", "POST, OPTIONS");
  response.headers.set(
      "access-control-allow-headers",
      "Content-Type, X-Signer-Origin, X-Signer-Token-Id, X-Signer-File-Name, X-Signer-Description");
}

HttpResponse dss_json_response(unsigned status, std::string json, const Echo& echo) {
  HttpResponse response = json_response(status, std::move(json));
  if (echo.origin) apply_signer_cors(response, *echo.origin);
  return response;
}

}  // namespace

std::unexpected<Refusal> refuse(unsigned status, ServiceError error, Blame blame) {
  return std::unexpected(Refusal{status, std::move(error), blame});
}

std::unexpected<Refusal> map_sign_error(const ServiceFacts& facts, ServiceError error) {
  for (const auto& [code, status, only] : REQUESTER_CODES)
    if (code == error.code && only.value_or(facts.format) == facts.format)
      return refuse(status, std::move(error));
  if (error.code.starts_with("invalid_")) return refuse(400, std::move(error));
  return refuse(500, std::move(error), Blame::responder);
}

HttpResponse dss_error_response(const ServiceFacts& facts, const Refusal& refusal, const Echo& echo) {
  const JsonObject result{
      {"maj", refusal.blame == Blame::requester ? REQUESTER_ERROR : RESPONDER_ERROR},
      {"min", "urn:zarvo:resultminor:" + refusal.error.code},
      {"msg", JsonObject{{"lang", "vi"}, {"value", refusal.error.message}}},  // "vi" on English texts too
  };
  JsonObject reply{{"profile", JsonArray{facts.profile}}, {"result", result}};
  if (echo.request_id) reply.add("reqID", *echo.request_id);
  return dss_json_response(refusal.status, write_sorted_json(std::move(reply)), echo);
}

// Written as text, keys in byte order: each level of a tree would copy the document. Its values are
// identifiers and Base64, which need no escaping.
HttpResponse dss_success_response(const ServiceFacts& facts, std::string_view document_id,
                                  const SignedDocument& document, const Echo& echo) {
  const std::string front = fmt::format(
      R"({{"optOutp":{{"docWithSignature":[{{"doc":{{"ID":"{}","b64Data":{{"mimeType":"{}","val":")",
      document_id, facts.media_type);
  const std::string back = fmt::format(
      R"("}}}},"whichDoc":"{}"}}]}},"profile":["{}"],"reqID":"{}","respID":"{}","result":{{"maj":"{}"}}}})",
      document_id, facts.profile, echo.request_id.value(), document.signing_request_id, SUCCESS);
  const std::string content = base64(document.content);
  std::string json;
  json.reserve(front.size() + content.size() + back.size());
  json.append(front).append(content).append(back);
  return dss_json_response(200, std::move(json), echo);
}

HttpResponse preflight_response(const std::string& origin) {
  HttpResponse response{.status = 204};
  apply_signer_cors(response, origin);
  return response;
}

}  // namespace vezuz_izev::services
