#include "api/api.hpp"
#include "api/cross_origin.hpp"
#include "api/requests.hpp"
#include "api/session.hpp"
#include "api/verify.hpp"
#include "dialect/guards.hpp"

namespace vezuz_izev {
namespace {

constexpr const char* HEALTH = R"({"protocol":1,"service":"vezuz_izev","status":"ok"})";

Task<HttpResponse> handle_health(HttpRequest) {
  co_return json_response(200, HEALTH);
}

Task<HttpResponse> handle_verify_preflight(HttpRequest request) {
  co_return api::verify_preflight_response(request);
}

// The origin is judged by the session: a refusal that stands in the WebSocket reaches the page's script.
HttpResponse upgrade(const HttpRequest& request, std::shared_ptr<SigningService> service,
                     MainApiLimits limits) {
  if (auto refusal = refuse_handshake(request, HandshakeOrder::version_before_key))
    return *std::move(refusal);
  std::optional<std::string> origin;
  if (const auto header = request.headers.first("origin"); header && is_visible_ascii(*header))
    origin = *header;
  return accept_websocket(
      request,
      [origin, service = std::move(service), limits](WebSocket socket) {
        return api::run_api_websocket_session(std::move(socket), origin, service, limits);
      },
      api::MESSAGE_LIMIT);
}

Task<HttpResponse> handle_ws_upgrade(HttpRequest request, std::shared_ptr<SigningService> service,
                                     MainApiLimits limits) {
  co_return upgrade(request, std::move(service), limits);
}

}  // namespace

ListenerRules main_api_rules(std::shared_ptr<SigningService> service, MainApiLimits limits,
                             std::shared_ptr<CertificateVerifier> verifier) {
  const HttpHandler verify = [verifier = std::move(verifier), limits](HttpRequest request) {
    return api::handle_verify_certificate(std::move(request), verifier, limits.verification);
  };
  const HttpHandler ws_upgrade = [service, limits](HttpRequest request) {
    return handle_ws_upgrade(std::move(request), service, limits);
  };
  return {
      .host = HostRule{.refusal = wrong_host_response()},
      .routes =
          {
              {"/v1/health", Method::get, handle_health},
              {"/v1/certificates/verify", Method::post, verify, DEFAULT_BODY_LIMIT,
               OversizedBody::handed_over},
              {"/v1/certificates/verify", Method::options, handle_verify_preflight},
              {"/api/v1/certificates/verify", Method::post, verify, DEFAULT_BODY_LIMIT,
               OversizedBody::handed_over},
              {"/api/v1/certificates/verify", Method::options, handle_verify_preflight},
              {"/v1/ws", Method::get, ws_upgrade},
          },
      .not_found = not_found_response(),
  };
}

}  // namespace vezuz_izev
