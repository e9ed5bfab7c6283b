#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "async/process.hpp"
#include "beside.hpp"
#include "net/net.hpp"

// The HTTP server beside nginx with as many workers, both giving a constant reply; and large messages beside
// a copy.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

Task<HttpResponse> say_hello(HttpRequest) {
  co_return text_response(200, "hello");
}

Task<HttpResponse> take_body(HttpRequest request) {
  co_return text_response(200, fmt::to_string(request.body.size()));
}

HttpServer serve(Runtime& runtime) {
  ListenerRules rules{
      .routes = {{"/hello", Method::get, say_hello}, {"/body", Method::post, take_body, 64 << 20}}};
  return HttpServer(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(), std::move(rules));
}

// Serves the same reply until it is destroyed.
class Nginx {
 public:
  Nginx() : port_(BoundSocket::open("127.0.0.1", 0).value().port()) {
    std::filesystem::create_directories(directory_);
    std::ofstream(directory_ / "nginx.conf") << fmt::format(
        "daemon off; worker_processes 2; pid {0}/pid; error_log {0}/log; events {{}}\n"
        "http {{ access_log off; keepalive_requests 1000000000; client_body_temp_path {0}/a; proxy_temp_path "
        "{0}/b;\n"
        "fastcgi_temp_path {0}/c; uwsgi_temp_path {0}/d; scgi_temp_path {0}/e; default_type text/plain;\n"
        "server {{ listen 127.0.0.1:{1}; location = /hello {{ return 200 hello; }} }} }}\n",
        directory_.string(), port_);
    running_ = std::jthread([this](const std::stop_token& ended) {
      [[maybe_unused]] const auto outcome = run_command(
          {.arguments = {"/usr/sbin/nginx", "-c", directory_ / "nginx.conf", "-e", directory_ / "log"},
           .time_limit = 100ms,
           .is_extended = [&] { return !ended.stop_requested(); }});
    });
    while (!fetch_now({.url = fmt::format("http://127.0.0.1:{}/hello", port_)}))
      std::this_thread::sleep_for(10ms);
  }
  ~Nginx() {
    running_ = {};  // waits for its end
    std::filesystem::remove_all(directory_);
  }

  std::uint16_t port() const { return port_; }

 private:
  const std::filesystem::path directory_ =
      std::filesystem::temp_directory_path() / fmt::format("nginx-beside-{}", getpid());
  const std::uint16_t port_;
  std::jthread running_;
};

struct Load {
  double requests_per_second, median_microseconds;
};

Load load(std::uint16_t port, std::int64_t connections, std::string_view header) {
  const std::string script = fmt::format(
      "wrk -t{} -c{} -d2s -H '{}' --latency http://127.0.0.1:{}/hello | awk '/Requests.sec/ {{ rate = $2 }} "
      "/ 50%/ {{ median = $2 * ($2 ~ /ms/ ? 1000 : 1) }} END {{ print rate, median }}'",
      connections == 1 ? 1 : 2, connections, header, port);
  const std::string numbers = run_command({.arguments = {"sh", "-c", script}})->output;
  Load load{};
  std::sscanf(numbers.c_str(), "%lf %lf", &load.requests_per_second, &load.median_microseconds);
  return load;
}

void constant_reply_beside_nginx(benchmark::State& state, std::string_view header) {
  Runtime runtime;
  const HttpServer server = serve(runtime);
  const Nginx nginx;
  Load ours{}, theirs{};
  for (auto _ : state) {
    for (const auto& [port, sum] : {std::pair(server.port(), &ours), std::pair(nginx.port(), &theirs)}) {
      const Load measured = load(port, state.range(0), header);
      sum->requests_per_second += measured.requests_per_second;
      sum->median_microseconds += measured.median_microseconds;
    }
  }
  const auto rounds = static_cast<double>(state.iterations());
  state.counters["requests_per_second"] = ours.requests_per_second / rounds;
  state.counters["rate_beside_nginx"] = ours.requests_per_second / theirs.requests_per_second;
  state.counters["latency_beside_nginx"] = ours.median_microseconds / theirs.median_microseconds;
}
BENCHMARK_CAPTURE(constant_reply_beside_nginx, kept_connections, "Connection: keep-alive")
    ->ArgName("connections")
    ->Arg(1)
    ->Arg(32)
    ->Iterations(3)
    ->Unit(benchmark::kSecond);

// An agent of root's asks nobody who he is: measure this one as an ordinary user.
BENCHMARK_CAPTURE(constant_reply_beside_nginx, new_connections, "Connection: close")
    ->ArgName("connections")
    ->Arg(32)
    ->Iterations(3)
    ->Unit(benchmark::kSecond);

// The largest document that a page sends, with the client's own work in it.
void upload_beside_copy(benchmark::State& state) {
  Runtime runtime;
  const HttpServer server = serve(runtime);
  const OutgoingRequest request{.method = "POST",
                                .url = fmt::format("http://127.0.0.1:{}/body", server.port()),
                                .body = std::string(26 << 20, 'x')};
  run_beside(
      state, [&] { benchmark::DoNotOptimize(fetch_now(request)->status); },
      [&] { benchmark::DoNotOptimize(std::string(request.body).data()); });
}
BENCHMARK(upload_beside_copy)->UseManualTime()->Unit(benchmark::kMillisecond);

Task<> echo_messages(WebSocket socket) {
  while (auto message = co_await socket.receive()) co_await socket.send(std::move(*message));
}

Task<HttpResponse> open_echo(HttpRequest request) {
  co_return accept_websocket(request, echo_messages, 32 << 20);
}

Task<WebSocket> connect(std::uint16_t port) {
  auto connection = co_await TcpConnection::open("127.0.0.1", port, 5s);
  auto socket = co_await open_websocket(std::move(*connection), "localhost", "/", 5s, 32 << 20);
  co_return std::move(*socket);
}

Task<> send_and_receive(WebSocket& socket, const std::string& text) {
  co_await socket.send(text);
  co_await socket.receive();
}

void message_there_and_back(benchmark::State& state) {
  Runtime runtime;
  const HttpServer server(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(),
                          {.routes = {{"/", Method::get, open_echo}}});
  WebSocket socket = runtime.run(connect(server.port()));
  const std::string text(static_cast<std::size_t>(state.range(0)), 'x');
  for (auto _ : state) runtime.run(send_and_receive(socket, text));
}
BENCHMARK(message_there_and_back)
    ->ArgName("bytes")
    ->Arg(100)
    ->Arg(26 << 20)
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vezuz_izev
