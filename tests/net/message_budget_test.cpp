#include "net/message_budget.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <list>
#include <thread>

#include "net/server.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::RawClient;
using testing::wait_until;

constexpr std::size_t LARGE = MESSAGE_BUDGET * 2 / 5;  // two fit, three do not

// A masked frame whose mask changes nothing.
std::string frame(const std::string& text) {
  const bool is_long = text.size() > 0xFFFF;
  std::string head = is_long ? "\x81\xFF" : "\x81\xFE";
  if (text.size() < 126) head = {'\x81', static_cast<char>(0x80 | text.size())};
  for (int shift = is_long ? 56 : 8; text.size() >= 126 && shift >= 0; shift -= 8)
    head += static_cast<char>(text.size() >> shift);
  return head + std::string(4, '\0') + text;
}

std::string post(const std::string& body, std::string_view target = "/") {
  return fmt::format("POST {} HTTP/1.1\r\ncontent-length: {}\r\n\r\n{}", target, body.size(), body);
}

// Handlers keep a message that begins with "k" until the test lets go, echo one that begins with "e", and
// answer "l" at length.
class Budget : public ::testing::Test {
 protected:
  Task<std::string> answer(std::string message) {
    ++handled;
    if (message.starts_with('k')) co_await let_go.wait();
    if (message == "l") message.assign(LARGE, 'e');
    co_return message.starts_with('e') ? message : "done";
  }

  Task<> run_session(WebSocket socket, bool trusted) {
    trust(co_await asio::this_coro::executor, trusted);
    std::vector<WebSocketMessage> kept;
    const auto keep = [&](WebSocketMessage message) -> Task<bool> {
      kept.push_back(std::move(message));
      ++handled;
      co_return true;
    };
    while (auto message = co_await socket.receive()) {
      auto reply =
          co_await run_while_connected(socket, socket.peer_gone(), answer(std::move(message->data)), keep);
      if (reply) co_await socket.send(std::move(*reply));
    }
  }

  Task<HttpResponse> serve(HttpRequest request) {
    if (request.method == "POST") co_return text_response(200, co_await answer(std::move(request.body)));
    const bool trusted = request.query.has_value();
    co_return accept_websocket(
        request, [=, this](WebSocket socket) { return run_session(std::move(socket), trusted); }, LARGE);
  }

  RawClient& websocket(std::string_view target = "/") {
    RawClient& client = http();
    client.send(
        fmt::format("GET {} HTTP/1.1\r\nConnection: Upgrade\r\nUpgrade: WebSocket\r\n"
                    "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\n\r\n",
                    target));
    client.read("\r\n\r\n");
    return client;
  }
  RawClient& http() { return clients.emplace_back(server.port()); }

  static bool is_answered(RawClient& client, Milliseconds limit = 30s) {
    return client.read("done", limit).ends_with("done");
  }
  static bool is_dropped(RawClient& client) {
    client.read("", 300ms);
    return client.closed() || client.reset();
  }
  static bool gets_long_reply(RawClient& client) {
    std::size_t size = 0;
    while (size < LARGE && !client.closed() && !client.reset()) size += client.read("", 100ms).size();
    return size >= LARGE;
  }

  Event let_go;
  std::atomic<int> handled = 0;
  Runtime runtime;
  const HttpHandler handler = [this](HttpRequest request) { return serve(std::move(request)); };
  HttpServer server{
      runtime.executor(),
      BoundSocket::open("127.0.0.1", 0).value(),
      {.routes = {{"/", Method::get, handler}, {"/", Method::post, handler, LARGE}},
       .is_known = [](const auto& request) { return request.query.value_or("").starts_with("known"); }}};
  std::list<RawClient> clients;
};

TEST_F(Budget, is_held_until_handlers_let_go_but_not_against_small_messages_or_trusted_peers) {
  RawClient& first = http().send(post(std::string(LARGE, 'k')));
  const std::string half = frame(std::string(LARGE / 2, 'k'));  // one to work on, one to keep for later
  RawClient& second = websocket().send(half).send(half);
  ASSERT_TRUE(wait_until([&] { return handled == 3; }));

  RawClient& third = http();
  std::jthread sending([&] { third.send(post(std::string(LARGE, 'x'))); });
  EXPECT_FALSE(is_answered(third, 3s));
  EXPECT_TRUE(is_answered(http().send(post("small"))));
  EXPECT_TRUE(is_answered(websocket("/?trusted").send(frame(std::string(LARGE, 'x')))));

  let_go.fire();
  for (RawClient* client : {&first, &second, &third}) EXPECT_TRUE(is_answered(*client));
}

TEST_F(Budget, makes_room_at_the_cost_of_the_longest_unfinished_message) {
  const std::string text(LARGE, 'x');
  const auto all_but_the_end = [](std::string bytes) { return bytes.substr(0, bytes.size() - 1); };
  RawClient& first = websocket().send(all_but_the_end(frame(text)));
  RawClient& second = http().send(all_but_the_end(post(text)));
  RawClient& third = websocket().send(all_but_the_end(frame(text)));
  EXPECT_TRUE(wait_until([&] { return is_dropped(first); }));
  EXPECT_FALSE(is_dropped(second));

  EXPECT_TRUE(is_answered(http().send(post(text))));
  EXPECT_TRUE(is_dropped(second));
  EXPECT_TRUE(is_answered(third.send("x")));
}

TEST_F(Budget, is_not_kept_by_peers_that_leave_their_replies_unread) {
  websocket().send(frame(std::string(LARGE, 'e')));
  http().send(post(std::string(LARGE, 'e')));
  ASSERT_TRUE(wait_until([&] { return handled == 2; }));
  http().send(post(std::string(LARGE, 'k')));
  websocket().send(frame(std::string(LARGE, 'k')));
  EXPECT_TRUE(wait_until([&] { return handled == 4; }));
}

TEST_F(Budget, makes_room_at_the_cost_of_the_longest_unread_reply) {
  http().send(post("l")).read("HTTP");  // each reply has begun before the next is asked for
  websocket().send(frame("l")).read("\x81");
  http().send(post("l")).read("HTTP");
  std::this_thread::sleep_for(3s);
  std::vector<bool> whole;
  for (RawClient& client : clients) whole.push_back(gets_long_reply(client));
  EXPECT_EQ(whole, (std::vector{false, true, true}));
}

TEST_F(Budget, counts_no_reply_that_is_as_long_as_its_request) {
  http().send(post(std::string(LARGE, 'e')));
  websocket().send(frame(std::string(LARGE, 'e')));
  std::this_thread::sleep_for(3s);
  for (RawClient& client : clients) EXPECT_TRUE(gets_long_reply(client));
}

TEST_F(Budget, counts_small_messages_that_pile_up_but_still_not_a_short_request) {
  for (int i = 0; i < 2; ++i) http().send(post(std::string(LARGE, 'k')));
  ASSERT_TRUE(wait_until([&] { return handled == 2; }));
  constexpr int PILE = 2000;  // 60 MB, where 20 are left of the budget
  RawClient& piling = websocket();
  std::jthread sending([&] {
    for (int i = 0; i < PILE; ++i) piling.send(frame(std::string(30'000, 'k')));
  });
  EXPECT_TRUE(wait_until([&] { return handled > PILE / 2; }));
  std::this_thread::sleep_for(1s);
  EXPECT_LT(handled, PILE);
  EXPECT_TRUE(is_answered(http().send(post("short"))));
  let_go.fire();
  piling.stop_sending();
}

TEST_F(Budget, turns_readers_away_when_hundreds_wait) {
  http().send(post(std::string(LARGE, 'k')));
  http().send(post(std::string(LARGE, 'k')));
  http().send(post(std::string(MESSAGE_BUDGET - 2 * LARGE - 10'000, 'k')));
  ASSERT_TRUE(wait_until([&] { return handled == 3; }));
  for (int i = 0; i < 300; ++i) websocket().send(frame(std::string(40'000, 'x')));
  EXPECT_TRUE(wait_until([&] { return is_dropped(clients.back()); }));
  let_go.fire();
  EXPECT_TRUE(is_answered(*std::next(clients.begin(), 3)));
}

TEST_F(Budget, prices_a_text_by_the_values_that_it_could_hold) {
  for (int i = 0; i < 9; ++i) http().send(post('k' + std::string(100'000, ',')));
  ASSERT_TRUE(wait_until([&] { return handled == 9; }));
  RawClient& tenth = http().send(post(std::string(100'000, ',')));
  EXPECT_FALSE(is_answered(tenth, 500ms));
  let_go.fire();
  EXPECT_TRUE(is_answered(tenth));
}

TEST_F(Budget, prices_a_head_by_its_bytes) {
  const std::string target = "/?" + std::string(60'000, ',');
  for (int i = 0; i < 20; ++i) http().send(post("k", target));
  ASSERT_TRUE(wait_until([&] { return handled == 20; }));
  EXPECT_TRUE(is_answered(http().send(post(std::string(LARGE, 'x')))));
  let_go.fire();
}

TEST_F(Budget, is_that_of_whoever_sends_a_request_however_long_its_head) {
  for (int i = 0; i < 2; ++i) http().send(post(std::string(LARGE, 'k')));
  ASSERT_TRUE(wait_until([&] { return handled == 2; }));
  const std::string text(LARGE, 'x'), long_query(60'000, 'x');
  RawClient& shared = http();
  std::jthread sending([&] { shared.send(post(text, "/?known" + long_query)); });
  EXPECT_TRUE(is_answered(shared));

  sending = std::jthread([&] { shared.send(post(text, "/?" + long_query)); });
  EXPECT_FALSE(is_answered(shared, 1s));
  let_go.fire();
  EXPECT_TRUE(is_answered(shared));
}

}  // namespace
}  // namespace vezuz_izev
