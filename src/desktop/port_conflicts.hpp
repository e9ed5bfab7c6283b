#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

// Other programs that take the calls of pages and programs that want the agent.
namespace vezuz_izev {

using Ports = std::set<std::uint16_t>;

struct PortConflict {
  std::uint16_t port;
  std::uint32_t pid;    // 0 for a program of another user, of which the kernel tells no more than whose it is
  std::string command;  // or that user's name

  auto operator<=>(const PortConflict&) const = default;
};
using PortConflicts = std::set<PortConflict>;

// Looks again and again who listens on the ports that `taken_ports` names, on a thread of its own.
class PortWatch {
 public:
  // Both are called on that thread, and never once the destructor has returned.
  PortWatch(std::function<Ports()> taken_ports, std::function<void()> changed,
            std::chrono::milliseconds interval = std::chrono::seconds(2));
  ~PortWatch();
  PortWatch(const PortWatch&) = delete;
  PortWatch& operator=(const PortWatch&) = delete;

  void set_paused(bool paused);  // when the pause ends, it looks at once
  PortConflicts conflicts() const;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

// Asks those of the processes that still hold their port to end, and a moment later ends by force who keeps
// it. It blocks for that moment.
void force_stop(const PortConflicts& conflicts);

}  // namespace vezuz_izev
