#include "net/client.hpp"

#include <gtest/gtest.h>

#include <thread>

#include "net/server.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/tls_files.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::TlsFiles;

// Says back what was asked, and a little of everything that services do.
HttpResponse reply_to(const HttpRequest& request) {
  if (request.query == "moved")
    return {.status = 302, .headers = {{"location", "/service?there"}}, .body = "moved"};
  if (request.query && request.query->starts_with("to="))
    return {.status = 302, .headers = {{"location", request.query->substr(3)}}};
  if (request.query == "broken") return text_response(500, std::string(5000, 'x'));
  std::string text = request.method + ' ' + request.query.value_or("") + '\n';
  for (const auto& [name, value] : request.headers)
    if (name != "Host" && name != "Accept" && name != "Content-Length") text += name + ": " + value + '\n';
  return {.headers = {{"Set-Cookie", "a=1"}, {"Set-Cookie", "b=2"}}, .body = text + request.body};
}

Task<HttpResponse> answer(HttpRequest request) {
  if (request.query == "slow") co_await sleep_for(1h);
  co_return reply_to(request);
}

class Service {
 public:
  explicit Service(std::optional<TlsIdentity> identity = std::nullopt)
      : scheme_(identity ? "https://" : "http://"),
        server_(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(),
                {.routes = {{"/service", Method::get, answer}, {"/service", Method::post, answer}}},
                std::move(identity)) {}

  std::string url(std::string query, std::string host = "127.0.0.1") const {
    return scheme_ + host + ':' + std::to_string(server_.port()) + "/service?" + query;
  }

  Result<IncomingResponse> ask(OutgoingRequest request) { return runtime.run(fetch(std::move(request))); }

  Runtime runtime;

 private:
  const std::string scheme_;
  HttpServer server_;
};

// Gives each request the next answer, byte for byte, or hangs up on it; a new connection takes the place of
// the one before. Then it hangs up for good, or stays silent until the client does, reading at once or late.
class ScriptedService {
 public:
  enum class Then { hangs_up, stays_silent, reads_late };
  static constexpr char HANGS_UP[] = "hangs up";

  ScriptedService(std::vector<std::string> answers, Then then) {
    auto bound = BoundSocket::open("127.0.0.1", 0).value();
    url = "http://127.0.0.1:" + std::to_string(bound.port());
    thread_ = std::jthread([this, listening = bound.release(), answers = std::move(answers), then] {
      Descriptor client;
      char request[1 << 16];
      const auto is_asked = [&] {
        pollfd callers[]{{client.get(), POLLIN, 0}, {listening.get(), POLLIN, 0}};
        poll(callers, std::size(callers), -1);
        if (callers[1].revents != 0) {
          client = Descriptor(accept(listening.get(), nullptr, nullptr));
          ++connections;
        }
        const auto size = recv(client.get(), request, sizeof request, 0);
        if (size > 0) received += static_cast<std::size_t>(size);
        if (size <= 0) client.close();
        return size > 0;
      };
      for (const std::string& answer : answers) {
        while (!is_asked()) continue;
        if (answer == HANGS_UP)
          client.close();
        else
          send(client.get(), answer.data(), answer.size(), MSG_NOSIGNAL);
      }
      if (then == Then::reads_late) std::this_thread::sleep_for(1500ms);
      while (then != Then::hangs_up && client.get() >= 0 && is_asked()) continue;
    });
  }

  std::string url;
  std::atomic<int> connections = 0;
  std::atomic<std::size_t> received = 0;

 private:
  std::jthread thread_;
};

std::string told(const Result<IncomingResponse>& got) {
  if (got) return got->status_text() + '|' + got->body;
  return std::string(got.error().code) + (was_answered(got.error()) ? ", answered" : "");
}

TEST(OutgoingRequests, send_what_they_are_given_and_no_more) {
  Service service;
  const auto got =
      service.ask({.url = service.url("a"), .headers = {{"Cookie", "x=\xC3\xA9"}, {"x-empty", ""}}});
  EXPECT_EQ(got->status_text(), "200 OK");
  EXPECT_EQ(got->body, "GET a\nCookie: x=\xC3\xA9\nx-empty: \n");
  EXPECT_EQ(got->headers.all("set-cookie"), (std::vector<std::string_view>{"a=1", "b=2"}));

  EXPECT_EQ(service.ask({.method = "POST", .url = service.url("b")})->body, "POST b\n");
  EXPECT_EQ(service
                .ask({.method = "POST",
                      .url = service.url("c"),
                      .headers = {{"Content-Type", "application/json"}},
                      .body = "{}"})
                ->body,
            "POST c\nContent-Type: application/json\n{}");
  EXPECT_EQ(fetch_now({.url = service.url("d")})->body, "GET d\n");
  const auto password = std::make_shared<SecretText>(SecretText::copy_of("mật khẩu"));
  EXPECT_EQ(fetch_now({.method = "POST", .url = service.url("e"), .secret_body = password})->body,
            "POST e\nmật khẩu");
  EXPECT_EQ(fetch_now({.url = service.url("f", "a:b@127.0.0.1")})->body,
            "GET f\nAuthorization: Basic YTpi\n");
}

TEST(OutgoingRequests, send_forms_in_parts) {
  Service service;
  std::string body = service
                         .ask({.url = service.url(""),
                               .form = {{.name = "files",
                                         .data = std::string("<\0>", 3),
                                         .file_name = "a.xml",
                                         .content_type = "text/xml"},
                                        {.name = "chunk", .data = "1"}}})
                         ->body;
  const std::size_t mark = body.find("boundary=") + 9;
  const std::string boundary = "--" + body.substr(mark, body.find('\n', mark) - mark);
  EXPECT_EQ(body.substr(body.find("\n--") + 1),
            boundary +
                "\r\nContent-Disposition: form-data; name=\"files\"; filename=\"a.xml\"\r\nContent-Type: "
                "text/xml\r\n\r\n" +
                std::string("<\0>", 3) + "\r\n" + boundary +
                "\r\nContent-Disposition: form-data; name=\"chunk\"\r\n\r\n1\r\n" + boundary + "--\r\n");
}

TEST(OutgoingRequests, follow_redirects_only_when_asked_and_only_to_https) {
  const TlsFiles files("localhost");
  Service secure(TlsIdentity::from_files(files.certificate, files.key).value()), plain;
  const auto ask = [&](std::string query, unsigned redirects) {
    return told(secure.ask({.url = secure.url(query, "localhost"), .redirects = redirects}));
  };
  setenv("SSL_CERT_FILE", files.certificate.c_str(), 1);
  EXPECT_EQ(ask("moved", 0), "302 Found|moved");
  EXPECT_EQ(ask("moved", 1), "200 OK|GET there\n");
  EXPECT_EQ(ask("to=/service?moved", 1), "request_failed");
  EXPECT_EQ(ask("to=" + plain.url("a"), 5), "request_failed");
  unsetenv("SSL_CERT_FILE");
}

TEST(OutgoingRequests, tell_no_answer_from_a_body_that_does_not_come) {
  using enum ScriptedService::Then;
  const auto half = [](std::string status) {
    return "HTTP/1.1 " + status + " \r\ncontent-length: 99\r\n\r\nabcde";
  };
  const struct {
    std::string answer;
    ScriptedService::Then then;
    OutgoingRequest request;
    std::string expected;
  } cases[] = {
      {"", hangs_up, {}, "request_failed"},
      {"HTTP/1.1 200 OK\r\n", hangs_up, {}, "request_failed"},
      {"", stays_silent, {.total_limit = NO_TIME_LIMIT, .progress_limit = 50ms}, "timed_out"},
      {half("200"), hangs_up, {}, "response_unreadable, answered"},
      {half("200"), stays_silent, {.progress_limit = 1s}, "response_unreadable, answered"},
      {half("202"), hangs_up, {.ignores_body = true}, "202 Accepted|"},
      {half("200"), stays_silent, {.total_limit = NO_TIME_LIMIT, .ignores_body = true}, "200 OK|"},
      {half("599"), hangs_up, {}, "599 <unknown status code>|"},
      {half("404"), stays_silent, {.error_body_limit = 3}, "404 Not Found|abc"},
  };
  for (auto [answer, then, request, expected] : cases) {
    const ScriptedService service({answer}, then);
    request.url = service.url;
    EXPECT_EQ(told(fetch_now(request)), expected) << answer;
  }
}

// Or half a declaration would count as handed in. What a service refuses, it need not have read.
TEST(OutgoingRequests, succeed_only_when_they_have_gone_out_whole) {
  using enum ScriptedService::Then;
  const std::string large(16 << 20, 'x');  // more than the system takes before the other side reads
  const auto empty = [](std::string status) { return "HTTP/1.1 " + status + "\r\ncontent-length: 0\r\n"; };
  const struct {
    std::string answer;
    ScriptedService::Then then;
    std::string expected;
    bool ignores_body = true;
  } cases[] = {
      {empty("200 OK"), hangs_up, "request_failed"},
      {empty("200 OK"), hangs_up, "request_failed", false},
      {empty("200 OK") + "connection: close\r\n", stays_silent, "request_failed"},
      {empty("200 OK"), reads_late, "200 OK|"},
      {empty("413 Too Large"), stays_silent, "413 Payload Too Large|"},
  };
  for (const auto& [answer, then, expected, ignores_body] : cases) {
    const ScriptedService service({answer + "\r\n"}, then);
    const auto got = fetch_now(
        {.url = service.url, .form = {{.name = "file", .data = large}}, .ignores_body = ignores_body});
    EXPECT_EQ(told(got), expected) << answer << ignores_body;
    if (then == reads_late) EXPECT_TRUE(testing::wait_until([&] { return service.received > large.size(); }));
  }
}

// The company's proxy would read the passwords, and look for the service on its own machine.
TEST(OutgoingRequests, to_this_machine_pass_by_the_proxy) {
  Service service;
  const ScriptedService proxy({"HTTP/1.1 200 OK\r\ncontent-length: 5\r\n\r\nproxy"},
                              ScriptedService::Then::hangs_up);
  setenv("http_proxy", proxy.url.c_str(), 1);
  for (const std::string host : {"127.0.0.1", "localhost", "tsa.localhost"})
    EXPECT_EQ(told(service.ask({.url = service.url("a", host)})), "200 OK|GET a\n") << host;
  EXPECT_EQ(told(service.ask({.url = "http://outside.example/"})), "200 OK|proxy");
  unsetenv("http_proxy");
}

TEST(OutgoingRequests, of_a_series_share_one_connection) {
  const std::string head = "HTTP/1.1 200 OK\r\ncontent-length: 1\r\n\r\n";
  const ScriptedService service({head + "a", head + "b", head + "c"}, ScriptedService::Then::stays_silent);
  const KeptConnection kept;
  EXPECT_EQ(told(fetch_now({.url = service.url, .connection = kept})), "200 OK|a");
  EXPECT_EQ(told(fetch_now({.url = service.url, .connection = kept, .ignores_body = true})), "200 OK|");
  EXPECT_EQ(told(fetch_now({.url = service.url, .connection = kept})), "200 OK|c");
}

// A service may hang up on a kept connection just as it is asked something. Nobody can tell whether it has
// done it, so that must not happen to what changes something.
TEST(OutgoingRequests, that_change_something_stand_on_a_new_connection) {
  const std::string answer = "HTTP/1.1 200 OK\r\ncontent-length: 1\r\n\r\na";
  const ScriptedService service({answer, answer, answer}, ScriptedService::Then::stays_silent);
  const KeptConnection kept;
  for (const auto& [method, connections] : {std::pair{"GET", 1}, {"POST", 2}, {"GET", 2}}) {
    EXPECT_EQ(told(fetch_now({.method = method, .url = service.url, .connection = kept})), "200 OK|a");
    EXPECT_EQ(service.connections, connections) << method;
  }
}

// The service may have done what it was asked before it hung up.
TEST(OutgoingRequests, are_sent_again_unanswered_only_when_they_change_nothing) {
  const std::string head = "HTTP/1.1 200 OK\r\ncontent-length: 1\r\n\r\n";
  const std::vector<std::string> answers{head + "a", ScriptedService::HANGS_UP, head + "b"};
  const auto ask_twice = [&](std::string method) {
    const ScriptedService service(answers, ScriptedService::Then::stays_silent);
    const KeptConnection kept;
    const auto ask = [&](std::string how) {
      return told(fetch_now({.method = std::move(how), .url = service.url, .connection = kept}));
    };
    EXPECT_EQ(ask(method), "200 OK|a");
    const std::string second = ask(method);
    return second.ends_with('b') ? second : second + ", then " + ask("GET");
  };
  EXPECT_EQ(ask_twice("GET"), "200 OK|b");
  EXPECT_EQ(ask_twice("POST"), "request_failed, then 200 OK|b");
}

TEST(OutgoingRequests, stop_reading_at_their_limit) {
  Service service;
  EXPECT_EQ(service.ask({.url = service.url("a"), .response_limit = 6})->body, "GET a\n");
  EXPECT_EQ(service.ask({.url = service.url("a"), .response_limit = 5}).error().message,
            "response exceeds 5 bytes");
  EXPECT_EQ(service.ask({.url = service.url("broken"), .response_limit = 5})->body, "xxxxx");

  std::string pieces;
  const auto keep = [&](std::string_view piece) { return pieces.append(piece).size() < 3; };
  EXPECT_EQ(service.ask({.url = service.url("a"), .sink = keep}).error().code, "aborted");
  EXPECT_EQ(pieces, "GET a\n");
}

TEST(OutgoingRequests, say_why_they_failed) {
  Service service;
  const auto code = [&](OutgoingRequest request) { return service.ask(std::move(request)).error().code; };
  EXPECT_EQ(code({.url = service.url("slow"), .total_limit = 50ms}), "timed_out");
  EXPECT_EQ(code({.url = "http://no-such-host.invalid/"}), "connect_failed");
  EXPECT_EQ(code({.url = "file:///etc/passwd"}), "request_invalid");
  EXPECT_EQ(code({.url = service.url(""), .headers = {{"cookie", "a\r\nx: y"}}}), "request_invalid");
}

TEST(OutgoingRequests, end_with_the_task_that_waits) {
  Service service;
  auto request = fetch({.url = service.url("slow"), .total_limit = NO_TIME_LIMIT});
  EXPECT_FALSE(service.runtime.run(with_limit(50ms, std::move(request))));
}

// A checked name must not be looked up again, or it could mean another machine by then.
TEST(OutgoingRequests, go_only_to_the_chosen_addresses) {
  Service service;
  const std::string url = service.url("a", "ocsp.example");
  EXPECT_EQ(service.ask({.url = url}).error().code, "connect_failed");
  EXPECT_EQ(service.ask({.url = url, .addresses = {"127.0.0.1"}})->body, "GET a\n");

  for (const std::string host : {"-a.example", "a.example.", "[::1]"}) {
    const auto got = service.ask({.url = service.url("a", host), .addresses = {"127.0.0.1"}});
    EXPECT_EQ(got ? got->body : got.error().message, "GET a\n") << host;
  }

  // Browsers, and whoever checked this one, read a back slash as a slash; others read "user@host".
  const std::string sly = service.url("a", "ocsp.example\\@127.0.0.1");
  EXPECT_EQ(service.ask({.url = sly, .addresses = {"127.0.0.2"}}).error().code, "connect_failed");
}

TEST(OutgoingRequests, check_certificates_against_the_named_file) {
  const TlsFiles trusted("service.example"), other("service.example");
  Service service(TlsIdentity::from_files(trusted.certificate, trusted.key).value());
  Service impostor(TlsIdentity::from_files(other.certificate, other.key).value());
  const auto ask = [](Service& asked) {
    return asked.ask({.url = asked.url("a", "service.example"), .addresses = {"127.0.0.1"}});
  };
  EXPECT_EQ(ask(service).error().code, "connect_failed");

  setenv("SSL_CERT_FILE", trusted.certificate.c_str(), 1);
  EXPECT_EQ(ask(service)->body, "GET a\n");
  EXPECT_EQ(ask(impostor).error().code, "connect_failed");
  unsetenv("SSL_CERT_FILE");
}

TEST(OutgoingRequests, wait_for_silent_servers_a_few_at_a_time_and_no_longer_than_their_callers) {
  Service service;
  std::atomic<int> asked = 0;
  const HttpHandler stay_silent = [&](HttpRequest) -> Task<HttpResponse> {
    ++asked;
    Event never;
    co_await never.wait();
    co_return HttpResponse();
  };
  const HttpServer silent(service.runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(),
                          {.routes = {{"/", Method::get, stay_silent}}});
  std::vector<TaskHandle> callers(100);
  for (TaskHandle& caller : callers)
    caller = service.runtime.spawn([](OutgoingRequest request) -> Task<> {
      co_await fetch(std::move(request));
    }({.url = "http://127.0.0.1:" + std::to_string(silent.port())}));
  EXPECT_TRUE(testing::wait_until([&] { return asked > 1; }));
  std::this_thread::sleep_for(100ms);  // until every request has the thread that it will get
  EXPECT_LT(asked, 10);

  for (TaskHandle& caller : callers) caller.cancel();
  EXPECT_TRUE(service.ask({.url = service.url("a")}));
}

}  // namespace
}  // namespace vezuz_izev
