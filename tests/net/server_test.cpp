#include "net/server.hpp"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "tests/support/raw_client.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::RawClient;
using testing::reply_to;

Task<HttpResponse> say_hello(HttpRequest) {
  co_return text_response(200, "hello");
}

Task<HttpResponse> echo(HttpRequest request) {
  if (request.body_too_large) co_return text_response(200, "too much");
  const std::string late(request.headers.first("x-late").value_or(""));
  co_return text_response(200, request.method + " " + request.body + late);
}

constexpr std::size_t LARGE = 3'000'000;

Task<HttpResponse> say_much(HttpRequest) {
  co_return text_response(200, std::string(LARGE, 'x'));
}

Task<HttpResponse> break_down(HttpRequest) {
  throw std::runtime_error("a bug, as this test wants it");
  co_return HttpResponse();
}

// Waits for a user who never comes, as a signing request does.
struct Waiting {
  std::atomic<bool> started = false, client_left = false, unwound = false;
};

Task<HttpResponse> wait_for_user(HttpRequest request, Waiting& waiting, bool heeds_signal) {
  struct Unwound {
    Waiting& waiting;
    ~Unwound() { waiting.unwound = true; }
  } unwound{waiting};
  waiting.started = true;
  Event never;
  if (heeds_signal)
    co_await first_of(*request.client_gone, never);
  else
    co_await never.wait();
  waiting.client_left = request.client_gone->fired();
  co_return text_response(200, "nobody reads this");
}

bool becomes_true(const std::atomic<bool>& condition, std::chrono::milliseconds limit = 30s) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  while (!condition && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(1ms);
  return condition;
}

struct Served : ::testing::Test {
  ListenerRules rules() {
    return {
        .host = HostRule{.refusal = json_response(421, R"({"Description":"Invalid Host"})")},
        .routes = {{"/hello", Method::get, say_hello},
                   {"/echo", Method::post, echo, 1000},
                   {"/echo", Method::options, echo},
                   {"/large", Method::get, say_much},
                   {"/broken", Method::get, break_down},
                   {"/own-words", Method::post, echo, 1000, OversizedBody::handed_over},
                   {"/wait", Method::get,
                    [this](HttpRequest r) { return wait_for_user(std::move(r), waiting, true); }},
                   {"/ignore", Method::get,
                    [this](HttpRequest r) { return wait_for_user(std::move(r), waiting, false); }}},
        .not_found = json_response(404, R"({"Description":"Not found"})"),
    };
  }

  Waiting waiting;
  Runtime runtime;
  HttpServer server{runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(), rules()};
  const std::uint16_t port = server.port();
};

TEST_F(Served, answers_byte_for_byte) {
  const std::string host = "Host: 127.0.0.1:" + std::to_string(port) + "\r\nConnection: close\r\n";
  const std::string text = "content-type: text/plain; charset=utf-8\r\n",
                    json = "content-type: application/json\r\n";
  const struct {
    std::string request, reply;
  } cases[] = {
      {"GET /hello?a=b HTTP/1.1\r\n" + host + "\r\n",
       "HTTP/1.1 200 OK\r\n" + text + "content-length: 5\r\nconnection: close\r\n\r\nhello"},
      {"GET http://localhost/hello HTTP/1.1\r\n" + host + "\r\n",
       "HTTP/1.1 200 OK\r\n" + text + "content-length: 5\r\nconnection: close\r\n\r\nhello"},
      {"HEAD /hello HTTP/1.1\r\n" + host + "\r\n",
       "HTTP/1.1 200 OK\r\n" + text + "content-length: 5\r\nconnection: close\r\n\r\n"},
      {"GET /hello/ HTTP/1.1\r\n" + host + "\r\n",
       "HTTP/1.1 404 Not Found\r\n" + json +
           "content-length: 27\r\nconnection: close\r\n\r\n{\"Description\":\"Not found\"}"},
      {"PUT /echo HTTP/1.1\r\n" + host + "\r\n",
       "HTTP/1.1 405 Method Not Allowed\r\nallow: POST,OPTIONS\r\ncontent-length: 0\r\nconnection: "
       "close\r\n\r\n"},
      {"POST /hello HTTP/1.1\r\n" + host + "\r\n",
       "HTTP/1.1 405 Method Not Allowed\r\nallow: GET,HEAD\r\ncontent-length: 0\r\nconnection: "
       "close\r\n\r\n"},
      {"POST /echo HTTP/1.1\r\n" + host +
           "Transfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n2\r\nde\r\n0\r\nX-Late: header\r\n\r\n",
       "HTTP/1.1 200 OK\r\n" + text + "content-length: 10\r\nconnection: close\r\n\r\nPOST abcde"},
      {"GET /nowhere HTTP/1.1\r\nHost: example.com\r\nConnection: close\r\n\r\n",
       "HTTP/1.1 421 Misdirected Request\r\n" + json +
           "content-length: 30\r\nconnection: close\r\n\r\n{\"Description\":\"Invalid Host\"}"},
      {"GET /hello HTTP/1.1\r\nExpect: 100-continue\r\n" + host + "\r\n",
       "HTTP/1.1 200 OK\r\n" + text + "content-length: 5\r\nconnection: close\r\n\r\nhello"},
      {"GET /hello HTTP/1.1\r\nno colon\r\n\r\n",
       "HTTP/1.1 400 Bad Request\r\ncontent-length: 0\r\nconnection: close\r\n\r\n"},
      {"GET /hello HTTP/1.1\r\nCookie: " + std::string(300'000, 'c') + "\r\n\r\n",
       "HTTP/1.1 431 Request Header Fields Too Large\r\ncontent-length: 0\r\nconnection: close\r\n\r\n"},
  };
  for (const auto& [request, reply] : cases)
    EXPECT_EQ(reply_to(port, request), reply) << request.substr(0, 100);
}

TEST(HostRules, name_this_machine_and_port) {
  const HostRule usual, bridge{.port_required = true},
      pairing{.port_required = true, .case_matters = true, .port = 20002}, first{.only_first_header = true};
  const struct {
    std::vector<std::string> hosts;
    bool usual, bridge, pairing, first;
  } cases[] = {
      {{"localhost"}, true, false, false, true},
      {{"LOCALHOST:7889"}, true, true, false, true},
      {{"127.0.0.1:7889"}, true, true, false, true},
      {{"localhost:20002"}, false, false, true, false},
      {{"LOCALHOST:20002"}, false, false, false, false},
      {{"127.0.0.1:x"}, false, false, false, false},
      {{"localhost:"}, false, false, false, false},
      {{"localhost:73425"}, false, false, false, false},  // 7889 in sixteen bits
      {{"127.0.0.01"}, false, false, false, false},
      {{"[::1]:7889"}, false, false, false, false},
      {{"localhost.example:7889"}, false, false, false, false},
      {{"localhost", "localhost"}, false, false, false, true},
      {{"localhost\x80"}, false, false, false, false},
      {{""}, false, false, false, false},
      {{}, false, false, false, false},
  };
  for (const auto& c : cases) {
    HttpRequest request{.local_port = 7889};
    for (const std::string& host : c.hosts) request.headers.add("Host", host);
    const std::string name = c.hosts.empty() ? "none" : c.hosts.front();
    EXPECT_EQ(host_is_loopback(request, usual), c.usual) << name;
    EXPECT_EQ(host_is_loopback(request, bridge), c.bridge) << name;
    EXPECT_EQ(host_is_loopback(request, pairing), c.pairing) << name;
    EXPECT_EQ(host_is_loopback(request, first), c.first) << name;
  }
}

TEST_F(Served, many_requests_on_one_connection) {
  RawClient client(port);
  std::string requests;
  for (int i = 0; i < 100; ++i) requests += "GET /hello HTTP/1.1\r\nHost: localhost\r\n\r\n";
  client.send(requests);
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(client.read("hello").ends_with("\r\n\r\nhello")) << i;
}

// Else a page could hide a request with an Origin of its choice in the body of a harmless one.
TEST_F(Served, a_body_is_never_read_as_a_request) {
  const std::string hidden = "GET /hello HTTP/1.1\r\nHost: localhost\r\n\r\n";
  const std::string length = "Content-Length: " + std::to_string(hidden.size()) + "\r\n";
  const std::string good = "Host: localhost\r\n", chunked = "Transfer-Encoding: chunked\r\n";
  for (const std::string& head : {
           "POST /echo HTTP/1.1\r\n" + good + "Transfer-Encoding: gzip\r\n",
           "POST /echo HTTP/1.1\r\n" + good + "Transfer-Encoding: chunked, gzip\r\n",
           "POST /echo HTTP/1.1\r\n" + good + length + chunked,
           "POST /echo HTTP/1.1\r\n" + good + chunked + length,
           "POST /echo HTTP/1.1\r\n" + good + "Content-Length: 0\r\n" + length,
           "POST /hello HTTP/1.1\r\n" + good + length,
           "POST /nowhere HTTP/1.1\r\n" + good + length,
           "POST /echo HTTP/1.1\r\nHost: example.com\r\n" + length,
       }) {
    const std::string reply = reply_to(port, head + "\r\n" + hidden);
    EXPECT_TRUE(reply.starts_with("HTTP/1.1 4") && !reply.contains("hello")) << head << reply;
  }
}

TEST_F(Served, the_refusal_of_an_oversized_body_arrives) {
  const std::string head = "POST /echo HTTP/1.1\r\nHost: localhost\r\n";
  std::string body;
  body.resize(30'000'000, 'x');
  for (const std::string& request :
       {head + "Content-Length: 30000000\r\n\r\n" + body,
        head + "Transfer-Encoding: chunked\r\n\r\n1c9c380\r\n" + body + "\r\n0\r\n\r\n"}) {
    RawClient client(port);
    const std::string reply = client.send(request).read();
    EXPECT_TRUE(reply.starts_with("HTTP/1.1 413 ")) << reply;
    EXPECT_TRUE(reply.ends_with("\r\n\r\nFailed to buffer the request body: length limit exceeded"));
    EXPECT_TRUE(client.closed());
  }
  const std::string exact =
      "POST /own-words HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\nContent-Length: ";
  EXPECT_TRUE(reply_to(port, exact + "1001\r\n\r\n" + body.substr(0, 1001)).ends_with("\r\n\r\ntoo much"));
  EXPECT_TRUE(reply_to(port, exact + "1000\r\n\r\n" + body.substr(0, 1000))
                  .ends_with("POST " + body.substr(0, 1000)));
}

TEST_F(Served, a_client_that_asks_first_is_told_to_continue) {
  RawClient client(port);
  client.send("POST /echo HTTP/1.1\r\nHost: localhost\r\nExpect: 100-continue\r\nContent-Length: 3\r\n\r\n");
  EXPECT_EQ(client.read("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  EXPECT_TRUE(client.send("abc").read("POST abc").starts_with("HTTP/1.1 200 OK\r\n"));
  client.send(
      "POST /echo HTTP/1.1\r\nHost: localhost\r\nExpect: 100-continue\r\nContent-Length: 3000\r\n\r\n");
  EXPECT_TRUE(client.read().starts_with("HTTP/1.1 413 "));
}

TEST_F(Served, a_reply_arrives_whole_though_its_client_has_more_to_say) {
  RawClient client(port);
  client.send("GET /large HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n");
  for (int i = 0; i < 3; ++i) {
    runtime.run(sleep_for(20ms));
    client.send("\r\n");
  }
  EXPECT_GT(client.read().size(), LARGE);
  EXPECT_TRUE(client.closed());
}

TEST_F(Served, a_client_is_not_kept_waiting_for_a_handler_that_broke_down) {
  RawClient client(port);
  EXPECT_EQ(client.send("GET /broken HTTP/1.1\r\nHost: localhost\r\n\r\n").read(), "");
  EXPECT_TRUE(client.closed());
}

TEST_F(Served, a_handler_hears_that_its_client_has_left) {
  RawClient client(port);
  client.send("GET /wait HTTP/1.1\r\nHost: localhost\r\n\r\n");
  ASSERT_TRUE(becomes_true(waiting.started));
  client.leave();
  EXPECT_TRUE(becomes_true(waiting.unwound));
  EXPECT_TRUE(waiting.client_left);
}

TEST_F(Served, a_client_cannot_hide_its_leaving_behind_further_requests) {
  RawClient client(port);
  client.send("GET /wait HTTP/1.1\r\nHost: localhost\r\n\r\n");
  ASSERT_TRUE(becomes_true(waiting.started));
  client.send(std::string(100'000, 'x')).leave();
  EXPECT_TRUE(becomes_true(waiting.unwound));
}

TEST_F(Served, a_handler_that_does_not_listen_is_cancelled) {
  RawClient client(port);
  client.send("GET /ignore HTTP/1.1\r\nHost: localhost\r\n\r\n");
  ASSERT_TRUE(becomes_true(waiting.started));
  client.leave();
  EXPECT_FALSE(becomes_true(waiting.unwound, 1s));
  EXPECT_TRUE(becomes_true(waiting.unwound));
}

// ---- Stopping

TEST_F(Served, a_stop_lets_requests_finish_and_closes_idle_connections) {
  RawClient idle(port), busy(port);
  EXPECT_TRUE(idle.send("GET /hello HTTP/1.1\r\nHost: localhost\r\n\r\n").read("hello").ends_with("hello"));
  busy.send("POST /echo HTTP/1.1\r\nHost: localhost\r\nExpect: 100-continue\r\nContent-Length: 4\r\n\r\n");
  EXPECT_TRUE(busy.read("\r\n\r\n").contains("100 Continue"));
  busy.send("ab");
  server.shut_down();
  EXPECT_EQ(idle.read(), "");
  EXPECT_TRUE(idle.closed());
  const std::string reply = busy.send("cd").read();
  EXPECT_TRUE(reply.contains("connection: close\r\n") && reply.ends_with("\r\n\r\nPOST abcd")) << reply;
  busy.leave();
  runtime.run(server.stop());
  EXPECT_FALSE(RawClient(port).connected());
}

TEST_F(Served, a_stop_does_not_wait_for_stuck_requests) {
  RawClient client(port);
  client.send("GET /ignore HTTP/1.1\r\nHost: localhost\r\n\r\n");
  ASSERT_TRUE(becomes_true(waiting.started));
  runtime.run(server.stop(100ms));
  EXPECT_TRUE(waiting.unwound);
}

// ---- Hostile clients

TEST_F(Served, slow_and_silent_clients_delay_nobody) {
  rlimit many{};
  getrlimit(RLIMIT_NOFILE, &many);
  many.rlim_cur = many.rlim_max;
  setrlimit(RLIMIT_NOFILE, &many);

  const std::string request = "GET /hello HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n";
  std::vector<std::unique_ptr<RawClient>> clients;
  for (int i = 0; i < 1500; ++i) {
    // The kernel queues 128 connections; a test must not be quicker than that.
    if (i % 100 == 99) reply_to(port, request);
    clients.push_back(std::make_unique<RawClient>(port));
    if (i % 3 == 1) clients.back()->send("GET /hello HT");
    if (i % 3 == 2)
      clients.back()->send("POST /echo HTTP/1.1\r\nHost: localhost\r\nContent-Length: 9\r\n\r\nx");
  }
  for (std::size_t i = 0; i < 100; ++i) {
    clients[i * 3 + 1]->send("T");
    ASSERT_TRUE(reply_to(port, request).ends_with("hello"));
  }
}

TEST_F(Served, running_out_of_descriptors_passes) {
  RawClient client;
  client.connect(port);
  const std::string request = "GET /hello HTTP/1.1\r\nHost: localhost\r\n\r\n";
  EXPECT_TRUE(client.send(request).read("hello").ends_with("hello"));

  RawClient late;
  rlimit usual{};
  getrlimit(RLIMIT_NOFILE, &usual);
  rlimit used_up = usual;
  used_up.rlim_cur = static_cast<rlim_t>(Descriptor(dup(0)).get());  // the lowest that is free
  setrlimit(RLIMIT_NOFILE, &used_up);
  late.connect(port);
  EXPECT_EQ(late.send(request).read("hello", 200ms), "");
  EXPECT_TRUE(client.send(request).read("hello").ends_with("hello"));
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_TRUE(late.read("hello").ends_with("hello"));
}

TEST_F(Served, refuses_endless_framing_countless_headers_and_long_targets) {
  const auto times = [](int count, std::string piece) {
    std::string text;
    while (count-- > 0) text += piece;
    return text;
  };
  const std::string head = "POST /echo HTTP/1.1\r\nHost: localhost\r\n";
  const std::string chunked = head + "Transfer-Encoding: chunked\r\n\r\n";
  for (const auto& [request, status] : {
           std::pair{chunked + "1;" + std::string(1 << 20, 'x'), "400"},
           std::pair{chunked + "0\r\n" + times(200'000, "a: b\r\n"), "400"},
           std::pair{chunked + times(20, "1;" + std::string(100'000, 'x') + "\r\na\r\n"), "400"},
           std::pair{head + times(10'000, "a: b\r\n") + "\r\n", "431"},
           std::pair{"GET /hello?" + std::string(70'000, 'a') + " HTTP/1.1\r\nHost: localhost\r\n\r\n",
                     "431"},
           std::pair{"GET /hello?" + std::string(33'000, 'a') + " HTTP/1.1\r\nHost: localhost\r\n\r\n",
                     "200"},
           std::pair{chunked + times(1000, "1;a=b\r\na\r\n") + "0\r\na: b\r\n\r\n", "200"},
       })
    EXPECT_EQ(RawClient(port).send(request).read("\r\n").substr(0, 12), std::string("HTTP/1.1 ") + status)
        << request.substr(head.size(), 40);
}

TEST_F(Served, closes_a_head_that_stays_unfinished_but_no_idle_connection) {
  ListenerRules impatient = rules();
  impatient.head_limit = 200ms;
  const HttpServer other(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(), impatient);
  const std::string head = "GET /hello HTTP/1.1\r\nHost: localhost\r\n";
  RawClient idle(other.port()), slow(other.port());
  idle.send(head + "\r\n").read("hello");
  slow.send(head).read();
  EXPECT_TRUE(slow.closed());
  EXPECT_TRUE(idle.send(head + "\r\n").read("hello").ends_with("hello"));
}

}  // namespace
}  // namespace vezuz_izev
