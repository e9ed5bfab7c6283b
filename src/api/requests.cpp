#include "api/requests.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/json.hpp"
#include "foundation/text.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::api {
namespace {

std::unexpected<ServiceError> invalid(std::string message) {
  return failure("invalid_request", std::move(message));
}

Result<std::string> required_text(const Json& message, std::string_view key, std::size_t limit) {
  const Json* value = message.find(key);
  if (!value || !value->text()) return invalid(fmt::format("{} must be a string", key));
  const std::size_t length = character_count(*value->text());
  if (length == 0 || length > limit) return invalid(fmt::format("{} has an invalid length", key));
  return *value->text();
}

// Pages send null where no token is preferred.
Result<std::optional<std::string>> optional_token_id(const Json& message) {
  const Json* value = message.find("tokenId");
  if (!value || value->is_null()) return std::nullopt;
  if (!value->text()) return invalid("tokenId must be a string when supplied");
  if (character_count(*value->text()) > 256) return invalid("tokenId has an invalid length");
  return *value->text();
}

Result<std::optional<std::string>> optional_description(const Json& message) {
  const Json* value = message.find("description");
  if (!value) return std::nullopt;
  if (!value->text()) return invalid("description must be a string");
  if (character_count(*value->text()) > 1024) return invalid("description is too long");
  return *value->text();
}

bool is_control_character(char character) {
  return static_cast<unsigned char>(character) < 0x20 || character == 0x7F;
}

Result<ApiMessage> read_hello(const Json& message, std::string request_id) {
  const Json* protocol = message.find("protocol");
  if (!protocol || protocol->integer<std::int64_t>() != PROTOCOL)
    return failure("unsupported_protocol", "protocol must equal 1");
  return Hello{std::move(request_id)};
}

Result<ApiMessage> read_list_tokens(const Json&, std::string request_id) {
  return ListTokens{std::move(request_id)};
}

Result<ApiMessage> read_sign_digest(const Json& message, std::string request_id) {
  auto token_id = optional_token_id(message);
  if (!token_id) return pass_on(token_id);
  auto digest = required_text(message, "digestBase64", 128);
  if (!digest) return pass_on(digest);
  auto description = optional_description(message);
  if (!description) return pass_on(description);
  return SignDigest{std::move(request_id), std::move(*token_id), std::move(*digest), std::move(*description)};
}

Result<ApiMessage> read_get_request(const Json& message, std::string request_id) {
  auto signing_request_id = required_text(message, "signingRequestId", 128);
  if (!signing_request_id) return pass_on(signing_request_id);
  return GetRequest{std::move(request_id), std::move(*signing_request_id)};
}

Result<ApiMessage> read_sign_pdf(const Json& message, std::string request_id) {
  auto file_name = required_text(message, "fileName", 255);
  if (!file_name) return pass_on(file_name);
  if (std::ranges::any_of(*file_name, is_control_character))
    return invalid("fileName must not contain control characters");
  const Json* length = message.find("byteLength");
  const auto byte_length = length ? length->integer<std::uint64_t>() : std::nullopt;
  if (!byte_length || *byte_length == 0 || *byte_length > LARGEST_PDF)
    return invalid(fmt::format("byteLength must be an integer from 1 to {}", LARGEST_PDF));
  auto token_id = optional_token_id(message);
  if (!token_id) return pass_on(token_id);
  auto description = optional_description(message);
  if (!description) return pass_on(description);
  return SignPdf{std::move(request_id), std::move(*token_id), std::move(*file_name), std::move(*description),
                 *byte_length};
}

struct MessageType {
  std::string_view name;
  Result<ApiMessage> (*read)(const Json& message, std::string request_id);
};

constexpr MessageType MESSAGE_TYPES[] = {
    {"hello", read_hello},
    {"list_tokens", read_list_tokens},
    {"sign_digest", read_sign_digest},
    {"get_request", read_get_request},
    {"sign_pdf", read_sign_pdf},
};

}  // namespace

Result<ApiMessage> parse_api_message(std::string_view text) {
  const auto message = parse_json(text);
  if (!message) return failure("invalid_json", "message is not valid JSON");
  if (!message->object()) return invalid("message must be a JSON object");
  const auto type = required_text(*message, "type", 64);
  if (!type) return pass_on(type);
  auto request_id = required_text(*message, "requestId", 128);
  if (!request_id) return pass_on(request_id);
  if (!is_identifier(*request_id)) return invalid("requestId contains invalid characters");

  const auto known = std::ranges::find(MESSAGE_TYPES, *type, &MessageType::name);
  if (known == std::end(MESSAGE_TYPES))
    return failure("unsupported_message", fmt::format("unsupported message type: {}", *type));
  return known->read(*message, std::move(*request_id));
}

std::string request_id_of(std::string_view text) {
  // The largest frame would take seconds and most of a gigabyte to read, only to be refused.
  if (text.size() > TEXT_LIMIT) return "unknown";
  const auto message = parse_json(text);
  const Json* request_id = message ? message->find("requestId") : nullptr;
  return request_id && request_id->text() ? *request_id->text() : "unknown";
}

}  // namespace vezuz_izev::api
