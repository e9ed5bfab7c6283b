#pragma once

#include "net/connection.hpp"
#include "remote/holder/opened_links.hpp"
#include "remote/known_links.hpp"
#include "remote/requester/share_slot.hpp"
#include "remote/share_board.hpp"
#include "signing/service.hpp"

namespace vezuz_izev {

struct ShareLimits {
  SteadyClock clock = steady_time;                // of heartbeats and silence
  Milliseconds step = std::chrono::seconds(10);   // of connecting, and of a handshake
  Milliseconds proof = std::chrono::seconds(30);  // the requester's first answer
  Milliseconds heartbeat = std::chrono::seconds(15);
  Milliseconds silence = std::chrono::seconds(45);   // which ends the link
  Milliseconds absence = std::chrono::seconds(180);  // of the holder, for which a website waits
  // For which a website waits in all, even when the holder is heard: the people, and a large document's way.
  Milliseconds answer = std::chrono::minutes(10);
  Milliseconds answer_per_mebibyte = std::chrono::minutes(2);
  Milliseconds last_words = std::chrono::seconds(2);
  Milliseconds look_around = std::chrono::seconds(1);  // at the clock, the other machine and the tokens
  Milliseconds first_retry = std::chrono::seconds(1);  // the longest wait; it doubles with every attempt
  Milliseconds longest_retry = std::chrono::seconds(30);
};

// This machine's private IPv4 address that another one most probably reaches. Of the networks that are up,
// one with a way out comes first, since those of containers have none, and a VPN last.
std::optional<std::string> address_for_others();

// How the two machines find each other.
struct ShareNetwork {
  std::function<std::optional<std::string>()> own_address = address_for_others;
  std::function<Task<Result<TcpConnection>>(std::string host, std::uint16_t port, Milliseconds limit)> dial =
      TcpConnection::open;
};

// The steady time stands still while the machine sleeps; this one goes on.
SteadyTime time_since_boot();

// One for the process, shared by the window, the pairing endpoint and the sessions. Its clock is the
// service's.
struct RemoteSharingState {
  explicit RemoteSharingState(std::shared_ptr<SigningService> signing_service,
                              std::function<void()> wake_window = nullptr)
      : service(std::move(signing_service)), board(std::move(wake_window)) {}

  const std::shared_ptr<SigningService> service;
  SteadyClock passing_time = time_since_boot;
  ShareBoard board;
  remote::ShareTasks tasks;
  Event closing;  // ends every share of this machine
  remote::RequesterShareSlot active_share{board, tasks};
  remote::KnownLinks issued_links;  // this machine must not pair with itself
  remote::KnownLinks used_links;    // by a session, as they can be once
  remote::OpenedLinks opened_links;
  ShareLimits limits;
  ShareNetwork network;
};

}  // namespace vezuz_izev
