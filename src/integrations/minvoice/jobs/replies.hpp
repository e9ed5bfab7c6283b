#pragma once

#include "foundation/json.hpp"

// What the newer pages get back: {"code", "message", "errorName", "data"}.
namespace vezuz_izev::minvoice {

enum class HubCode { success = 1, failure = -1, no_adapter = 9001 };

// `data` is the command, its status, and `more`.
std::string net_success_reply(std::string_view command_name, JsonObject more = {});
std::string net_failure_reply(std::string_view message, HubCode code = HubCode::failure);

}  // namespace vezuz_izev::minvoice
