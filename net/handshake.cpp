#include <boost/asio/as_tuple.hpp>
#include <boost/beast/core/string.hpp>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "net/request_reader.hpp"
#include "net/response_writer.hpp"
#include "net/steps.hpp"
#include "net/upgrade.hpp"

// The opening handshake of a server. Beast has one too, but pages must meet these checks in this order and
// these words.
namespace vezuz_izev {
namespace {

constexpr std::string_view ACCEPT_SUFFIX = "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";

struct Check {
  bool passed;
  unsigned status;
  const char* text;
};

bool is(std::optional<std::string_view> value, std::string_view expected) {
  return value && beast::iequals(*value, expected);
}

bool mentions_upgrade(std::optional<std::string_view> connection) {
  return connection && ascii_lower(*connection).contains("upgrade");
}

}  // namespace

std::optional<HttpResponse> refuse_handshake(const HttpRequest& request, HandshakeOrder order) {
  const HttpHeaders& headers = request.headers;
  const Check key{headers.count("sec-websocket-key") != 0, 400, "`Sec-WebSocket-Key` header missing"};
  const Check version{is(headers.first("sec-websocket-version"), "13"), 400,
                      "`Sec-WebSocket-Version` header did not include '13'"};
  const bool key_first = order == HandshakeOrder::key_before_version;
  const Check checks[] = {
      {request.method == "GET", 405, "Request method must be `GET`"},
      {mentions_upgrade(headers.first("connection")), 400, "Connection header did not include 'upgrade'"},
      {is(headers.first("upgrade"), "websocket"), 400, "`Upgrade` header did not include 'websocket'"},
      key_first ? key : version,
      key_first ? version : key,
      {request.version >= 11, 426,
       "WebSocket request couldn't be upgraded since no upgrade state was present"},
  };
  for (const Check& check : checks)
    if (!check.passed) return text_response(check.status, check.text);
  return std::nullopt;
}

HttpResponse accept_websocket(const HttpRequest& request, WebSocketSession session, std::size_t message_limit,
                              HttpHeaders headers) {
  const std::string key(request.headers.first("sec-websocket-key").value_or(""));
  HttpResponse response{.status = 101};
  response.headers.add("connection", "upgrade");
  response.headers.add("upgrade", "websocket");
  response.headers.add("sec-websocket-accept", base64(sha1(as_bytes(key + std::string(ACCEPT_SUFFIX)))));
  for (const auto& [name, value] : headers) response.headers.add(name, value);
  response.upgrade = std::make_shared<WebSocketUpgrade>(std::move(session), message_limit);
  return response;
}

namespace {

Task<Result<WebSocket>> answer_handshake(std::shared_ptr<ByteStream> bytes, Milliseconds limit,
                                         std::size_t message_limit) {
  RequestReader reader(bytes);
  error_code error = co_await reader.read_head(limit);
  if (error) co_return failure("websocket_failed", error.message());

  const auto refusal = refuse_handshake(reader.request());
  const HttpResponse response = refusal ? *refusal : accept_websocket(reader.request(), {});
  const ResponseForm form{.keeps_alive = !refusal};
  error = co_await write_response(*bytes, response, form);
  if (refusal) co_return failure("websocket_failed", refusal->body);
  if (error) co_return failure("websocket_failed", error.message());
  bytes->put_back(reader.rest());
  co_return open_accepted(bytes, message_limit);
}

}  // namespace

Task<Result<WebSocket>> accept_websocket(TcpConnection connection, Milliseconds limit,
                                         std::size_t message_limit) {
  auto step = answer_handshake(connection.stream(), limit, message_limit);
  co_return co_await within<WebSocket>(limit, connection.stream(), std::move(step));
}

}  // namespace vezuz_izev
