#include "integrations/ct_hub/replies.hpp"

namespace vezuz_izev::ct_hub {

std::unexpected<CtHubEnvelope> refuse(std::string message) {
  return std::unexpected(CtHubEnvelope{FAILED, std::move(message)});
}

std::unexpected<CtHubEnvelope> map_service_error(ServiceError error) {
  const bool lacks_certificate = error.code.contains("certificate") || error.code == "token_not_found";
  return std::unexpected(
      CtHubEnvelope{lacks_certificate ? NO_CERTIFICATE : FAILED, std::move(error.message)});
}

std::string write_ct_hub_envelope(CtHubEnvelope envelope) {
  JsonObject reply{{"status", envelope.status}, {"message", envelope.message}};
  reply.add("data", std::move(envelope.data));  // in the list above a whole document would be copied
  return write_json(std::move(reply));
}

HttpResponse ct_hub_response(std::string body, std::optional<std::string_view> origin) {
  HttpResponse response{.body = std::move(body)};
  if (origin) response.headers.add("access-control-allow-origin", std::string(*origin));
  response.headers.add("access-control-allow-methods", "GET, POST, OPTIONS");
  response.headers.add("access-control-allow-headers", "content-type, x-xsrf-token");
  response.headers.add("content-type", "application/json");
  return response;
}

}  // namespace vezuz_izev::ct_hub
