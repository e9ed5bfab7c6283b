#include "net/byte_stream.hpp"

#include <gtest/gtest.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/write.hpp>

#include "net/self_signed.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

Task<> say_and_leave(TcpAcceptor& acceptor, TlsIdentity identity, std::string text) {
  auto connection = co_await acceptor.accept();
  if (!co_await connection.start_tls(std::move(identity), 20s)) co_return;
  co_await asio::async_write(*connection.stream(), asio::buffer(text), asio::use_awaitable);
  co_await connection.stream()->finish();
}

// What each read gives, once the other end is done.
Task<std::vector<std::string>> read_late(std::uint16_t port, PinnedServer server, TaskHandle saying) {
  auto connection = (co_await TcpConnection::open("127.0.0.1", port, 20s)).value();
  (co_await connection.start_tls(std::move(server), 20s)).value();
  co_await saying.finished().wait();
  std::vector<std::string> reads;
  std::string room(1 << 20, '\0');
  while (true) {
    const auto [error, size] = co_await connection.stream()->async_read_some(
        asio::buffer(room), asio::as_tuple(asio::use_awaitable));
    if (error) co_return reads;
    reads.push_back(room.substr(0, size));
  }
}

TEST(ByteStream, gives_a_long_read_all_the_records_that_have_come_and_then_the_end) {
  Runtime runtime;
  auto socket = BoundSocket::open("127.0.0.1", 0).value();
  const std::uint16_t port = socket.port();
  TcpAcceptor acceptor(runtime.executor(), std::move(socket));
  const auto server = make_self_signed_server("a").value();
  const std::string text = std::string(20'000, 'a') + std::string(20'000, 'b');

  const TaskHandle saying = runtime.spawn(say_and_leave(acceptor, server.identity, text));
  const auto reads = runtime.run(read_late(port, {server.certificate, "a"}, saying));
  ASSERT_EQ(reads.size(), 1u);
  EXPECT_TRUE(reads.front() == text);
}

}  // namespace
}  // namespace vezuz_izev
