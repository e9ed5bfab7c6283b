#include <fmt/format.h>

#include "dialect/guards.hpp"
#include "integrations/ct_hub/certificates.hpp"
#include "integrations/ct_hub/ct_hub.hpp"
#include "integrations/ct_hub/signatures.hpp"
#include "settings/settings.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev::ct_hub {
namespace {

constexpr std::string_view CT_HUB_PORTAL_ORIGIN = settings::TAX_PUBLIC_SERVICE_ORIGIN;
constexpr std::size_t BODY_LIMIT = 16 << 20;

constexpr const char* GET_CERT_PATHS[] = {"/api/hubclient/GetCert", "/api/HubClient/GetCert"};
constexpr const char* SIGN_XML_PATHS[] = {"/api/hubclient/signxml", "/api/hubclient/SignXml",
                                          "/api/HubClient/signxml", "/api/HubClient/SignXml"};

// From the body of a request to the body of its reply.
using Operation = Task<Outcome<std::string>> (*)(Caller caller, std::string body);

Task<Outcome<std::string>> ct_hub_preflight(Caller, std::string) {
  co_return "";
}

Task<Outcome<std::string>> reject_sign_xml_get(Caller, std::string) {
  co_return refuse("signxml requires a JSON POST body");
}

// A link, an image or the address of a certificate's issuer brings no Origin, but the browser that follows it
// says what it fetches, and for whom. A program in Node says "cors" and nothing else.
bool comes_from_browser(const HttpHeaders& headers) {
  return headers.first("sec-fetch-site") || headers.first("sec-fetch-dest") ||
         headers.first("sec-fetch-mode").value_or("cors") != "cors";
}

Result<std::string> ct_hub_origin_allowed(const HttpHeaders& headers) {
  if (!headers.first("origin") && comes_from_browser(headers)) return validate_origin("");
  auto origin = page_origin(headers, CT_HUB_PORTAL_ORIGIN);
  if (!origin || *origin == CT_HUB_PORTAL_ORIGIN) return origin;
  const std::string_view host = CT_HUB_PORTAL_ORIGIN.substr(CT_HUB_PORTAL_ORIGIN.rfind('/') + 1);
  return failure("origin_not_allowed", fmt::format("VUVazovodAvi endpoint accepts only {}", host));
}

// The person hears of the portal's failures, but not of a stranger's, nor that a page has left.
Task<HttpResponse> answer(Operation operation, std::shared_ptr<SigningService> service, HttpRequest request) {
  const auto origin = ct_hub_origin_allowed(request.headers);
  if (!origin)
    co_return ct_hub_response(write_ct_hub_envelope({FAILED, origin.error().message}), std::nullopt);

  Caller caller{.service = service, .origin = *origin, .cancellation = request.client_gone};
  auto body = co_await operation(std::move(caller), std::move(request.body));
  if (body) co_return ct_hub_response(std::move(*body), *origin);

  if (!request.client_gone->fired())
    service->ui->notify_error("Dịch vụ công Thuế (CT-Hub): " + body.error().message);
  co_return ct_hub_response(write_ct_hub_envelope(body.error()), *origin);
}

std::vector<Route> routes(const std::shared_ptr<SigningService>& service) {
  const auto handler = [&](Operation operation) -> HttpHandler {
    return [=](HttpRequest request) { return answer(operation, service, std::move(request)); };
  };
  const auto whatever_the_body = [&](const char* path, Method method, Operation operation) {
    return Route{path, method, handler(operation), DEFAULT_BODY_LIMIT, OversizedBody::handed_over};
  };

  std::vector<Route> table;
  for (const char* path : GET_CERT_PATHS) {
    table.push_back(whatever_the_body(path, Method::get, handle_get_cert));
    table.push_back(whatever_the_body(path, Method::post, handle_get_cert));
    table.push_back(whatever_the_body(path, Method::options, ct_hub_preflight));
  }
  for (const char* path : SIGN_XML_PATHS) {
    table.push_back(whatever_the_body(path, Method::get, reject_sign_xml_get));
    table.push_back({path, Method::post, handler(handle_sign_xml), BODY_LIMIT});
    table.push_back(whatever_the_body(path, Method::options, ct_hub_preflight));
  }
  return table;
}

}  // namespace
}  // namespace vezuz_izev::ct_hub

namespace vezuz_izev {

ListenerRules ct_hub_rules(std::shared_ptr<SigningService> service) {
  using namespace ct_hub;
  return {
      .host = HostRule{.refusal = json_response(421, R"({"data":"","message":"INVALID_HOST","status":500})"),
                       .only_first_header = true},
      .routes = routes(service),
      .not_found = ct_hub_response(write_ct_hub_envelope({NOT_FOUND, "NOT_FOUND"}), CT_HUB_PORTAL_ORIGIN),
  };
}

}  // namespace vezuz_izev
