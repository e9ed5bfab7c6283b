#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/async.hpp"

// What travels over HTTP, for both roles.
namespace vezuz_izev {

// Header lines in their order. Names are compared without regard to case and may occur more than once.
class HttpHeaders {
 public:
  struct Line {
    std::string name;
    std::string value;
  };

  HttpHeaders() = default;
  HttpHeaders(std::initializer_list<Line> lines) : lines_(lines) {}

  std::optional<std::string_view> first(std::string_view name) const;
  std::size_t count(std::string_view name) const;
  std::vector<std::string_view> all(std::string_view name) const;

  void add(std::string name, std::string value) { lines_.push_back({std::move(name), std::move(value)}); }
  void set(std::string_view name, std::string value);  // in place of every earlier value

  auto begin() const { return lines_.begin(); }
  auto end() const { return lines_.end(); }

 private:
  std::vector<Line> lines_;
};

// Tab and 0x20 to 0x7E: what a header value must hold to be read as text.
bool is_visible_ascii(std::string_view value);

struct HttpRequest {
  std::string method;  // as sent: "GET"
  std::string path;    // as sent, without the query
  std::optional<std::string> query;
  HttpHeaders headers;
  std::string body;
  bool body_too_large = false;  // the body was longer than its route allows and is left out
  unsigned version = 11;        // 10 for HTTP/1.0
  std::uint16_t local_port = 0;

  // Fires when the client has gone. Its handler then has two seconds to end by itself, and is cancelled.
  std::shared_ptr<CancellationSignal> client_gone = std::make_shared<CancellationSignal>();
};

struct WebSocketUpgrade;

// `content-length`, `date` and `connection` are written by the server.
struct HttpResponse {
  unsigned status = 200;
  HttpHeaders headers;
  std::string body;
  std::shared_ptr<WebSocketUpgrade> upgrade;  // made by `accept_websocket`

  // Told afterwards whether the body has left: not after a failed write, nor in answer to HEAD.
  std::function<void(bool body_was_sent)> after_sending;
};

HttpResponse json_response(unsigned status, std::string json);  // application/json
HttpResponse text_response(unsigned status, std::string text);  // text/plain; charset=utf-8

// The name and value pairs of a query or a form body: "+" is a space, escapes are decoded, bytes that are not
// UTF-8 are replaced.
std::vector<std::pair<std::string, std::string>> read_form(std::string_view encoded);

}  // namespace vezuz_izev
