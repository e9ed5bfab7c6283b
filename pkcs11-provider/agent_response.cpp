#include "pkcs11-provider/agent_response.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using namespace bridge_protocol;
using Kind = BackendError::Kind;

struct AgentCode {
  std::string_view code;
  Kind kind;
};

constexpr AgentCode AGENT_CODES[] = {
    {"user_cancelled", Kind::cancelled},
    {"signing_rejected", Kind::cancelled},
    {"operation_cancelled", Kind::cancelled},
    {"system_verification_rejected", Kind::cancelled},
    {"token_not_present", Kind::token_not_present},
    {"no_eligible_token", Kind::token_not_present},
    {"pin_incorrect", Kind::pin_incorrect},
    {"pin_invalid", Kind::pin_invalid},
    {"invalid_pin", Kind::pin_invalid},
    {"pin_required", Kind::pin_invalid},
    {"protected_authentication_path", Kind::pin_invalid},
    {"pin_locked", Kind::pin_locked},
    {"not_authenticated", Kind::not_authenticated},
    {"lease_expired", Kind::not_authenticated},
    {"login_required", Kind::not_authenticated},
    {"caller_mismatch", Kind::not_authenticated},
    {"mechanism_invalid", Kind::mechanism_invalid},
    {"unsupported_mechanism", Kind::mechanism_invalid},
    {"data_length_invalid", Kind::data_length_invalid},
    {"invalid_digest", Kind::data_length_invalid},
};

struct Head {
  std::uint16_t status = 0;
  std::optional<std::uint64_t> content_length;
  std::optional<std::string_view> mac;
};

// With its carriage return, which is white space to all who read a line.
std::string_view take_line(std::string_view& text) {
  const std::string_view line = text.substr(0, text.find('\n'));
  text.remove_prefix(std::min(line.size() + 1, text.size()));
  return line;
}

BackendResult<> read_header(std::string_view line, Head& head) {
  const std::size_t colon = line.find(':');
  if (colon == line.npos) return device_failure("invalid PKCS#11 agent HTTP header");
  const std::string name = ascii_lower(line.substr(0, colon));
  const std::string_view value = trim(line.substr(colon + 1));

  if (name == "transfer-encoding") return device_failure("unsupported PKCS#11 agent transfer encoding");
  if (name == "content-length") {
    const auto length = parse_decimal<std::uint64_t>(value);
    if (!length) return device_failure("invalid PKCS#11 agent content length");
    if (head.content_length) return device_failure("duplicate PKCS#11 agent content length");
    head.content_length = length;
  }
  if (name == REPLY_MAC_HEADER) {
    if (head.mac) return device_failure("duplicate PKCS#11 agent response authentication");
    head.mac = value;
  }
  return {};
}

BackendResult<Head> read_head(std::string_view text) {
  if (!is_utf8(text)) return device_failure("invalid PKCS#11 agent HTTP headers");
  const auto words = split_words(take_line(text));
  const auto status = words.size() < 2 ? std::nullopt : parse_decimal<std::uint16_t>(words[1]);
  if (!status) return device_failure("invalid PKCS#11 agent HTTP status");

  Head head{.status = *status};
  while (!text.empty())
    if (auto read = read_header(take_line(text), head); !read) return pass_on(read);
  return head;
}

}  // namespace

BackendResult<AgentResponse> parse_agent_response(std::string_view raw, std::string_view key_text,
                                                  std::string_view nonce) {
  constexpr std::string_view HEAD_END = "\r\n\r\n";
  const std::size_t head_size = raw.find(HEAD_END);
  if (head_size == raw.npos) return device_failure("invalid PKCS#11 agent HTTP response");
  const auto head = read_head(raw.substr(0, head_size));
  if (!head) return pass_on(head);

  const std::string_view body = raw.substr(head_size + HEAD_END.size());
  if (head->content_length != body.size()) return device_failure("PKCS#11 agent response length mismatch");
  if (!is_sha256_hex(head->mac.value_or("")))
    return device_failure("PKCS#11 agent response is not authenticated");
  if (!mac_matches(reply_mac(key_text, nonce, head->status, as_bytes(body)), *head->mac))
    return device_failure("PKCS#11 agent response authentication failed");
  return AgentResponse{head->status, std::string(body)};
}

BackendError map_agent_error(const AgentResponse& response) {
  const auto envelope = read_record<ErrorEnvelope>(response.body);
  if (!envelope) return {Kind::device_error, fmt::format("PKCS#11 agent returned HTTP {}", response.status)};
  const auto known = std::ranges::find(AGENT_CODES, envelope->error.code, &AgentCode::code);
  if (known == std::end(AGENT_CODES)) return {Kind::device_error, envelope->error.message};
  return {known->kind};
}

}  // namespace vezuz_izev::pkcs11_provider
