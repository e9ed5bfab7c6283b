#include "api/cross_origin.hpp"

#include "dialect/guards.hpp"
#include "foundation/url.hpp"

namespace vezuz_izev::api {
namespace {

std::unexpected<ServiceError> invalid_origin(std::string message) {
  return failure("invalid_origin", std::move(message));
}

}  // namespace

Result<std::optional<std::string>> parse_request_origin(const HttpHeaders& headers, bool preflight) {
  const auto origins = headers.all("origin");
  if (origins.empty() && !preflight) return std::nullopt;
  if (origins.empty()) return invalid_origin("Origin is required for a browser preflight request");
  if (origins.size() > 1) return invalid_origin("exactly one Origin header is allowed");
  const std::string_view origin = origins.front();
  if (!is_visible_ascii(origin)) return invalid_origin("Origin must be valid ASCII");
  if (origin.empty() || origin.size() > 512 || origin == "null")
    return invalid_origin("Origin must be an http(s) origin");
  const auto url = parse_url(origin);
  if (!url) return invalid_origin("Origin is not a valid absolute URL");
  const bool is_plain = (url->scheme == "http" || url->scheme == "https") && url->username.empty() &&
                        url->password.empty() && url->path == "/" && !url->query && !url->fragment;
  if (!is_plain) return invalid_origin("Origin must contain only an http(s) scheme, host and optional port");
  return url->origin();
}

void add_cors_headers(HttpHeaders& headers, const std::string& origin) {
  headers.set("access-control-allow-origin", origin);
  headers.set("vary", "Origin");
  headers.set("access-control-allow-methods", "POST, OPTIONS");
  headers.set("access-control-allow-headers", "Content-Type");
  headers.set("access-control-allow-private-network", "true");
}

HttpResponse verify_preflight_response(const HttpRequest& request) {
  const auto origin = parse_request_origin(request.headers, true);
  if (!origin) return error_response(403, origin.error());
  HttpResponse response{.status = 204};
  add_cors_headers(response.headers, **origin);
  return response;
}

}  // namespace vezuz_izev::api
