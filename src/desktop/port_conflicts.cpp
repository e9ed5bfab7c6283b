#include "desktop/port_conflicts.hpp"

#include <fmt/format.h>
#include <pthread.h>
#include <sys/syscall.h>

#include <condition_variable>
#include <csignal>
#include <thread>

#include "async/process.hpp"
#include "desktop/listening_sockets.hpp"
#include "foundation/descriptor.hpp"
#include "foundation/files.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

constexpr auto TIME_TO_END = 350ms;
constexpr auto LSOF_LIMIT = 20s;  // a network disk that does not answer holds it up

// It writes a line "p<number>" for each process, and then a line "c<name>".
std::string ask_lsof(std::uint16_t port) {
  const char* const lsof = is_file("/usr/sbin/lsof") ? "/usr/sbin/lsof" : "lsof";
  const auto outcome =
      run_command({.arguments = {lsof, "-nP", fmt::format("-iTCP:{}", port), "-sTCP:LISTEN", "-Fpc"},
                   .time_limit = LSOF_LIMIT});
  return outcome ? valid_utf8(outcome->output) : "";
}

PortConflicts find_other_listeners(const Ports& ports) {
  PortConflicts conflicts;
  for (const std::uint16_t port : ports) {
    const std::string listing = ask_lsof(port);
    std::optional<std::uint32_t> pid;
    for (const std::string_view line : split(listing, '\n')) {
      if (line.starts_with('p')) pid = parse_decimal<std::uint32_t>(line.substr(1));
      if (line.starts_with('c') && pid && std::cmp_not_equal(*pid, ::getpid()))
        conflicts.insert({port, *pid, std::string(line.substr(1))});
    }
  }
  return conflicts;
}

// Where something listens, and the agent does not. Every endpoint that is up has 127.0.0.1.
Ports ports_lost(const std::set<ListeningSocket>& sockets) {
  const std::set<std::uint64_t> own = own_socket_inodes();
  Ports lost;
  for (const ListeningSocket& socket : sockets)
    if (!own.contains(socket.inode)) lost.insert(socket.port);
  for (const ListeningSocket& socket : sockets)
    if (own.contains(socket.inode) && socket.is_ipv4) lost.erase(socket.port);
  return lost;
}

class PortCheck {
 public:
  explicit PortCheck(Ports ports) : ports_(std::move(ports)) {}

  PortConflicts run() {
    auto sockets = listening_sockets();
    if (!sockets) return find_other_listeners(ports_);
    std::erase_if(*sockets, [this](const ListeningSocket& socket) { return !ports_.contains(socket.port); });
    if (*sockets == harmless_) return {};
    PortConflicts conflicts = find_other_listeners(ports_lost(*sockets));
    if (conflicts.empty()) harmless_ = std::move(*sockets);
    return conflicts;
  }

 private:
  Ports ports_;
  std::set<ListeningSocket> harmless_;  // our own, and those of other users, whom lsof cannot name
};

void send_signal(const Descriptor& process, int signal) {
  ::syscall(SYS_pidfd_send_signal, process.get(), signal, nullptr, 0);
}

}  // namespace

struct PortWatch::State {
  std::mutex mutex;
  std::condition_variable told;
  bool paused = false;
  bool closed = false;
  PortConflicts conflicts;
};

PortWatch::PortWatch(Ports ports, std::function<void()> changed, std::chrono::milliseconds interval)
    : state_(std::make_shared<State>()) {
  std::thread([state = state_, check = PortCheck(std::move(ports)), changed = std::move(changed),
               interval]() mutable {
    pthread_setname_np(pthread_self(), "port-watch");
    while (true) {
      const PortConflicts found = check.run();
      std::unique_lock lock(state->mutex);
      if (!state->closed && std::exchange(state->conflicts, found) != found) changed();
      state->told.wait_for(lock, interval, [&] { return state->closed || state->paused; });
      state->told.wait(lock, [&] { return state->closed || !state->paused; });
      if (state->closed) return;
    }
  }).detach();
}

PortWatch::~PortWatch() {
  std::lock_guard lock(state_->mutex);
  state_->closed = true;
  state_->told.notify_all();
}

void PortWatch::set_paused(bool paused) {
  std::lock_guard lock(state_->mutex);
  if (std::exchange(state_->paused, paused) != paused) state_->told.notify_all();
}

PortConflicts PortWatch::conflicts() const {
  std::lock_guard lock(state_->mutex);
  return state_->conflicts;
}

void force_stop(const PortConflicts& conflicts) {
  // A number may have passed to a stranger since the list was made. A descriptor stays with its process, so
  // it is taken first, and who still holds the port is asked afterwards.
  std::map<std::uint32_t, Descriptor> listed;
  Ports ports;
  for (const PortConflict& conflict : conflicts) {
    listed.emplace(conflict.pid, Descriptor(static_cast<int>(::syscall(SYS_pidfd_open, conflict.pid, 0))));
    ports.insert(conflict.port);
  }
  std::set<std::uint32_t> holders;
  for (const PortConflict& conflict : find_other_listeners(ports))
    if (conflicts.contains(conflict)) holders.insert(conflict.pid);

  for (const std::uint32_t pid : holders) send_signal(listed.at(pid), SIGTERM);
  std::this_thread::sleep_for(TIME_TO_END);
  for (const std::uint32_t pid : holders) send_signal(listed.at(pid), SIGKILL);
}

}  // namespace vezuz_izev
