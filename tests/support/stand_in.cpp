#include "tests/support/stand_in.hpp"

#include <sys/mount.h>

#include <fstream>

#include "foundation/files.hpp"
#include "tests/support/private_network.hpp"
#include "tests/support/tls_files.hpp"

namespace vezuz_izev::testing {
namespace {

// On the loopback interface, every address of this range is the machine's own.
constexpr const char* PUBLIC_RANGE = "93.184.0.1/16";
constexpr std::size_t BODY_LIMIT = 256 << 20;

std::string next_public_address() {
  static unsigned given = 0;
  ++given;
  return "93.184." + std::to_string(given / 250) + '.' + std::to_string(given % 250 + 1);
}

// A file that holds one text for each living owner. It is written in place, since it may be mounted.
class SharedFile {
 public:
  explicit SharedFile(std::string start) : start_(std::move(start)) {
    const Descriptor made(::mkstemp(path_.data()));
    write();
  }
  ~SharedFile() { ::unlink(path()); }

  const char* path() const { return path_.c_str(); }
  void add(const void* owner, std::string text) {
    texts_[owner] = std::move(text);
    write();
  }
  void remove(const void* owner) {
    texts_.erase(owner);
    write();
  }

 private:
  void write() const {
    std::ofstream file(path_);
    file << start_;
    for (const auto& [owner, text] : texts_) file << text;
  }

  std::string path_ = std::filesystem::temp_directory_path() / "stand-in.XXXXXX";
  std::string start_;
  std::map<const void*, std::string> texts_;
};

SharedFile& hosts_file() {
  static SharedFile file("127.0.0.1 localhost\n::1 localhost\n");
  return file;
}

SharedFile& trust_file() {
  static SharedFile file("");
  return file;
}

bool make_outside_world() {
  if (!enter_private_network()) return false;
  for (const char* proxy : {"http_proxy", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
    ::unsetenv(proxy);
  const auto added = run_command({.arguments = {"ip", "address", "replace", PUBLIC_RANGE, "dev", "lo"}});
  return added && added->succeeded() &&
         ::mount(hosts_file().path(), "/etc/hosts", nullptr, MS_BIND, nullptr) == 0;
}

Task<HttpResponse> ready(HttpResponse response) {
  co_return response;
}

Route answering(Method method, std::string path, Answer answer) {
  return {std::move(path), method,
          [answer = std::move(answer)](const HttpRequest& request) { return ready(answer(request)); },
          BODY_LIMIT};
}

}  // namespace

HostName::HostName(const std::string& host, const std::string& address) {
  if (!StandIn::is_possible()) throw std::runtime_error("cannot make a private network for " + host);
  hosts_file().add(this, address + ' ' + host + '\n');
}

HostName::~HostName() {
  hosts_file().remove(this);
}

struct StandIn::State {
  State(const std::string& host, std::vector<Route> routes) : name(host, address), files(host) {
    for (Route& route : routes) route.handler = recording(std::move(route.handler));
    const ListenerRules rules{.routes = std::move(routes)};
    plain.emplace(runtime.executor(), BoundSocket::open(address, 80).value(), rules);
    secure.emplace(runtime.executor(), BoundSocket::open(address, 443).value(), rules,
                   TlsIdentity::from_files(files.certificate, files.key).value());
  }

  HttpHandler recording(HttpHandler handler) {
    return [this, handler = std::move(handler)](HttpRequest request) {
      {
        std::lock_guard lock(mutex);
        requests.push_back(request);
      }
      return handler(std::move(request));
    };
  }

  const std::string address = next_public_address();
  const HostName name;
  const TlsFiles files;
  std::mutex mutex;
  std::vector<HttpRequest> requests;
  Runtime runtime{1};
  std::optional<HttpServer> plain, secure;
};

bool StandIn::is_possible() {
  static const bool is_there = make_outside_world();
  return is_there;
}

StandIn::StandIn(std::string host, std::vector<Route> routes)
    : state_(std::make_unique<State>(host, std::move(routes))) {
  trust_file().add(this, read_file(state_->files.certificate).value());
  ::setenv("SSL_CERT_FILE", trust_file().path(), 1);
}

StandIn::~StandIn() {
  trust_file().remove(this);
}

const std::string& StandIn::address() const {
  return state_->address;
}

std::vector<HttpRequest> StandIn::requests() const {
  std::lock_guard lock(state_->mutex);
  return state_->requests;
}

Route get(std::string path, Answer answer) {
  return answering(Method::get, std::move(path), std::move(answer));
}

Route get(std::string path, HttpResponse always) {
  return get(std::move(path), [always = std::move(always)](const HttpRequest&) { return always; });
}

Route post(std::string path, Answer answer) {
  return answering(Method::post, std::move(path), std::move(answer));
}

Route post(std::string path, HttpResponse always) {
  return post(std::move(path), [always = std::move(always)](const HttpRequest&) { return always; });
}

}  // namespace vezuz_izev::testing
