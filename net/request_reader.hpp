#pragma once

#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/basic_parser.hpp>

#include "net/byte_stream.hpp"
#include "net/message_budget.hpp"

namespace vezuz_izev {

namespace beast = boost::beast;

// Puts what Beast's parser finds into an HttpRequest.
class RequestParser : public beast::http::basic_parser<true> {
 public:
  RequestParser();

  HttpRequest request{.client_gone = nullptr};
  std::size_t allowed_body = 0;
  std::size_t header_lines = 0;

 private:
  using Text = beast::string_view;
  using Length = boost::optional<std::uint64_t>;
  using Verb = beast::http::verb;
  using Field = beast::http::field;

  void on_request_impl(Verb, Text method, Text target, int version, error_code&) override;
  void on_response_impl(int, Text, int, error_code&) override {}
  void on_field_impl(Field, Text name, Text value, error_code&) override;
  void on_header_impl(error_code&) override {}
  void on_body_init_impl(const Length& length, error_code&) override;
  std::size_t on_body_impl(Text body, error_code& error) override;
  void on_chunk_header_impl(std::uint64_t, Text, error_code&) override {}
  std::size_t on_chunk_body_impl(std::uint64_t, Text body, error_code& error) override;
  void on_finish_impl(error_code&) override {}
};

// Reads requests from a stream, one after another.
class RequestReader {
 public:
  explicit RequestReader(std::shared_ptr<ByteStream> stream);

  // A connection may be idle for as long as it likes; `limit` counts from the first byte, and closes it.
  Task<error_code> read_head(Milliseconds limit);
  Task<error_code> read_body(std::size_t limit);  // `body_limit` when it is longer

  HttpRequest& request() { return parser_->request; }
  bool complete() const { return parser_->is_done(); }
  bool keeps_alive() const { return parser_->keep_alive(); }

  const std::shared_ptr<Peer>& peer() const { return peer_; }

  // What came behind the request.
  std::string_view rest() const { return {static_cast<const char*>(buffer_.data().data()), buffer_.size()}; }

 private:
  error_code parse();
  Task<error_code> read_more(std::size_t piece);

  std::shared_ptr<ByteStream> stream_;
  std::shared_ptr<Peer> peer_ = std::make_shared<Peer>(stream_);
  std::optional<MessageClaim> claim_;  // lasts until the next request, when this one has been answered
  std::size_t received_ = 0;           // for this request
  beast::flat_buffer buffer_;
  std::optional<RequestParser> parser_;
};

}  // namespace vezuz_izev
