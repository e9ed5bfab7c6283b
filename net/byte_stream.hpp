#pragma once

#include <array>
#include <boost/asio/any_completion_handler.hpp>
#include <boost/asio/buffer.hpp>
#include <boost/asio/ip/tcp.hpp>

#include "net/connection.hpp"
#include "net/connection_places.hpp"
#include "net/kernel_sockets.hpp"

namespace boost::asio::ssl {
class context;
}

namespace vezuz_izev {

using asio::ip::tcp;
using boost::system::error_code;

// One TCP connection, plain or under TLS, behind one type, so that the HTTP parser and Beast are compiled for
// it once. All of it belongs to one strand, that of its socket.
class ByteStream : public std::enable_shared_from_this<ByteStream> {
 public:
  using Handler = asio::any_completion_handler<void(error_code, std::size_t)>;
  using executor_type = asio::any_io_executor;

  explicit ByteStream(const asio::any_io_executor& executor);              // to connect
  ByteStream(const asio::any_io_executor& executor, Descriptor accepted);  // accepted
  ~ByteStream();

  executor_type get_executor() { return socket_.get_executor(); }

  template <class Buffers, class Token>
  auto async_read_some(const Buffers& buffers, Token&& token) {
    return asio::async_initiate<Token, void(error_code, std::size_t)>(
        [this](auto handler, asio::mutable_buffer target) { read_some(target, std::move(handler)); }, token,
        first_of_buffers(buffers));
  }

  template <class Buffers, class Token>
  auto async_write_some(const Buffers& buffers, Token&& token) {
    return asio::async_initiate<Token, void(error_code, std::size_t)>(
        [this](auto handler, Pieces pieces) { write_some(pieces, std::move(handler)); }, token,
        pieces_of(buffers));
  }

  std::size_t write_now(const std::array<asio::const_buffer, 2>& pieces);

  Task<error_code> connect(tcp::endpoint endpoint);
  Task<error_code> start_tls_server(std::shared_ptr<asio::ssl::context> context);
  Task<error_code> start_tls_client(std::shared_ptr<asio::ssl::context> context, std::string server_name);

  // Goes on reading while nobody asks for bytes, and calls `gone` when the peer has left. What comes is kept
  // for the next reads. A peer that sends more than there is room for could leave unnoticed, so it counts as
  // gone.
  void watch(std::function<void()> gone);
  void stop_watching() { gone_ = nullptr; }

  // For a reader that has to let things lie, and so does not come to the end. Only of peers on this machine.
  bool peer_has_left() { return caller_has_left(socket_.native_handle()); }

  // It has sent more than a few bytes that nobody has read yet: if anything is slow here, it is us.
  bool peer_is_ahead() {
    error_code ignored;
    return socket_.available(ignored) >= AHEAD;
  }

  // Its machine has, whatever its program is doing.
  bool peer_has_taken_all();

  // Bytes that were read and belong to whoever reads next.
  void put_back(std::string_view bytes) { unread_.insert(0, bytes); }

  // Says goodbye: the peer gets all that was written, then the end. What it still sends is read and dropped
  // for a moment, because closing on unread bytes would reset the connection and take our last words with it.
  Task<> finish();

  void close();

  std::optional<ConnectionPlace> place;  // of one that a listener has accepted, and may close for a newer one

 private:
  static constexpr std::size_t AHEAD = 8192;
  static constexpr std::size_t LONG_READ = 64 << 10;
  using Pieces = std::array<asio::const_buffer, 4>;

  template <class Buffers>
  static asio::mutable_buffer first_of_buffers(const Buffers& buffers) {
    for (auto at = asio::buffer_sequence_begin(buffers); at != asio::buffer_sequence_end(buffers); ++at)
      if (asio::mutable_buffer buffer = *at; buffer.size() != 0) return buffer;
    return {};
  }

  template <class Buffers>
  static Pieces pieces_of(const Buffers& buffers) {
    Pieces pieces;
    std::size_t count = 0;
    for (auto at = asio::buffer_sequence_begin(buffers); at != asio::buffer_sequence_end(buffers); ++at)
      if (asio::const_buffer buffer = *at; buffer.size() != 0 && count < pieces.size())
        pieces[count++] = buffer;
    return pieces;
  }

  void read_some(asio::mutable_buffer target, Handler done);
  void write_some(const Pieces& pieces, Handler done);
  void read_socket(asio::mutable_buffer target, Handler done);
  std::size_t read_arrived_records(asio::mutable_buffer target);
  void read_ahead();
  void came_ahead(error_code error, std::size_t size);
  std::size_t take_unread(asio::mutable_buffer target);
  void answer_waiting(error_code error, std::size_t size);

  struct Tls;
  tcp::socket socket_;
  std::unique_ptr<Tls> tls_;

  std::string unread_;
  error_code ended_;
  std::unique_ptr<std::array<char, AHEAD>> ahead_;  // where the read that nobody asked for puts its bytes
  bool reading_ahead_ = false;
  std::function<void()> gone_;

  // Who asked for bytes meanwhile.
  std::optional<Handler> waiting_;
  asio::mutable_buffer wanted_;
};

}  // namespace vezuz_izev
