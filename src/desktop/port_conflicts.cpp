#include "desktop/port_conflicts.hpp"

#include <pthread.h>
#include <pwd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <condition_variable>
#include <csignal>
#include <thread>

#include "foundation/descriptor.hpp"
#include "foundation/files.hpp"
#include "foundation/text.hpp"
#include "net/kernel_sockets.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

constexpr auto TIME_TO_END = 350ms;

std::string command_of(const std::filesystem::path& process) {
  return valid_utf8(trim(read_file(process / "comm").value_or("")));
}

std::string name_of(uid_t user) {
  std::array<char, 4096> texts;
  passwd entry{};
  passwd* found = nullptr;
  getpwuid_r(user, &entry, texts.data(), texts.size(), &found);
  return found ? valid_utf8(found->pw_name) : std::to_string(user);
}

PortConflicts find_conflicts(const Ports& ports) {
  auto listeners = local_listeners();
  std::erase_if(listeners, [&](const auto& listener) { return !ports.contains(listener.second.port); });
  for (const std::uint64_t own : sockets_of("/proc/self")) listeners.erase(own);

  PortConflicts conflicts;
  if (listeners.empty()) return conflicts;
  std::set<std::uint64_t> named;
  std::error_code ignored;
  for (const auto& process : std::filesystem::directory_iterator("/proc", ignored)) {
    const auto pid = parse_decimal<std::uint32_t>(process.path().filename().native());
    if (!pid) continue;
    for (const std::uint64_t socket : sockets_of(process))
      if (const auto listener = listeners.find(socket); listener != listeners.end()) {
        conflicts.insert({listener->second.port, *pid, command_of(process)});
        named.insert(socket);
      }
  }
  for (const auto& [socket, listener] : listeners)
    if (!named.contains(socket) && listener.user != geteuid())
      conflicts.insert({listener.port, 0, name_of(listener.user)});
  return conflicts;
}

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

PortWatch::PortWatch(std::function<Ports()> taken_ports, std::function<void()> changed,
                     std::chrono::milliseconds interval)
    : state_(std::make_shared<State>()) {
  std::thread([state = state_, taken_ports = std::move(taken_ports), changed = std::move(changed), interval] {
    pthread_setname_np(pthread_self(), "port-watch");
    std::unique_lock lock(state->mutex);
    while (!state->closed) {
      const Ports ports = taken_ports();
      lock.unlock();
      const PortConflicts found = find_conflicts(ports);
      lock.lock();
      if (!state->closed && std::exchange(state->conflicts, found) != found) changed();
      state->told.wait_for(lock, interval, [&] { return state->closed || state->paused; });
      state->told.wait(lock, [&] { return state->closed || !state->paused; });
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
  const auto signal_holders = [&](int signal) {
    for (const PortConflict& holder : find_conflicts(ports))
      if (conflicts.contains(holder)) send_signal(listed.at(holder.pid), signal);
  };
  signal_holders(SIGTERM);
  std::this_thread::sleep_for(TIME_TO_END);
  signal_holders(SIGKILL);
}

}  // namespace vezuz_izev
