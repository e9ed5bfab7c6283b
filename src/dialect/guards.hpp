#pragma once

#include "foundation/result.hpp"
#include "net/http.hpp"

namespace vezuz_izev {

// Whom a request without an Origin stands for, where a plug-in serves programs too.
inline constexpr std::string_view LOCAL_PROGRAM_ORIGIN = "http://localhost";

// The canonical form of the first Origin header; `when_missing` where there is none. Fails as
// `validate_origin` does, also for "null" and for unreadable bytes: any website can send those from a
// sandboxed frame.
Result<std::string> page_origin(const HttpHeaders& headers, std::string_view when_missing);

inline constexpr std::string_view WRONG_HOST_MESSAGE = "loopback API requires Host localhost or 127.0.0.1";

// {"error":{"code":…,"message":…}}
HttpResponse error_response(unsigned status, const ServiceError& error);
HttpResponse wrong_host_response();  // 421
HttpResponse not_found_response();   // 404

// {"code":…,"message":…,"status":false}
HttpResponse plug_in_refusal(unsigned status, std::string_view code, std::string_view message);

}  // namespace vezuz_izev
