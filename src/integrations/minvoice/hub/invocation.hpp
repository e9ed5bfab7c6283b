#pragma once

#include "foundation/result.hpp"
#include "foundation/secret_json.hpp"

// What a page sends to call the hub: {"H": hub, "M": method, "A": [arguments], "I": id}.
namespace vezuz_izev::minvoice {

inline constexpr std::size_t HUB_MESSAGE_LIMIT = 256 << 10;

struct HubInvocation {
  SecretJson message;  // arguments carry passwords
  std::string hub;
  std::string method;
  JsonArray arguments;  // values of the message's shape; of a repeated name only the last is left
  std::optional<std::string> invocation_id;
};

Result<HubInvocation> parse_hub_invocation(SecretText text);
Result<HubInvocation> read_signalr_data_field(std::string_view form);  // the same, from the body of a POST

std::string hub_ack(const std::optional<std::string>& invocation_id);

}  // namespace vezuz_izev::minvoice
