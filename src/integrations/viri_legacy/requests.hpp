#pragma once

#include "foundation/json.hpp"

namespace vezuz_izev::viri_legacy {

// The page's own values, by which it finds the request that a reply belongs to. Null is a value too.
struct Callbacks {
  std::optional<Json> function;
  std::optional<Json> object;
};

struct GetVersion {};
struct GetCertificate {};
struct SignHash {
  std::string serial;
  std::vector<std::string> hashes;  // 1 to 256, not yet decoded
};

using Action = std::variant<GetVersion, GetCertificate, SignHash>;

struct Request {
  std::expected<Action, std::string> action;  // or why the frame is no request
  Callbacks callbacks;                        // of any JSON object
};

Request parse_viri_request(std::string_view text);

}  // namespace vezuz_izev::viri_legacy
