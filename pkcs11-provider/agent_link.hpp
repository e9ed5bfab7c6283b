#pragma once

#include "bridge-protocol/bridge_protocol.hpp"
#include "pkcs11-provider/agent_config.hpp"
#include "pkcs11-provider/agent_response.hpp"

// One blocking exchange with the agent for each connection, proven in both directions. Nothing is tried twice
// here.
namespace vezuz_izev::pkcs11_provider {

struct AgentRoute {
  std::string_view method;
  std::string_view path;
  std::string_view reply_name;  // in the error about a reply that cannot be read
  std::chrono::milliseconds read_limit;
  std::size_t reply_limit = 65536;  // head and body
};

// The agent gives the person two minutes.
inline constexpr std::chrono::seconds DECISION_LIMIT{125};

// Every reply that is proven to answer this request, whatever its status.
BackendResult<AgentResponse> agent_request(const AgentConfig& config, const AgentRoute& route,
                                           std::string_view body);

// The same, down to the record of a reply with status 200.
template <class Response>
BackendResult<Response> ask_agent(const AgentConfig& config, const AgentRoute& route, std::string_view body) {
  auto response = agent_request(config, route, body);
  if (!response) return pass_on(response);
  if (response->status != 200) return std::unexpected(map_agent_error(*response));
  auto record = bridge_protocol::read_record<Response>(response->body);
  if (!record)
    return device_failure("invalid PKCS#11 agent " + std::string(route.reply_name) + ": " +
                          record.error().with_place(response->body));
  return std::move(*record);
}

// Never the same twice on one machine; requests are named with it too.
std::string make_request_nonce();

bridge_protocol::ReportedCaller application_identity();

std::unexpected<BackendError> io_failure(int error_number);

}  // namespace vezuz_izev::pkcs11_provider
