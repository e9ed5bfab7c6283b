#include "bridge-protocol/bridge_protocol.hpp"
#include "integrations/pkcs11/authentication.hpp"
#include "integrations/pkcs11/routes.hpp"

namespace vezuz_izev {
namespace {

using namespace bridge_protocol;
using namespace pkcs11;

constexpr std::size_t BODY_LIMIT = 16384;

Task<Reply> handle_bridge_health(BridgeCall) {
  co_return Reply{200, R"({"protocolVersion":1,"service":"pkcs11-confirmation-bridge","status":"ok"})"};
}

struct BridgeRoute {
  std::string_view path;
  Method method;
  Task<Reply> (*handler)(BridgeCall call);
};

constexpr BridgeRoute ROUTES[] = {
    {HEALTH_PATH, Method::get, handle_bridge_health},
    {TOKENS_PATH, Method::get, handle_bridge_tokens},
    {LOGIN_PATH, Method::post, handle_bridge_login},
    {SIGN_PATH, Method::post, handle_bridge_sign},
    {LOGOUT_PATH, Method::post, handle_bridge_logout},
    {PREPARE_PATH, Method::post, handle_bridge_prepare},
    {COMPLETE_PATH, Method::post, handle_bridge_complete},
};

struct BridgeState {
  BridgeState(std::shared_ptr<SigningService> service, AgentKey key, BridgeLimits limits)
      : service(std::move(service)), key(std::move(key)), leases(std::move(limits)) {}

  const std::shared_ptr<SigningService> service;
  const AgentKey key;
  NonceCache nonces;
  LeaseStore leases;
};

Task<HttpResponse> serve(std::shared_ptr<BridgeState> state, BridgeRoute route, HttpRequest request) {
  const ProvenParts parts = route.method == Method::post ? ProvenParts{"POST", route.path, request.body}
                                                         : ProvenParts{"GET", route.path, ""};
  const auto nonce =
      verify_bridge_request(state->key, state->nonces, request.headers, parts, state->service->clock());
  if (!nonce)
    co_return bridge_plain_error_response(401, "unauthorized", "PKCS#11 bridge authentication failed");
  trust(co_await asio::this_coro::executor);  // only this person's programs have the key

  const BridgeCall call{*state->service, state->key, state->leases, parts.body, request.client_gone};
  Reply reply = co_await route.handler(call);
  co_return sign_bridge_response(state->key, *nonce, std::move(reply));
}

// A program that is killed never logs out; its PIN must not wait for the next request to be wiped.
Task<> sweep_leases(std::weak_ptr<BridgeState> bridge, Milliseconds interval) {
  while (true) {
    co_await sleep_for(interval);
    const auto state = bridge.lock();
    if (!state) co_return;
    state->leases.prune_expired_leases();
  }
}

}  // namespace

Result<ListenerRules> pkcs11_bridge_rules(const asio::any_io_executor& executor,
                                          const std::filesystem::path& state_path,
                                          std::shared_ptr<SigningService> service, BridgeLimits limits) {
  auto key = prepare_agent_key(state_path);
  if (!key) return pass_on(key);
  const auto state = std::make_shared<BridgeState>(std::move(service), std::move(*key), limits);
  spawn(runtime_of(executor), sweep_leases(state, limits.lease_sweep_interval));

  PinCache& pins = state->service->tokens.pin_cache;
  std::lock_guard lock(pins.mutex);
  pins.other_keepers.push_back([bridge = std::weak_ptr(state)](const auto& token_id, const auto& pin) {
    if (const auto known = bridge.lock()) known->leases.close_all_with(token_id, pin);
  });

  ListenerRules rules{
      .host = HostRule{.refusal = bridge_plain_error_response(
                           421, "invalid_host", "PKCS#11 bridge requires the exact loopback Host"),
                       .port_required = true},
      .not_found = bridge_plain_error_response(404, "not_found", "not found")};
  for (const BridgeRoute& route : ROUTES) {
    const auto handler = [state, route](HttpRequest request) {
      return serve(state, route, std::move(request));
    };
    rules.routes.push_back({std::string(route.path), route.method, handler, BODY_LIMIT});
  }
  return rules;
}

}  // namespace vezuz_izev
