#include "integrations/minvoice/hub/hub.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "foundation/text.hpp"
#include "integrations/minvoice/hub/connection.hpp"
#include "tests/support/invoice_service.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::minvoice {
namespace {

using namespace std::chrono_literals;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using testing::negotiate;
using testing::Page;
using testing::RawClient;

constexpr std::string_view ORIGINS[] = {"https://*.shop.example"};
constexpr HubDialect DIALECT{"EchoHub", "say", "heard", ORIGINS};
const HttpHeaders ALLOWED{{"Origin", "https://a.shop.example"}};
constexpr std::string_view UNKNOWN =
    R"(400 {"error":"D-Erazado SignalR connectionToken was not issued by negotiate"})";

// A hub that answers with the method's name; for "wait" only when it may, or when the page has gone. With
// "order" the person orders something, with "agree" agrees to the page, and "who" tells whether somebody has.
class Hub : public ::testing::Test {
 protected:
  explicit Hub(HubTimes times = {}) : hub(runtime, rules(times)) {}

  // Pages that send a cookie are known.
  ListenerRules rules(HubTimes times) {
    ListenerRules rules = hub_rules(DIALECT, std::bind_front(&Hub::echo, this), times);
    rules.is_known = [](const HttpRequest& request) { return request.headers.first("cookie").has_value(); };
    return rules;
  }

  Task<HubAnswer> echo(const HubCall& call) {
    if (call.invocation.method == "wait" && co_await first_of(*call.cancellation, may_answer) == 0) {
      ++given_up;
      co_return HubAnswer("cancelled", true);
    }
    if (call.invocation.method == "order") call.person_is_here();
    const auto executor = co_await asio::this_coro::executor;
    if (call.invocation.method == "agree") trust(executor);
    if (call.invocation.method == "who") co_return is_trusted(executor) ? "known" : "stranger";
    co_return call.invocation.method;
  }

  std::string at(std::string_view route, std::string_view more = "") const {
    return fmt::format("/signalr/{}?connectionToken={}{}", route, token, more);
  }
  std::string ask(std::string_view method, const std::string& target, HttpHeaders headers = {},
                  std::string_view body = {}) const {
    const HttpResponse response = hub.request(method, target, std::move(headers), body);
    return fmt::format("{} {}", response.status, response.body);
  }
  std::string send(std::string_view method) const {
    return ask("POST", at("send"), ALLOWED,
               fmt::format(R"(data=%7B"H":"EchoHub","M":"{}","I":7%7D)", method));
  }
  Page open(std::string_view route) { return hub.open(at(route, "&transport=WEBSOCKETS"), ALLOWED); }
  void order_at_another_page() const {
    const std::string page = "?connectionToken=" + negotiate(hub, ALLOWED);
    hub.request("POST", "/signalr/send" + page, ALLOWED, R"(data={"H":"h","M":"order"})");
    hub.request("GET", "/signalr/poll" + page);  // until it is answered
  }
  RawClient begin_poll() const {
    RawClient client(hub.port());
    client.send(fmt::format("GET {} HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n", at("poll")));
    return client;
  }

  Event may_answer;
  std::atomic<int> given_up = 0;
  Runtime runtime;
  testing::Listener hub;
  const std::string token = negotiate(hub, ALLOWED);
};

class QuickHub : public Hub {
 protected:
  QuickHub() : Hub({.keep_alive = 20ms, .long_poll = 20ms, .absence = 20ms}) {}
};

class PatientHub : public Hub {
 protected:
  PatientHub() : Hub({.absence = 1h}) {}
};

TEST_F(Hub, negotiates_with_anybody_in_the_clients_own_words) {
  const HttpResponse response = hub.request("POST", "/signalr/negotiate", {{"Origin", "null"}});
  const std::string issued = testing::text_at(parse_json(response.body).value(), {"ConnectionId"});
  EXPECT_NE(issued, token);
  EXPECT_EQ(
      response.body,
      fmt::format(
          R"({{"ConnectionId":"{0}","ConnectionTimeout":120.0,"ConnectionToken":"{0}",)"
          R"("DisconnectTimeout":60.0,"KeepAliveTimeout":40.0,"LongPollDelay":0.0,"ProtocolVersion":"1.5",)"
          R"("TransportConnectTimeout":5.0,"TryWebSockets":true,"Url":"/signalr"}})",
          issued));
  EXPECT_EQ(response.headers.first("access-control-allow-origin"), "null");
  EXPECT_EQ(response.headers.first("access-control-allow-credentials"), "true");
}

TEST_F(Hub, answers_each_request_by_the_first_check_that_it_fails) {
  const std::string call = R"(data={"H":"h","M":"m"})";
  const std::string sockets = "&transport=webSockets";
  const std::string no_token = R"(400 {"error":"D-Erazado SignalR connectionToken is missing or invalid"})";
  const std::pair<std::string, std::string> cases[] = {
      {ask("GET", "/other", {{"Host", "evil.example"}}),
       R"(421 {"error":{"code":"invalid_host","message":"loopback API requires Host localhost or 127.0.0.1"}})"},
      {ask("GET", "/other"), R"(404 {"error":{"code":"not_found","message":"not found"}})"},
      {ask("GET", at("send")), "405 "},
      {ask("OPTIONS", "/signalr/send"), "204 "},
      {ask("GET", "/signalr/start"), R"(200 {"Response":"started"})"},
      {ask("POST", "/signalr/ping"), R"(200 {"Response":"pong"})"},
      {ask("POST", "/signalr/abort"), "200 "},
      {ask("GET", "/signalr/connect?connectionToken=" + ascii_upper(token)),
       R"(200 {"C":"d-1,0|M,1","M":[],"S":1})"},
      {ask("GET", "/signalr/connect?transport=webSockets"), no_token},
      {ask("GET", at("poll", "&connectionToken=x")), no_token},
      {ask("GET", at("reconnect", sockets)),
       R"(403 {"error":"D-Erazado SignalR requests must include an Origin header"})"},
      {ask("GET", at("connect", sockets), ALLOWED),
       R"(400 {"error":"webSockets transport requires a WebSocket upgrade"})"},
      {hub.handshake(at("connect", sockets), {{"Origin", "https://shop.example"}}),
       R"(403 {"error":"D-Erazado origin is not allowed"})"},
      {ask("POST", "/signalr/send", {{"Origin", "https://a.shop.example:8443"}}, call),
       R"(403 {"error":"D-Erazado origin is not allowed"})"},
      {ask("POST", "/signalr/send", {{"Origin", "null"}}, call),
       R"(403 {"error":"website Origin is invalid"})"},
      {ask("POST", "/signalr/send", ALLOWED, "\xFF"), no_token},
      {ask("POST", at("send"), ALLOWED, "\xFF"), R"(400 {"error":"SignalR request body is not UTF-8"})"},
      {ask("POST", at("send"), ALLOWED, std::string(262'145, 'x')),
       R"(400 {"error":"D-Erazado SignalR body is too large"})"},
      {ask("POST", at("send"), ALLOWED, std::string(262'144, 'x')),
       R"(400 {"error":"missing SignalR data field"})"},
      {ask("POST", at("send"), ALLOWED, "data=&" + call),
       R"(400 {"error":"SignalR message is not valid JSON"})"},
      {ask("POST", at("send"), ALLOWED, "x=1&" + call), "200 {}"},
      {ask("POST", at("send", "&I=9"), ALLOWED, call), R"(200 {"I":"9"})"},
      {ask("POST", at("send", "&I=9"), ALLOWED, R"(data=["h","m",[],"a+b%2B"])"), R"(200 {"I":"a b+"})"},
  };
  for (const auto& [got, expected] : cases) EXPECT_EQ(got, expected);
}

TEST_F(Hub, acknowledges_a_frame_before_it_answers_and_survives_bad_ones) {
  Page page = open("connect");
  EXPECT_EQ(page.next(), R"({"C":"d-1,0|M,1","M":[],"S":1})");
  page.send_binary("x");
  EXPECT_EQ(page.next(), R"({"E":"D-Erazado SignalR accepts text frames only"})");
  for (const char* frame : {"", R"({"h":"h","M":"m"})", R"({"H":"h","M":"m","A":null})",
                            R"({"H":"h","M":"m","I":null,"I":1})", R"(["h","m",[]])"})
    EXPECT_EQ(page.ask(frame), R"({"E":"SignalR message is not valid JSON"})") << frame;

  EXPECT_EQ(page.ask(R"({"H":"h","M":"chào \"bạn\"","I":{"b":"x","a":2.0}})"),
            R"({"I":"{\"a\":2.0,\"b\":\"x\"}"})");
  EXPECT_EQ(page.next(), R"({"C":"d-2,0|M,2","M":[{"A":["chào \"bạn\""],"H":"EchoHub","M":"heard"}]})");

  std::string longest = R"({"H":"h","M":"wait"})";
  longest.resize(262'144, ' ');
  EXPECT_EQ(page.ask(longest), "{}");
  EXPECT_THAT(page.ask(longest + ' '),
              ::testing::AnyOf("peer_closed", "connection_ended", "connection_failed"));
}

TEST_F(QuickHub, keeps_a_silent_socket_alive_and_ends_a_silent_poll) {
  EXPECT_EQ(ask("POST", at("poll"), {}, "messageId=1"), R"(200 {"C":"d-1,0|M,1","M":[],"S":1})");
  Page page = open("reconnect");
  EXPECT_EQ(page.next(), R"({"C":"d-2,0|M,2","M":[]})");
  EXPECT_EQ(page.next() + page.next(), "{}{}");
}

TEST_F(Hub, hands_a_poll_one_message_and_keeps_one_wake_up) {
  EXPECT_EQ(send("wait"), R"(200 {"I":"7"})");
  may_answer.fire();
  // HEAD takes the message and cannot deliver it.
  EXPECT_EQ(ask("HEAD", at("poll")), "200 ");
  EXPECT_THAT(ask("GET", at("reconnect")), HasSubstr(R"("A":["wait"])"));
  EXPECT_THAT(ask("GET", at("poll")), EndsWith(R"("M":[],"S":1})"));
  EXPECT_EQ(begin_poll().read("", 100ms), "");
}

TEST_F(Hub, gives_each_waiting_poll_its_own_message_and_none_to_one_that_has_left) {
  RawClient leaving = begin_poll(), first = begin_poll(), second = begin_poll();
  EXPECT_THAT(leaving.stop_sending().read("", 20s), EndsWith(R"("M":[],"S":1})"));  // its going was noticed
  send("one");
  send("two");
  const std::string both = first.read("", 20s) + second.read("", 20s);
  EXPECT_THAT(both, HasSubstr(R"(["one"])"));
  EXPECT_THAT(both, HasSubstr(R"(["two"])"));
}

TEST_F(Hub, keeps_an_answer_for_a_page_that_comes_back) {
  Page page = open("connect");
  page.next();
  page.ask(R"({"H":"h","M":"wait"})");
  page.send(std::string(300'000, ' '));
  page.next();  // the hub has ended the session
  may_answer.fire();

  Page again = open("reconnect");
  again.next();
  EXPECT_THAT(again.next(), HasSubstr(R"("A":["wait"])"));
}

TEST_F(QuickHub, gives_up_the_call_of_a_page_that_stays_away_and_no_later_one) {
  Page page = open("connect");
  page.ask(R"({"H":"h","M":"wait"})");
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(given_up, 0);
  page.leave();
  EXPECT_TRUE(testing::wait_until([&] { return given_up == 1; }));
  EXPECT_TRUE(testing::wait_until([&] { return ask("GET", at("poll")).contains(R"(["cancelled"])"); }));

  Page again = open("reconnect");
  again.ask(R"({"H":"h","M":"wait"})");
  std::this_thread::sleep_for(100ms);
  may_answer.fire();
  EXPECT_TRUE(testing::wait_until([&] { return again.next().contains(R"(["wait"])"); }));
}

TEST_F(PatientHub, has_a_page_that_waits_come_again_when_the_person_orders_at_another_and_keeps_its_place) {
  Page page = open("connect");
  page.next();
  order_at_another_page();  // while it waits for nothing
  page.ask(R"({"H":"h","M":"wait"})");
  negotiate(hub, ALLOWED);
  send("order");
  EXPECT_THAT(page.next(), HasSubstr(R"(["order"])"));
  order_at_another_page();
  EXPECT_EQ(page.next(), "peer_closed");

  RawClient poll = begin_poll();
  EXPECT_EQ(poll.read("", 100ms), "");
  order_at_another_page();
  EXPECT_THAT(poll.read("", 20s), EndsWith(R"("M":[],"S":1})"));

  for (int opened = 0; opened < 300; ++opened) negotiate(hub, ALLOWED);
  may_answer.fire();
  Page again = open("reconnect");
  again.next();
  EXPECT_THAT(again.next(), HasSubstr(R"("A":["wait"])"));
}

TEST_F(PatientHub, gives_up_the_call_of_a_page_that_hung_up_once_its_site_opens_another) {
  Page page = open("connect");
  page.next();
  page.ask(R"({"H":"h","M":"wait"})");
  page.leave();
  std::this_thread::sleep_for(100ms);
  negotiate(hub, {{"Origin", "https://b.shop.example"}});
  EXPECT_EQ(given_up, 0);
  EXPECT_TRUE(testing::wait_until([&] {
    negotiate(hub, ALLOWED);
    return given_up == 1;
  }));
}

TEST_F(PatientHub, begins_every_call_anew_that_a_page_made_before_it_came_again) {
  Page page = open("connect");
  page.next();
  page.ask(R"({"H":"h","M":"wait"})");
  order_at_another_page();
  EXPECT_EQ(page.next(), "peer_closed");
  send("wait");
  EXPECT_TRUE(testing::wait_until([&] {
    order_at_another_page();
    return given_up == 2;
  }));

  may_answer.fire();
  Page again = open("reconnect");
  again.next();
  for (int call = 0; call < 2; ++call) EXPECT_THAT(again.next(), HasSubstr(R"("A":["wait"])"));
}

TEST_F(QuickHub, gives_up_the_call_of_a_page_that_does_not_come_again) {
  Page frozen = open("connect");
  frozen.ask(R"({"H":"h","M":"wait"})");
  EXPECT_TRUE(testing::wait_until([&] {
    order_at_another_page();
    return given_up == 1;
  }));
}

TEST_F(Hub, remembers_on_a_socket_that_the_person_has_agreed_and_not_on_a_shared_connection) {
  Page page = open("connect");
  page.next();
  page.ask(R"({"H":"h","M":"agree"})");
  EXPECT_THAT(page.next(), HasSubstr(R"(["agree"])"));
  page.ask(R"({"H":"h","M":"who"})");
  EXPECT_THAT(page.next(), HasSubstr(R"(["known"])"));

  RawClient client(hub.port());
  for (const auto& [method, header, answer] :
       {std::tuple("agree", "", "agree"), {"who", "", "stranger"}, {"who", "Cookie: a\r\n", "known"}}) {
    const std::string call = fmt::format(R"(data={{"H":"h","M":"{}"}})", method);
    client.send(
        fmt::format("POST {} HTTP/1.1\r\nHost: localhost\r\nOrigin: {}\r\n{}Content-Length: {}\r\n\r\n{}",
                    at("send"), ALLOWED.first("origin").value(), header, call.size(), call));
    client.read("{}");
    EXPECT_THAT(page.next(), HasSubstr(fmt::format(R"(["{}"])", answer)));
  }
}

TEST_F(Hub, refuses_calls_while_too_many_are_running) {
  const std::string large = fmt::format(R"({{"H":"h","M":"wait","A":["{}"]}})", std::string(250'000, 'x'));
  Page page = open("connect");
  page.next();
  EXPECT_EQ(page.ask(large), "{}");
  EXPECT_EQ(ask("POST", at("send"), ALLOWED, "data=" + large), "200 {}");
  EXPECT_THAT(page.ask(large), HasSubstr("too many"));
  EXPECT_THAT(ask("POST", at("send"), ALLOWED, "data=" + large), HasSubstr("429 "));
  may_answer.fire();
  EXPECT_TRUE(
      testing::wait_until([&] { return ask("POST", at("send"), ALLOWED, "data=" + large) == "200 {}"; }));
}

TEST(HubQueues, drop_the_oldest_of_a_page_that_never_asks_and_nothing_of_another) {
  HubConnection careless("a", "", 0ms), other("b", "", 0ms);
  other.queue_hub_message("before");
  for (char letter = 'a'; letter <= 'z'; ++letter) careless.queue_hub_message(std::string(1 << 20, letter));
  other.queue_hub_message("after");
  EXPECT_GT(careless.take_hub_message().value().front(), 'a');
  EXPECT_EQ(other.take_hub_message(), "before");
  EXPECT_EQ(other.take_hub_message(), "after");
}

TEST_F(Hub, strangers_push_out_one_another_and_nobody_else) {
  const std::string stranger = negotiate(hub);
  for (int issued = 0; issued < 256; ++issued) negotiate(hub, {{"Origin", "https://evil.example"}});
  EXPECT_EQ(ask("GET", "/signalr/connect?connectionToken=" + stranger), UNKNOWN);
  EXPECT_THAT(ask("GET", at("connect")), HasSubstr("200 "));
}

TEST_F(Hub, cancels_a_call_at_an_abort_but_not_when_its_token_is_evicted) {
  Page evicted = open("connect");
  evicted.next();
  const std::string second = negotiate(hub, ALLOWED);
  for (int issued = 2; issued < 256; ++issued) negotiate(hub, ALLOWED);
  EXPECT_THAT(ask("GET", at("connect")), HasSubstr("200 "));
  negotiate(hub, ALLOWED);
  EXPECT_EQ(ask("GET", at("connect")), UNKNOWN);
  evicted.ask(R"({"H":"h","M":"wait"})");

  Page aborted = hub.open("/signalr/connect?transport=webSockets&connectionToken=" + second, ALLOWED);
  aborted.next();
  aborted.ask(R"({"H":"h","M":"wait"})");
  ask("POST", "/signalr/abort?connectionToken=" + second);
  EXPECT_THAT(aborted.next(), HasSubstr(R"("A":["cancelled"])"));
  EXPECT_EQ(ask("GET", "/signalr/poll?connectionToken=" + second), UNKNOWN);

  may_answer.fire();
  EXPECT_THAT(evicted.next(), HasSubstr(R"("A":["wait"])"));
}

}  // namespace
}  // namespace vezuz_izev::minvoice
