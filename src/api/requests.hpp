#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "foundation/result.hpp"

// What a page may ask over the WebSocket, one JSON object in each text frame.
namespace vezuz_izev::api {

inline constexpr std::int64_t PROTOCOL = 1;
inline constexpr std::size_t TEXT_LIMIT = 16384;                // bytes of a text frame
inline constexpr std::size_t MESSAGE_LIMIT = 26 * 1024 * 1024;  // bytes of any frame

struct Hello {
  std::string request_id;
};

struct ListTokens {
  std::string request_id;
};

struct SignDigest {
  std::string request_id;
  std::optional<std::string> token_id;
  std::string digest_base64;
  std::optional<std::string> description;
};

struct SignPdf {
  std::string request_id;
  std::optional<std::string> token_id;
  std::string file_name;
  std::optional<std::string> description;
  std::uint64_t byte_length = 0;
};

struct GetRequest {
  std::string request_id;
  std::string signing_request_id;
};

using ApiMessage = std::variant<Hello, ListTokens, SignDigest, SignPdf, GetRequest>;

// An error names the first check that fails; pages rely on the order.
Result<ApiMessage> parse_api_message(std::string_view text);

// The identifier under which to answer a frame that is not read as a request; "unknown" where it has none, or
// is longer than a request may be.
std::string request_id_of(std::string_view text);

}  // namespace vezuz_izev::api
