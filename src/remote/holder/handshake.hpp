#pragma once

#include "remote/holder/shared_tokens.hpp"
#include "remote/link.hpp"
#include "remote/wire/share_request.hpp"

// The holder's way to the requester, the first time and after a lost link.
namespace vezuz_izev::remote {

// What the handshake settled, and the counters that outlast a connection.
struct HolderGrant {
  std::string session_id;
  WallClock clock;  // for all that the two tell each other
  UnixSeconds expires_at = 0;
  std::vector<std::string> origins;
  Bytes approval_key;  // of operations and resumes
  std::uint64_t expected_sequence = 1;
  std::uint32_t remaining_signatures = 0;
};

// Trusts the link's certificate and nothing else.
Task<Result<Link>> connect_requester_wss(const RemoteSharingState& state, const Invitation& invitation);

// The prepared PINs are kept once the requester has proven itself, and before it hears a yes.
Task<Result<HolderGrant>> establish_session(const RemoteSharingState& state, const Invitation& invitation,
                                            PreparedShare prepared, Link& link);

Task<bool> resume_session(const RemoteSharingState& state, const Invitation& invitation,
                          const HolderGrant& grant, Link& link);

}  // namespace vezuz_izev::remote
