#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "foundation/bytes.hpp"
#include "foundation/result.hpp"
#include "foundation/secret.hpp"

// RFC 3161 timestamps over a signature. This folder knows no network: the HTTP client is handed in.
namespace vezuz_izev {

struct TimestampSettings {
  std::string url;               // https, or plain http to this machine
  std::chrono::seconds timeout;  // for the whole exchange
  std::string username;          // empty: no authentication
  SecretText password;
};

// Whether an address is set. Whether it is a good one shows when it is used.
bool timestamp_server_is_configured();

// From VEZUZ_IZEV_TSA_URL, _TIMEOUT_SECONDS, _USERNAME and _PASSWORD, read anew at each call.
// `timestamp_not_configured` without an address, `invalid_tsa_configuration` for one that is refused. Ask
// before the token signs.
Result<TimestampSettings> timestamp_settings_from_environment();

// One POST of `body` to `settings.url`, with HTTP Basic where a user name is set. The client checks the
// server's certificate, follows no redirect, and gives up after `settings.timeout` or beyond REPLY_LIMIT
// bytes.
struct TimestampPost {
  static constexpr const char* CONTENT_TYPE = "application/timestamp-query";
  static constexpr std::size_t REPLY_LIMIT = 1 << 20;

  const TimestampSettings& settings;
  ByteView body;
};

struct TimestampReply {
  unsigned status = 0;  // HTTP
  Bytes body;
};

using TimestampTransport = std::function<Result<TimestampReply>(const TimestampPost&)>;

struct TimestampAuthority {
  TimestampSettings settings;
  TimestampTransport transport;
};

// A timestamp token over `signature`, checked against what was asked: imprint, nonce, and the authority's own
// signature. Anything else is `timestamp_failed`.
Result<Bytes> request_timestamp(const TimestampAuthority& authority, ByteView signature);

}  // namespace vezuz_izev
