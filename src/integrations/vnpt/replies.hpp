#pragma once

#include <string_view>

#include "foundation/result.hpp"

namespace vezuz_izev::vnpt {

// Codes of this dialect's own refusals, beside the service's. Any other code is the general failure.
inline constexpr const char* INVALID_INPUT = "vnpt_invalid_input";
inline constexpr const char* OPTIONS_REQUIRED = "vnpt_options_required";

// {"code":0,"data":…,"error":""}, or the plug-in's number for the error and its message.
std::string vnpt_reply(Result<std::string> data);

// The same for an item of an advanced list, which also says what it was and who was to sign it.
std::string advanced_item_reply(Result<std::string> data, std::string_view serial, std::string_view type);

}  // namespace vezuz_izev::vnpt
