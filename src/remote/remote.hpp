#pragma once

#include "net/server.hpp"
#include "remote/sharing_state.hpp"

// Signing with a token on another machine. The requester, which has none, makes a link and listens on the
// LAN; the holder opens the link, agrees, and connects out. `wire` is what the two say to each other,
// `holder` and `requester` are the two ends. The window follows both through `RemoteSharingState::board`.
namespace vezuz_izev {

// ---- The requester

// "ke-toan-01 · Linux": how the holder's person sees this machine.
std::string machine_display_name();

struct ShareableSite {
  std::string label;
  std::string origin_pattern;
};

// What a share can be asked for, in the order in which people are offered it.
std::vector<ShareableSite> shareable_sites();

struct ShareRequestInput {
  std::vector<std::string> origins;
  std::uint64_t duration_seconds = 0;
  std::uint32_t max_signatures = 0;
};

// From any thread, and returns at once; an earlier share is stopped. The share asks for a temporary PIN and
// then reports `LinkReady`, or `ShareFailed`, also for an input out of bounds. Fails here only while the
// pairing endpoint is not running.
Result<> start_share_request(const std::shared_ptr<RemoteSharingState>& state, ShareRequestInput input);

// ---- The holder

// Links name it, so no option moves it.
inline constexpr std::uint16_t PAIRING_PORT = 20002;

// GET /pair, where a link leads: asks the person, takes the tokens' PINs and starts the share.
ListenerRules pairing_rules(std::shared_ptr<RemoteSharingState> state);

// Held while the pairing endpoint listens. Only then can shares be asked for; letting go ends those of both
// roles.
class PairingReady {
 public:
  PairingReady(std::shared_ptr<RemoteSharingState> state, const asio::any_io_executor& executor);
  PairingReady(const PairingReady&) = delete;
  PairingReady& operator=(const PairingReady&) = delete;
  ~PairingReady();

 private:
  std::shared_ptr<RemoteSharingState> state_;
};

// Gives them a moment to tell the other machines.
Task<> shares_to_end(std::shared_ptr<RemoteSharingState> state);

}  // namespace vezuz_izev
