#pragma once

#include "remote/link.hpp"
#include "remote/wire/approval_key.hpp"
#include "remote/wire/share_request.hpp"

// How the requester receives its holder, the first time and after a lost link.
namespace vezuz_izev::remote {

// A link that has been made, and what stands behind it. All of it is new for every share.
struct IssuedShare {
  ShareRequestV1 request;
  std::string request_hash;
  Bytes connect_secret;
  ApprovalKey approval_key;
  SecretText temporary_pin;
  TlsIdentity identity;
  std::unique_ptr<TcpAcceptor> listener;
};

// What the handshake settled.
struct RequesterGrant {
  SessionAccepted accepted;
  ApprovalKey session_key;            // approves operations and resumes
  UnixSeconds holder_clock_lead = 0;  // 0 for a difference that the holder puts up with
  WallClock clock;                    // for all that the two tell each other
};

// Anybody on the LAN gets this far; the holder proves itself with its first message.
Task<Result<Link>> accept_holder_connection(ShareLimits limits, TlsIdentity identity,
                                            TcpConnection connection);

Task<Result<RequesterGrant>> answer_challenge(const RemoteSharingState& state, const IssuedShare& share,
                                              Link& link);

// Whoever came after a lost link, with what they said first.
struct Newcomer {
  Link link;
  HolderResume resume;
};

// Anybody on the network may come, and then say nothing. So newcomers are heard side by side, and the oldest
// of many makes room for the next.
Task<> hear_newcomers(const ShareLimits& limits, const IssuedShare& share,
                      std::shared_ptr<Channel<Newcomer>> heard);

// The sequence numbers that a returning holder may expect: two while an operation is unanswered, which it may
// or may not have taken.
struct ExpectedSequences {
  std::uint64_t lowest = 1;
  std::uint64_t highest = 1;
};

// False when this is not the session's holder, or its counters cannot be right.
Task<bool> answer_resume(const RemoteSharingState& state, const IssuedShare& share,
                         const RequesterGrant& grant, ExpectedSequences sequences, Newcomer& newcomer);

}  // namespace vezuz_izev::remote
