#include "integrations/pkcs11/replies.hpp"

#include "bridge-protocol/bridge_protocol.hpp"

namespace vezuz_izev::pkcs11 {

using namespace bridge_protocol;

Reply refusal(unsigned status, ServiceError error) {
  return {status, write_record(ErrorEnvelope{std::move(error)})};
}

Reply refusal(std::span<const CodeStatus> statuses, unsigned other_status, ServiceError error) {
  const auto row = std::ranges::find(statuses, error.code, &CodeStatus::code);
  return refusal(row == statuses.end() ? other_status : row->status, std::move(error));
}

ServiceError in_module_words(ServiceError error) {
  constexpr std::pair<std::string_view, std::string_view> WORDS[] = {
      {"pin_blocked", "pin_locked"},
      {"pin_retries_low", "pin_locked"},
      {"token_not_found", "token_not_present"},
      {"remote_approval_rejected", "signing_rejected"},
  };
  for (const auto& [ours, theirs] : WORDS)
    if (error.code == ours) error.code = theirs;
  return error;
}

HttpResponse sign_bridge_response(const AgentKey& key, std::string_view nonce, Reply reply) {
  std::string mac = reply_mac(key.view(), nonce, reply.status, as_bytes(reply.body));
  HttpResponse response = json_response(reply.status, std::move(reply.body));
  response.headers.add(std::string(REPLY_MAC_HEADER), std::move(mac));
  return response;
}

HttpResponse bridge_plain_error_response(unsigned status, std::string code, std::string message) {
  return json_response(status, refusal(status, {std::move(code), std::move(message)}).body);
}

}  // namespace vezuz_izev::pkcs11
