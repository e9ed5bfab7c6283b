#pragma once

#include "integrations/minvoice/client/api_session.hpp"
#include "integrations/minvoice/hub/hub.hpp"

// What pages put into an invocation. Each record may come as an object, as an array of its members, or as a
// text that holds either. Nothing is trimmed, and no content is checked.
namespace vezuz_izev::minvoice {

struct PlugCommand {
  std::string command_name;
  std::vector<std::string> invoice_ids;
  std::optional<std::string> id;
  std::optional<std::string> serial_number;
  std::optional<std::string> tax_code;
};

struct CommandEnvelope {
  BrowserInfo browser_info;
  PlugCommand plug_command;
};

struct Payload {
  std::optional<std::string> mst;  // the tax code
  std::optional<std::string> username;
  std::optional<std::string> account;
};

// `argument` is one of the invocation whose message this is.
std::optional<CommandEnvelope> decode_command_envelope(const SecretJson& message, const Json& argument);
std::optional<Payload> decode_payload(const SecretJson& message, const Json& argument);

Result<> check_browser_info_size(const BrowserInfo& browser);

// The same for an invocation that a page repeats on its connection, and another for each new try.
std::string build_client_request_id(std::string_view prefix, const HubCall& call);

// Hub and method as the page has named them.
std::string addressed_name(const HubCall& call);

}  // namespace vezuz_izev::minvoice
