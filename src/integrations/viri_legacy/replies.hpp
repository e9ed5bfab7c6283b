#pragma once

#include "foundation/result.hpp"
#include "integrations/viri_legacy/requests.hpp"

namespace vezuz_izev::viri_legacy {

// `data` is always a string; where it is JSON, the page parses it a second time.
std::string success_reply(std::string data, const Callbacks& callbacks);

std::string error_reply(std::string_view code, std::string_view message, const Callbacks& callbacks);

// These two choose the plug-in's code themselves.
std::string parse_error_reply(std::string_view message, const Callbacks& callbacks);
std::string service_error_reply(const ServiceError& error, const Callbacks& callbacks);

}  // namespace vezuz_izev::viri_legacy
