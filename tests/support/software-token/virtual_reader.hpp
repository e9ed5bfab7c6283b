#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

#include "tests/support/software-token/software_card.hpp"

namespace vezuz_izev::testing {

// One of the PC/SC daemon's two virtual readers, and a card that is put in and pulled out at will. When the
// daemon goes away, the card waits in the reader until it is back, as a real one does.
class VirtualReader {
 public:
  static constexpr std::uint16_t FIRST_PORT = 0x8C7B;
  static constexpr std::uint16_t SECOND_PORT = FIRST_PORT + 1;

  explicit VirtualReader(PlayedCard& card, std::uint16_t port = FIRST_PORT);
  ~VirtualReader();  // pulls the card out

  void insert();
  void remove();  // also from within a fault of the card
  bool inserted() const;
  bool wait_until_powered(std::chrono::milliseconds patience = std::chrono::seconds(10));

 private:
  using Clock = std::chrono::steady_clock;

  void run();
  void serve(int socket);

  PlayedCard& card_;
  const std::uint16_t port_;
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  bool inserted_ = false;
  bool powered_ = false;
  bool ending_ = false;
  int socket_ = -1;
  Clock::time_point removed_at_{};
  std::thread thread_;
};

}  // namespace vezuz_izev::testing
