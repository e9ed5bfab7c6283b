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
constexpr std::size_t TARGET_LIMIT = 64 << 10;  // the longest honest one holds a pairing request of 32 KiB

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

void RequestParser::on_request_impl(Verb, Text method, Text target, int version, error_code& error) {
  if (target.size() > TARGET_LIMIT) error = http::error::header_limit;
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

// Gives the parser what is there; `need_more` when that does not bring it further.
error_code RequestReader::parse() {
  error_code error = http::error::need_more;
  if (buffer_.size() == 0) return error;
  const std::size_t used = parser_->put(buffer_.data(), error);
  wipe_buffer(asio::buffer(buffer_.data(), used));
  buffer_.consume(used);
  return error;
}

Task<error_code> RequestReader::read_more(std::size_t piece) {
  if (buffer_.size() > HEADER_LIMIT || received_ > framing_limit(request().body.size()))
    co_return http::error::buffer_overflow;

  const auto space = buffer_.prepare(piece);
  const auto [error, size] = co_await stream_->async_read_some(space, asio::as_tuple(asio::use_awaitable));
  buffer_.commit(size);
  received_ += size;
  const std::string_view body(static_cast<const char*>(space.data()), parser_->is_header_done() ? size : 0);
  if (!co_await claim_->add(size, body)) co_return asio::error::connection_aborted;
  co_return error;
}

Task<error_code> RequestReader::read_head(Milliseconds limit) {
  parser_.emplace();
  claim_.emplace(peer_);
  received_ = 0;
  if (buffer_.capacity() > 2 * HEAD_PIECE) buffer_.shrink_to_fit();

  std::optional<asio::steady_timer> patience;
  while (!parser_->is_header_done()) {
    error_code error = parse();
    if (error == http::error::need_more) {
      if (!patience && (received_ != 0 || buffer_.size() != 0)) {
        patience.emplace(stream_->get_executor(), limit);
        patience->async_wait([stream = stream_](error_code cancelled) {
          if (!cancelled) stream->close();
        });
      }
      error = co_await read_more(HEAD_PIECE);
    }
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
  // What has come with the head was paid for as a part of it.
  if (!parser_->is_done() && !co_await claim_->add(0, rest())) co_return asio::error::connection_aborted;
  while (!parser_->is_done()) {
    error_code error = parse();
    if (error == http::error::need_more) error = co_await read_more(BODY_PIECE);
    if (error) co_return error;
  }
  claim_->finish();
  co_return error_code();
}

}  // namespace vezuz_izev
