#include "net/byte_stream.hpp"

#include <fcntl.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl.hpp>

#include "net/wiping.hpp"

namespace vezuz_izev {

namespace {

tcp protocol_of(int descriptor) {
  int family = AF_INET;
  socklen_t size = sizeof family;
  getsockopt(descriptor, SOL_SOCKET, SO_DOMAIN, &family, &size);
  return family == AF_INET6 ? tcp::v6() : tcp::v4();
}

}  // namespace

struct ByteStream::Tls {
  Tls(tcp::socket& socket, std::shared_ptr<asio::ssl::context> used)
      : context(std::move(used)), stream(socket, *context) {}

  std::shared_ptr<asio::ssl::context> context;
  asio::ssl::stream<tcp::socket&> stream;
};

ByteStream::ByteStream(const asio::any_io_executor& executor) : socket_(executor) {}

ByteStream::ByteStream(const asio::any_io_executor& executor, Descriptor accepted)
    : socket_(executor, protocol_of(accepted.get()), accepted.get()) {
  accepted.release();
  socket_.non_blocking(true);
  error_code ignored;
  socket_.set_option(tcp::no_delay(true), ignored);  // a reply must not wait for the last one's receipt
}
ByteStream::~ByteStream() = default;

bool ByteStream::peer_has_taken_all() {
  int on_its_way = 0;
  return ioctl(socket_.native_handle(), SIOCOUTQ, &on_its_way) == 0 && on_its_way == 0;
}

Task<error_code> ByteStream::connect(tcp::endpoint endpoint) {
  error_code error;
  socket_.close(error);
  socket_.open(endpoint.protocol(), error);
  if (error) co_return error;
  fcntl(socket_.native_handle(), F_SETFD, FD_CLOEXEC);
  socket_.non_blocking(true, error);
  std::tie(error) = co_await socket_.async_connect(endpoint, asio::as_tuple(asio::use_awaitable));
  if (!error) socket_.set_option(tcp::no_delay(true), error);
  co_return error;
}

Task<error_code> ByteStream::start_tls_server(std::shared_ptr<asio::ssl::context> context) {
  tls_ = std::make_unique<Tls>(socket_, std::move(context));
  const auto [error] = co_await tls_->stream.async_handshake(asio::ssl::stream_base::server,
                                                             asio::as_tuple(asio::use_awaitable));
  co_return error;
}

Task<error_code> ByteStream::start_tls_client(std::shared_ptr<asio::ssl::context> context,
                                              std::string server_name) {
  tls_ = std::make_unique<Tls>(socket_, std::move(context));
  SSL* const session = tls_->stream.native_handle();
  SSL_set_tlsext_host_name(session, server_name.c_str());
  SSL_set1_host(session, server_name.c_str());
  const auto [error] = co_await tls_->stream.async_handshake(asio::ssl::stream_base::client,
                                                             asio::as_tuple(asio::use_awaitable));
  co_return error;
}

void ByteStream::read_socket(asio::mutable_buffer target, Handler done) {
  if (!tls_) return socket_.async_read_some(target, std::move(done));
  if (target.size() <= LONG_READ) return tls_->stream.async_read_some(target, std::move(done));

  const auto slot = asio::get_associated_cancellation_slot(done);
  auto read_on = [self = shared_from_this(), target, done = std::move(done)](error_code error,
                                                                             std::size_t size) mutable {
    if (!error) size += self->read_arrived_records(target + size);
    std::move(done)(error, size);
  };
  tls_->stream.async_read_some(target, asio::bind_cancellation_slot(slot, std::move(read_on)));
}

// TLS gives 16 KiB at a time, and each wait for more begins behind all other connections' work: under a flood
// a document would need minutes.
std::size_t ByteStream::read_arrived_records(asio::mutable_buffer target) {
  std::size_t size = 0;
  error_code error;
  while (!error && size < target.size()) size += tls_->stream.read_some(target + size, error);
  if (error != asio::error::would_block) ended_ = error;
  return size;
}

void ByteStream::write_some(const Pieces& pieces, Handler done) {
  if (tls_)
    tls_->stream.async_write_some(pieces, std::move(done));
  else
    socket_.async_write_some(pieces, std::move(done));
}

std::size_t ByteStream::write_now(const std::array<asio::const_buffer, 2>& pieces) {
  error_code ignored;
  return tls_ ? 0 : socket_.write_some(pieces, ignored);
}

std::size_t ByteStream::take_unread(asio::mutable_buffer target) {
  const std::size_t size = asio::buffer_copy(target, asio::buffer(unread_));
  const auto rest_end = std::shift_left(unread_.begin(), unread_.end(), static_cast<std::ptrdiff_t>(size));
  wipe(std::span(rest_end, unread_.end()));
  unread_.erase(rest_end, unread_.end());
  return size;
}

void ByteStream::read_some(asio::mutable_buffer target, Handler done) {
  if (reading_ahead_ && unread_.empty()) {
    auto slot = asio::get_associated_cancellation_slot(done);
    wanted_ = target;
    waiting_.emplace(std::move(done));
    if (slot.is_connected())
      slot.assign([this](asio::cancellation_type) {
        if (!waiting_) return;  // answered, and whoever asked has not cleared its slot yet
        asio::post(get_executor(), [done = std::move(*waiting_)]() mutable {
          std::move(done)(error_code(asio::error::operation_aborted), 0);
        });
        waiting_.reset();
      });
    return;
  }
  if (unread_.empty() && !ended_) return read_socket(target, std::move(done));

  const std::size_t size = take_unread(target);
  asio::post(get_executor(),
             [done = std::move(done), size, error = size == 0 ? ended_ : error_code()]() mutable {
               std::move(done)(error, size);
             });
}

void ByteStream::watch(std::function<void()> gone) {
  gone_ = std::move(gone);
  if (!reading_ahead_) read_ahead();
}

void ByteStream::read_ahead() {
  if (ended_ || unread_.size() >= AHEAD) return gone_();
  if (!ahead_) ahead_ = std::make_unique<std::array<char, AHEAD>>();
  reading_ahead_ = true;
  read_socket(asio::buffer(*ahead_), [self = shared_from_this()](error_code error, std::size_t size) {
    self->came_ahead(error, size);
  });
}

void ByteStream::came_ahead(error_code error, std::size_t size) {
  reading_ahead_ = false;
  ended_ = error;
  reserve_wiping(unread_, unread_.size() + size);
  unread_.append(ahead_->data(), size);
  wipe(std::span(*ahead_).first(size));
  if (waiting_) {
    const std::size_t taken = take_unread(wanted_);
    answer_waiting(taken == 0 ? ended_ : error_code(), taken);
  } else if (gone_) {
    read_ahead();
  }
}

// Last, since the one who waited may let go of this stream.
void ByteStream::answer_waiting(error_code error, std::size_t size) {
  Handler done = std::move(*waiting_);
  waiting_.reset();
  std::move(done)(error, size);
}

Task<> ByteStream::finish() {
  const auto self = shared_from_this();
  const auto as_tuple = asio::as_tuple(asio::use_awaitable);
  asio::steady_timer patience(get_executor(), std::chrono::seconds(2));
  patience.async_wait([self](error_code cancelled) {
    if (!cancelled) self->close();
  });

  error_code error;
  socket_.cancel(error);  // whoever still reads would take the peer's end away from here
  if (tls_ && !ended_) co_await tls_->stream.async_shutdown(as_tuple);
  socket_.shutdown(tcp::socket::shutdown_send, error);
  std::array<char, 4096> dropped;
  while (socket_.read_some(asio::buffer(dropped), error) != 0 || error == asio::error::would_block)
    if (error) co_await socket_.async_wait(tcp::socket::wait_read, as_tuple);
  close();
}

void ByteStream::close() {
  error_code ignored;
  socket_.close(ignored);
}

}  // namespace vezuz_izev
