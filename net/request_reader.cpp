#include "net/request_reader.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/post.hpp>

#include "net/response_writer.hpp"
#include "net/wiping.hpp"

namespace vezuz_izev {
namespace {

namespace http = beast::http;

// Cookies of everything that ever ran on localhost, and links that carry a whole pairing request.
constexpr std::uint32_t HEADER_LIMIT = 256 << 10;
constexpr std::size_t HEADER_LINE_LIMIT = 500;  // the shortest line takes sixteen times its size to keep

// Sizes, extensions and trailers around a chunked body: enough for chunks of one byte.
constexpr std::size_t framing_limit(std::size_t body_size) {
  return 2 * std::size_t{HEADER_LIMIT} + 8 * body_size;
}

constexpr std::size_t HEAD_PIECE = 8 << 10;
constexpr std::size_t BODY_PIECE = 64 << 10;

// The path alone, also from the long form that proxies get: "http://localhost:8768/plugin/sign".
std::string_view path_of(std::string_view target) {
  const std::size_t scheme = target.find("://");
  if (target.starts_with('/') || scheme == target.npos) return target;
  const std::size_t path = target.find('/', scheme + 3);
  return path == target.npos ? "/" : target.substr(path);
}

}  // namespace

RequestParser::RequestParser() {
  header_limit(HEADER_LIMIT);
  body_limit(boost::none);
}

void RequestParser::on_request_impl(Verb, Text method, Text target, int version, error_code&) {
  const std::string_view path = path_of(target);
  const std::size_t query = path.find('?');
  request.method = method;
  request.path = path.substr(0, query);
  if (query != path.npos) request.query = path.substr(query + 1);
  request.version = static_cast<unsigned>(version);
}

void RequestParser::on_field_impl(Field, Text name, Text value, error_code& error) {
  if (++header_lines > HEADER_LINE_LIMIT) error = http::error::header_limit;
  if (!is_header_done()) request.headers.add(name, value);  // else it stands behind the body, past all checks
}

void RequestParser::on_body_init_impl(const Length& length, error_code&) {
  if (length) request.body.reserve(*length);
}

std::size_t RequestParser::on_body_impl(Text body, error_code& error) {
  if (body.size() > allowed_body - request.body.size()) {
    error = http::error::body_limit;
  } else {
    reserve_wiping(request.body, request.body.size() + body.size());
    request.body.append(body);
  }
  return body.size();
}

std::size_t RequestParser::on_chunk_body_impl(std::uint64_t, Text body, error_code& error) {
  return on_body_impl(body, error);
}

RequestReader::RequestReader(std::shared_ptr<ByteStream> stream) : stream_(std::move(stream)) {
  peer_->drop = [stream = stream_] { asio::post(stream->get_executor(), [stream] { stream->close(); }); };
}

// Gives the parser what is there; reads more when that does not bring it further.
Task<error_code> RequestReader::go_on(std::size_t piece) {
  error_code error = http::error::need_more;
  if (buffer_.size() != 0) {
    const std::size_t used = parser_->put(buffer_.data(), error);
    wipe_buffer(asio::buffer(buffer_.data(), used));
    buffer_.consume(used);
  }
  if (error != http::error::need_more) co_return error;
  if (buffer_.size() > HEADER_LIMIT || received_ > framing_limit(request().body.size()))
    co_return http::error::buffer_overflow;

  const auto space = buffer_.prepare(piece);
  std::size_t size = 0;
  std::tie(error, size) = co_await stream_->async_read_some(space, asio::as_tuple(asio::use_awaitable));
  buffer_.commit(size);
  received_ += size;
  const std::string_view came(static_cast<const char*>(space.data()), size);
  if (!co_await claim_->add(came, MessageClaim::Content::text)) co_return asio::error::connection_aborted;
  co_return error;
}

Task<error_code> RequestReader::read_head(Milliseconds limit) {
  parser_.emplace();
  claim_.emplace(peer_);
  received_ = 0;
  if (buffer_.capacity() > 2 * HEAD_PIECE) buffer_.shrink_to_fit();

  std::optional<asio::steady_timer> patience;
  while (!parser_->is_header_done()) {
    if (!patience && (received_ != 0 || buffer_.size() != 0)) {
      patience.emplace(stream_->get_executor(), limit);
      patience->async_wait([stream = stream_](error_code cancelled) {
        if (!cancelled) stream->close();
      });
    }
    const error_code error = co_await go_on(HEAD_PIECE);
    if (error) co_return error;
  }
  // A body whose end is not known would be read as further requests, with headers of its writer's choice.
  const bool encoded = request().headers.first("transfer-encoding").has_value();
  co_return encoded && !parser_->chunked() ? http::error::bad_transfer_encoding : error_code();
}

Task<error_code> RequestReader::read_body(std::size_t limit) {
  parser_->allowed_body = limit;
  if (parser_->content_length().value_or(0) > limit) co_return http::error::body_limit;
  const bool awaited = !parser_->is_done() && buffer_.size() == 0;
  if (awaited && request().headers.first("expect")) co_await write_continue(*stream_);
  while (!parser_->is_done()) {
    const error_code error = co_await go_on(BODY_PIECE);
    if (error) co_return error;
  }
  claim_->hand_over();
  co_return error_code();
}

}  // namespace vezuz_izev
