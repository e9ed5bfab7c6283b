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

constexpr std::size_t LARGE = MESSAGE_BUDGET * 2 / 5;  // two fit, a third may go beyond, four are too many

// Handlers keep it. What could be JSON values makes it cost a hundred times its size: nine fill the budget,
// and a tenth goes beyond.
const std::string DEAR = 'k' + std::string(100'000, ',');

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
// answer "l" at length and "b" with more than the whole budget.
class Budget : public ::testing::Test {
 protected:
  struct Leaving {
    Budget& test;
    ~Leaving() { test.cancelled += test.let_go.fired() ? 0 : 1; }
  };

  Task<std::string> answer(std::string message) {
    ++handled;
    if (message.starts_with('k')) {
      const Leaving leaving{*this};
      co_await let_go.wait();
    }
    if (message == "l") message.assign(LARGE, 'e');
    if (message == "b") message.assign(MESSAGE_BUDGET + LARGE, 'e');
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
      auto reply = co_await run_while_connected(socket, answer(std::move(message->data)), keep);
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
  static bool gets_reply_of(std::size_t expected, RawClient& client) {
    std::size_t size = 0;
    while (size < expected && !client.closed() && !client.reset()) size += client.read("", 100ms).size();
    return size >= expected;
  }

  void fill() {
    const int full = handled + 10;
    while (handled < full) {
      const int before = handled;
      http().send(post(DEAR));
      ASSERT_TRUE(wait_until([&] { return handled > before; }));
    }
  }

  Event let_go;
  std::atomic<int> handled = 0, cancelled = 0;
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
  RawClient& page = websocket();  // its session works on one message and keeps the others for later
  for (int i = 0; i < 5; ++i) page.send(frame(DEAR));
  for (int i = 0; i < 5; ++i) http().send(post(DEAR));
  ASSERT_TRUE(wait_until([&] { return handled == 10; }));

  RawClient& waiting = http();
  std::jthread sending([&] { waiting.send(post(std::string(LARGE, 'x'))); });
  EXPECT_FALSE(is_answered(waiting, 3s));
  EXPECT_TRUE(is_answered(http().send(post("small"))));
  EXPECT_TRUE(is_answered(websocket("/?trusted").send(frame(std::string(LARGE, 'x')))));

  let_go.fire();
  EXPECT_TRUE(is_answered(page));
  EXPECT_TRUE(is_answered(waiting));
}

TEST_F(Budget, serves_everybody_in_the_end_however_long_the_others_take) {
  constexpr std::size_t DOCUMENT = MESSAGE_BUDGET / 8;
  std::list<std::jthread> sending;
  for (int i = 0; i < 16; ++i)
    sending.emplace_back([&client = http()] { client.send(post(std::string(DOCUMENT, 'k'))); });
  EXPECT_TRUE(wait_until([&] { return handled > 0; }));
  std::this_thread::sleep_for(4s);
  EXPECT_LE(handled, 9);
  let_go.fire();
  for (RawClient& client : clients) EXPECT_TRUE(is_answered(client));
}

TEST_F(Budget, is_not_kept_by_hundreds_who_stop_halfway) {
  const std::string half = post(std::string(8 << 20, 'x')).substr(0, 4 << 20);
  std::list<std::jthread> sending;
  for (int i = 0; i < 200; ++i) sending.emplace_back([&client = http(), &half] { client.send(half); });
  std::this_thread::sleep_for(1s);
  EXPECT_TRUE(is_answered(http().send(post(std::string(8 << 20, 'x')))));
  for (RawClient& client : clients) client.stop_sending();
}

TEST_F(Budget, is_not_kept_by_those_who_come_again_and_again) {
  for (int i = 0; i < 9; ++i) http().send(post(DEAR));
  ASSERT_TRUE(wait_until([&] { return handled == 9; }));
  const std::string text = post(std::string(100'000, ','));  // none fits any more
  std::list<std::jthread> coming;
  for (int i = 0; i < 40; ++i)
    coming.emplace_back([&client = http(), &text](const std::stop_token& enough) {
      while (!enough.stop_requested()) client.send(text).read("done");
    });
  ASSERT_TRUE(wait_until([&] { return handled > 100; }));
  RawClient& waiting = http();
  coming.emplace_back([&] { waiting.send(post(std::string(LARGE, 'x'))); });
  EXPECT_TRUE(is_answered(waiting));
}

TEST_F(Budget, notices_who_leaves_while_a_message_waits_for_room) {
  fill();
  RawClient& page = websocket().send(frame("k"));
  ASSERT_TRUE(wait_until([&] { return handled == 11; }));
  page.send(frame(DEAR));
  std::this_thread::sleep_for(1s);
  EXPECT_EQ(cancelled, 0);
  EXPECT_EQ(handled, 11);
  page.leave();
  EXPECT_TRUE(wait_until([&] { return cancelled == 1; }));
}

TEST_F(Budget, makes_room_at_the_cost_of_the_longest_unfinished_message) {
  const std::string text(LARGE, 'x');
  const auto all_but_the_end = [](std::string bytes) { return bytes.substr(0, bytes.size() - 1); };
  RawClient& first = websocket().send(all_but_the_end(frame(text)));
  RawClient& second = http().send(all_but_the_end(post(text)));
  RawClient& third = websocket().send(all_but_the_end(frame(text)));
  EXPECT_FALSE(is_dropped(first));

  EXPECT_TRUE(is_answered(http().send(post(text))));
  EXPECT_TRUE(is_dropped(first));
  EXPECT_TRUE(is_answered(second.send("x")));
  EXPECT_TRUE(is_answered(third.send("x")));
}

TEST_F(Budget, is_not_kept_by_peers_that_leave_their_replies_unread) {
  websocket().send(frame(std::string(LARGE, 'e')));
  http().send(post(std::string(LARGE, 'e')));
  ASSERT_TRUE(wait_until([&] { return handled == 2; }));
  fill();
}

TEST_F(Budget, makes_room_at_the_cost_of_the_longest_unread_reply) {
  http().send(post("l")).read("HTTP");  // each reply has begun before the next is asked for
  websocket().send(frame("l")).read("\x81");
  http().send(post("l")).read("HTTP");
  websocket().send(frame("l")).read("\x81");
  std::this_thread::sleep_for(5s);
  std::vector<bool> whole;
  for (RawClient& client : clients) whole.push_back(gets_reply_of(LARGE, client));
  EXPECT_EQ(whole, (std::vector{false, true, true, true}));
}

TEST_F(Budget, lets_a_reply_reach_its_reader_that_is_larger_than_all_of_it) {
  RawClient& slow = websocket().send(frame("b"));
  std::this_thread::sleep_for(10s);
  EXPECT_TRUE(is_answered(http().send(post(std::string(LARGE, 'x')))));
  EXPECT_TRUE(gets_reply_of(MESSAGE_BUDGET + LARGE, slow));
}

TEST_F(Budget, counts_no_reply_that_is_as_long_as_its_request) {
  http().send(post(std::string(LARGE, 'e')));
  websocket().send(frame(std::string(LARGE, 'e')));
  std::this_thread::sleep_for(3s);
  for (RawClient& client : clients) EXPECT_TRUE(gets_reply_of(LARGE, client));
}

TEST_F(Budget, counts_small_messages_that_pile_up_but_still_not_a_short_request) {
  fill();
  constexpr int PILE = 2000;  // 60 MB, where 20 are left of the budget
  RawClient& piling = websocket();
  std::jthread sending([&] {
    for (int i = 0; i < PILE; ++i) piling.send(frame(std::string(30'000, 'k')));
  });
  EXPECT_TRUE(wait_until([&] { return handled > PILE / 4; }));
  std::this_thread::sleep_for(1s);
  EXPECT_LT(handled, PILE);
  EXPECT_TRUE(is_answered(http().send(post("short"))));
  let_go.fire();
  piling.stop_sending();
}

TEST_F(Budget, counts_what_it_takes_to_keep_messages_of_a_byte) {
  fill();
  constexpr int PILE = 20'000;
  std::string messages;
  for (int i = 0; i < PILE; ++i) messages += frame("k");
  websocket().send(messages);
  EXPECT_FALSE(wait_until([&] { return handled > PILE; }, 5s));
}

TEST_F(Budget, is_not_needed_for_messages_that_no_session_asks_for) {
  RawClient& deaf = websocket().send(frame("l"));  // its session waits until the reply has been read
  ASSERT_TRUE(wait_until([&] { return handled == 1; }));
  std::atomic<bool> all_taken = false;
  std::jthread sending([&] {
    for (int i = 0; i < 1500; ++i) deaf.send(frame(std::string(20'000, 'x')));
    all_taken = true;
  });
  EXPECT_FALSE(wait_until([&] { return all_taken.load(); }, 2s));
  deaf.stop_sending();
}

TEST_F(Budget, turns_readers_away_when_hundreds_wait) {
  fill();
  for (int i = 0; i < 300; ++i) websocket().send(frame(DEAR));
  EXPECT_TRUE(wait_until([&] { return is_dropped(clients.back()); }));
  let_go.fire();
  EXPECT_TRUE(is_answered(*std::next(clients.begin(), 10)));
}

TEST_F(Budget, prices_a_text_by_the_values_that_it_could_hold) {
  fill();
  RawClient& waiting = http().send(post(std::string(100'000, ',')));
  EXPECT_FALSE(is_answered(waiting, 500ms));
  EXPECT_TRUE(is_answered(http().send(post(std::string(100'000, 'x')))));
  let_go.fire();
  EXPECT_TRUE(is_answered(waiting));
}

TEST_F(Budget, prices_a_head_by_its_bytes) {
  const std::string target = "/?" + std::string(60'000, ',');
  for (int i = 0; i < 20; ++i) http().send(post("k", target));
  ASSERT_TRUE(wait_until([&] { return handled == 20; }));
  EXPECT_TRUE(is_answered(http().send(post(std::string(LARGE, 'x')))));
  let_go.fire();
}

TEST_F(Budget, is_that_of_whoever_sends_a_request_however_long_its_head) {
  fill();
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
