#pragma once

#include "foundation/result.hpp"
#include "net/http.hpp"

// Certificate verification may be called by script from any web page, so it speaks the browsers' cross-origin
// protocol. There is no list of sites: every well-formed web origin is accepted and reflected.
namespace vezuz_izev::api {

// The canonical origin; none when a request other than a preflight carries no Origin.
Result<std::optional<std::string>> parse_request_origin(const HttpHeaders& headers, bool preflight);

void add_cors_headers(HttpHeaders& headers, const std::string& origin);

HttpResponse verify_preflight_response(const HttpRequest& request);

}  // namespace vezuz_izev::api
