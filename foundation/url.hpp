#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vezuz_izev {

// An absolute URL as browsers read it. `parse_url` knows http, https, ws and wss; of any other scheme it
// reads only the scheme, so that a caller can say which one it refuses.
struct Url {
  std::string scheme;  // lower case, without ":"
  std::string username;
  std::string password;
  bool has_credentials = false;       // a user name or a password, as written: percent-encoded
  std::string host;                   // ASCII form; IPv6 in brackets
  std::optional<std::uint16_t> port;  // absent when it is the scheme's own
  bool port_is_written = false;       // be it the scheme's own
  std::string path;                   // begins with "/" for the four schemes
  std::optional<std::string> query;
  std::optional<std::string> fragment;

  bool has_web_scheme() const;         // http, https, ws or wss
  bool leads_to_this_machine() const;  // "localhost", a name that ends in it, or a loopback address
  std::uint16_t effective_port() const;
  std::string origin() const;  // "https://example.com:8443": the ASCII serialisation of the origin
  std::string text() const;    // the whole URL, normalised
};

std::optional<Url> parse_url(std::string_view text);

// What a link `reference` on the page `base` leads to: "list?page=2", "/start", "//other.example" or a whole
// URL.
std::optional<Url> join_url(const Url& base, std::string_view reference);

// "%20" and the like as the bytes that they stand for; a "%" without two digits stays.
std::string percent_decode(std::string_view text);

}  // namespace vezuz_izev
