#include "tests/end_to_end/desk.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <stdexcept>

#include "async/process.hpp"
#include "net/client.hpp"
#include "tests/support/screen.hpp"

namespace vezuz_izev::testing {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr int DRIVER_PORT = 9515;

// A module that was built with the sanitizer can be loaded only where that came first.
#ifdef SANITIZER_LIBRARY
constexpr const char* PREPARATION =
    "export ASAN_OPTIONS=detect_leaks=0 LD_PRELOAD='" SANITIZER_LIBRARY " libstdc++.so.6'";
#else
constexpr const char* PREPARATION = ":";
#endif

std::string read_whole(const fs::path& file) {
  std::ostringstream content;
  content << std::ifstream(file, std::ios::binary).rdbuf();
  return content.str();
}

CommandOutcome run(std::vector<std::string> arguments) {
  return run_command({.arguments = std::move(arguments), .time_limit = 20s}).value();
}

std::string agent_window() {
  std::istringstream windows(run({"xdotool", "search", "--onlyvisible", "--class", "vezuz_izev"}).output);
  std::string first;
  std::getline(windows, first);
  return first;
}

std::string content_type(const fs::path& file) {
  const std::string extension = file.extension();
  if (extension == ".html") return "text/html; charset=utf-8";
  if (extension == ".js") return "text/javascript; charset=utf-8";
  return "application/pdf";
}

Task<HttpResponse> answer_file(fs::path file) {
  co_return HttpResponse{.headers = {{"content-type", content_type(file)}}, .body = read_whole(file)};
}

ListenerRules serve_folder(const fs::path& folder) {
  ListenerRules rules;
  for (const auto& entry : fs::directory_iterator(folder)) {
    const fs::path& file = entry.path();
    rules.routes.push_back(
        {"/" + file.filename().string(), Method::get, [file](HttpRequest) { return answer_file(file); }});
  }
  return rules;
}

// Its ring surrounds the button.
bool dialog_opens_on_refusal() {
  const auto ring = place_on_screen(palette::FOCUS), button = place_on_screen(palette::REFUSE);
  return std::abs(ring.first - button.first) < 50 && std::abs(ring.second - button.second) < 50;
}

}  // namespace

fs::path program(std::string_view name) {
  return fs::read_symlink("/proc/self/exe").parent_path() / name;
}

std::vector<std::string> shell_with_module(const std::string& line) {
  const fs::path module = program("../lib/libradazez_usb_token_pkcs11.so").lexically_normal();
  return {"bash", "-c", fmt::format("cd; module='{}'; {}; {}", module.native(), PREPARATION, line)};
}

Companion::Companion(std::vector<std::string> arguments) {
  static std::atomic<int> number = 0;
  log_ = fs::temp_directory_path() / fmt::format("companion-{}-{}.log", getpid(), ++number);
  std::vector<char*> pointers;
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);

  process_ = fork();
  if (process_ != 0) return;
  const int log = open(log_.c_str(), O_CREAT | O_TRUNC | O_WRONLY, 0600);
  dup2(log, STDOUT_FILENO);
  dup2(log, STDERR_FILENO);
  execvp(pointers[0], pointers.data());
  _exit(127);
}

Companion::~Companion() {
  if (!has_ended()) signal(SIGTERM);
  if (!wait_until([this] { return has_ended(); })) signal(SIGKILL);
  fs::remove(log_);
}

bool Companion::has_ended() {
  int status = 0;
  if (process_ > 0 && waitpid(process_, &status, WNOHANG) == process_) {
    exit_code_ = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    process_ = -1;
  }
  return process_ <= 0;
}

int Companion::wait() {
  wait_until([this] { return has_ended(); });
  return exit_code_;
}

void Companion::signal(int number) const {
  if (process_ > 0) kill(process_, number);
}

std::string Companion::output() const {
  return read_whole(log_);
}

void tell_token(std::string_view order) {
  std::ofstream(std::getenv("TOKEN_CONTROL")) << order << std::endl;
}

SmallDisk::SmallDisk(const fs::path& folder) : ballast_(folder / "ballast") {
  fs::create_directories(folder);
  if (mount("small-disk", folder.c_str(), "tmpfs", 0, "size=16m") != 0)
    throw std::system_error(errno, std::generic_category(), "mount");
}

SmallDisk::~SmallDisk() {
  umount2(ballast_.parent_path().c_str(), MNT_DETACH);
}

void SmallDisk::fill() const {
  std::ofstream file(ballast_, std::ios::binary);
  const std::string block(4096, 'x');
  while (file.write(block.data(), static_cast<std::streamsize>(block.size())).flush()) {
  }
}

void SmallDisk::make_room() const {
  fs::remove(ballast_);
}

bool Person::sees_window() const {
  return !agent_window().empty();
}

void Person::wait_for_window() const {
  if (!wait_until([this] { return sees_window(); }))
    throw std::runtime_error("the agent's window did not appear");
  run({"xdotool", "windowfocus", "--sync", agent_window()});
}

void Person::wait_for_dialog() const {
  if (!wait_until(something_takes_keys)) throw std::runtime_error("no dialog takes keys");
}

void Person::answer_dialog(std::string_view key, std::string_view pin) const {
  wait_for_dialog();
  if (key == "Escape") std::this_thread::sleep_for(600ms);  // nothing refuses what has just come
  if (!pin.empty()) {
    if (dialog_opens_on_refusal()) press("shift+Tab");
    type(pin);
  }
  press(key);
  // On a busy machine the moment between two dialogs may pass unseen. Whoever asked must not give up
  // meanwhile.
  wait_until(std::not_fn(something_takes_keys), 10s);
}

void Person::agree(std::string_view pin) const {
  wait_for_dialog();
  if (pixels_on_screen(palette::PIN_LABEL) > 0) return answer_dialog("Return", pin);
  if (dialog_opens_on_refusal()) press("Tab");
  answer_dialog("Return");
}

void Person::type(std::string_view text) const {
  run({"xdotool", "type", "--delay", "30", std::string(text)});
}
void Person::press(std::string_view key) const {
  run({"xdotool", "key", std::string(key)});
}

void Person::take_picture(const fs::path& file) const {
  run({"import", "-window", "root", file});
}

PageServer::PageServer(Runtime& runtime, const fs::path& folder)
    : server_(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(), serve_folder(folder)) {}

std::string PageServer::address() const {
  return fmt::format("http://localhost:{}", server_.port());
}

Browser::Browser() : driver_({"chromedriver", fmt::format("--port={}", DRIVER_PORT)}) {
  const JsonArray arguments{"--headless=new", "--no-sandbox", "--disable-gpu", "--disable-dev-shm-usage"};
  const JsonObject options{{"binary", "/usr/bin/chromium"}, {"args", arguments}};
  const JsonObject wanted{{"goog:chromeOptions", options}, {"timeouts", JsonObject{{"script", 60000}}}};
  const JsonObject body{{"capabilities", JsonObject{{"alwaysMatch", wanted}}}};
  OutgoingRequest status;
  status.url = fmt::format("http://127.0.0.1:{}/status", DRIVER_PORT);
  if (!wait_until([&] { return fetch_now(status).has_value(); }))
    throw std::runtime_error("chromedriver is silent");
  session_ = *command("POST", "/session", body).find("sessionId")->text();
}

Browser::~Browser() {
  command("DELETE", "/session/" + session_);
}

Json Browser::command(std::string method, const std::string& path, JsonObject body) {
  OutgoingRequest request;
  request.method = std::move(method);
  request.url = fmt::format("http://127.0.0.1:{}{}", DRIVER_PORT, path);
  if (request.method == "POST") request.body = write_json(std::move(body));
  request.headers.set("content-type", "application/json");
  const auto response = fetch_now(request);
  if (!response) throw std::runtime_error(response.error().message);
  if (!response->succeeded()) throw std::runtime_error(response->body);
  return *parse_json(response->body).value().find("value");
}

void Browser::open(const std::string& url) {
  command("POST", "/session/" + session_ + "/url", {{"url", url}});
}

Json Browser::run(const std::string& script) {
  const std::string promise =
      "const done = arguments[0]; (async () => {" + script + "})().then(done, (e) => done(String(e)));";
  return command("POST", "/session/" + session_ + "/execute/async",
                 {{"script", promise}, {"args", JsonArray()}});
}

void Browser::choose_file(const std::string& selector, const std::string& file) {
  const std::string session = "/session/" + session_;
  const Json input = command("POST", session + "/element", {{"using", "css selector"}, {"value", selector}});
  const std::string id = *input.object()->members().front().value.text();
  command("POST", session + "/element/" + id + "/value", {{"text", file}});
}

void Browser::close_page() {
  const std::string session = "/session/" + session_;
  const Json fresh = command("POST", session + "/window/new", {{"type", "tab"}});
  command("DELETE", session + "/window");
  command("POST", session + "/window", {{"handle", *fresh.find("handle")}});
}

}  // namespace vezuz_izev::testing
