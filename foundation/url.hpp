#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vezuz_izev {

// An absolute URL as browsers read it. `parse_url` knows http, https, ws and wss; of any other scheme it reads only
// the scheme, so that a caller can say which one it refuses.
struct Url {
  std::string scheme;  // lower case, without ":"
  std::string username;
  std::string password;
  bool has_credentials = false;  // also an empty user name before "@"
  std::string host;              // ASCII form; IPv6 in brackets
  std::optional<std::uint16_t> port;  // absent when it is the scheme's own
  std::string path;                   // begins with "/" for the four schemes
  std::optional<std::string> query;
  std::optional<std::string> fragment;

  bool has_web_scheme() const;  // http, https, ws or wss
  std::uint16_t effective_port() const;
  std::string origin() const;    // "https://example.com:8443": the ASCII serialisation of the origin
  std::string text() const;      // the whole URL, normalised
};

std::optional<Url> parse_url(std::string_view text);

}  // namespace vezuz_izev
