#include "net/response_writer.hpp"

#include <fmt/chrono.h>
#include <fmt/compile.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/http/status.hpp>

namespace vezuz_izev {
namespace {

constexpr std::string_view CONTINUE = "HTTP/1.1 100 Continue\r\n\r\n";

// Written once a second, not once a reply.
const std::string& date_line() {
  thread_local std::time_t written = 0;
  thread_local std::string line;
  if (const std::time_t now = std::time(nullptr); now != written) {
    line = fmt::format("date: {:%a, %d %b %Y %H:%M:%S} GMT\r\n", fmt::gmtime(now));
    written = now;
  }
  return line;
}

bool has_length(unsigned status) {
  return status >= 200 && status != 204 && status != 304;
}

std::string head_of(const HttpResponse& response, const ResponseForm& form) {
  std::string head;
  head.reserve(512);
  fmt::format_to(std::back_inserter(head), FMT_COMPILE("HTTP/1.1 {} {}\r\n"), response.status,
                 reason_phrase(response.status));
  for (const auto& [name, value] : response.headers)
    head.append(name).append(": ").append(value).append("\r\n");
  if (has_length(response.status))
    fmt::format_to(std::back_inserter(head), FMT_COMPILE("content-length: {}\r\n"), response.body.size());
  if (!form.keeps_alive)
    head += "connection: close\r\n";
  else if (form.version == 10)
    head += "connection: keep-alive\r\n";
  return head.append(date_line()).append("\r\n");
}

Task<error_code> write_all(ByteStream& stream, std::array<asio::const_buffer, 2> pieces) {
  // Most replies fit into the socket's buffer at once, which spares the way through the reactor.
  std::size_t written = stream.write_now(pieces);
  for (asio::const_buffer& piece : pieces) {
    const std::size_t done = std::min(written, piece.size());
    piece += done;
    written -= done;
  }
  if (asio::buffer_size(pieces) == 0) co_return error_code();
  const auto [error, size] = co_await asio::async_write(stream, pieces, asio::as_tuple(asio::use_awaitable));
  co_return error;
}

}  // namespace

std::string reason_phrase(unsigned status) {
  namespace http = boost::beast::http;
  const bool is_unregistered =
      status == 444 || status == 499 || status == 599;  // yet Beast has words for them
  if (is_unregistered || http::int_to_status(status) == http::status::unknown) return "";
  return http::obsolete_reason(http::int_to_status(status));
}

Task<error_code> write_response(ByteStream& stream, const HttpResponse& response, ResponseForm form) {
  const std::string head = head_of(response, form);
  const bool with_body = !form.without_body && has_length(response.status);
  const std::array<asio::const_buffer, 2> pieces{
      asio::buffer(head), asio::buffer(response.body.data(), with_body ? response.body.size() : 0)};
  co_return co_await write_all(stream, pieces);
}

Task<error_code> write_continue(ByteStream& stream) {
  const std::array<asio::const_buffer, 2> pieces{asio::buffer(CONTINUE)};
  return write_all(stream, pieces);
}

}  // namespace vezuz_izev
