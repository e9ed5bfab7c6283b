#include "document-signing/timestamp.hpp"
#include "services/flows.hpp"
#include "services/services.hpp"
#include "services/signer_headers.hpp"

namespace vezuz_izev::services {
namespace {

Task<HttpResponse> handle_xml_signer_health(HttpRequest) {
  co_return json_response(200, write_json(JsonObject{{"port", XML_SIGNER_PORT},
                                                     {"profile", XML_SERVICE.profile},
                                                     {"service", "xml-xades-signer"},
                                                     {"status", "ok"}}));
}

Task<HttpResponse> handle_pdf_signer_health(HttpRequest) {
  const bool is_timestamping = timestamp_server_is_configured();
  co_return json_response(
      200, write_json(JsonObject{{"maxPdfBytes", LARGEST_PDF},
                                 {"output", is_timestamping ? "PAdES Baseline T" : "PAdES Baseline B"},
                                 {"port", PDF_SIGNER_PORT},
                                 {"profile", PDF_SERVICE.profile},
                                 {"service", "pdf-signer"},
                                 {"standard", "OASIS DSS-X 2.0 JSON"},
                                 {"status", "ok"},
                                 {"timestamping", is_timestamping}}));
}

Task<HttpResponse> handle_preflight(const ServiceFacts& facts, HttpRequest request) {
  const auto origin = read_signer_origin(facts, request.headers);
  co_return origin ? preflight_response(*origin) : dss_error_response(facts, origin.error());
}

// Each large value moves into the step that reads it, and is gone before the person is asked.
Task<HttpResponse> handle_sign(const ServiceFacts& facts, std::shared_ptr<SigningService> service,
                               HttpRequest request) {
  const auto origin = read_signer_origin(facts, request.headers);
  if (!origin) co_return dss_error_response(facts, origin.error());
  Echo echo{.origin = *origin};
  Caller caller{.service = std::move(service), .origin = *origin, .cancellation = request.client_gone};
  HttpHeaders headers = request.headers;

  auto parsed = co_await run_blocking(
      [&facts, whole = std::move(request)] { return parse_sign_request(facts, whole); });
  if (!parsed) co_return dss_error_response(facts, parsed.error(), echo);
  echo.request_id = caller.client_request_id = parsed->request_id;
  auto document = co_await run_blocking(
      [&facts, fields = std::move(*parsed)] { return validate_sign_request(facts, fields); });
  if (!document) co_return dss_error_response(facts, document.error(), echo);

  std::string document_id = document->id;
  const auto sign = facts.format == Format::xml ? sign_xml : sign_pdf;
  auto result = co_await sign(std::move(caller), std::move(headers), std::move(*document));
  if (!result) co_return dss_error_response(facts, result.error(), echo);
  co_return co_await run_blocking([&facts, document_id, echo, signed_document = std::move(*result)] {
    return dss_success_response(facts, document_id, signed_document, echo);
  });
}

// `facts` is one of the two constants, and so outlives every call.
ListenerRules signer_rules(const ServiceFacts& facts, HttpHandler health,
                           std::shared_ptr<SigningService> service) {
  const HttpHandler sign = [&facts, service](HttpRequest request) {
    return handle_sign(facts, service, std::move(request));
  };
  const HttpHandler preflight = [&facts](HttpRequest request) {
    return handle_preflight(facts, std::move(request));
  };
  return {
      .host = HostRule{dss_error_response(
          facts, {421, {"invalid_host", "Host must be localhost or 127.0.0.1 with the listener port"}})},
      .routes =
          {
              {"/health", Method::get, std::move(health)},
              {"/v1/sign", Method::post, sign, facts.body_limit, facts.oversized_body},
              {"/v1/sign", Method::options, preflight},
          },
      .not_found = dss_error_response(facts, {404, {"not_found", "not found"}}),
  };
}

}  // namespace
}  // namespace vezuz_izev::services

namespace vezuz_izev {

ListenerRules pdf_signer_rules(std::shared_ptr<SigningService> service) {
  return services::signer_rules(services::PDF_SERVICE, services::handle_pdf_signer_health,
                                std::move(service));
}

ListenerRules xml_signer_rules(std::shared_ptr<SigningService> service) {
  return services::signer_rules(services::XML_SERVICE, services::handle_xml_signer_health,
                                std::move(service));
}

}  // namespace vezuz_izev
