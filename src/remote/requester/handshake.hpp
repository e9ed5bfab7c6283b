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
};

// Anybody on the LAN gets this far; the holder proves itself with its first message.
Task<Result<Link>> accept_holder_connection(const RemoteSharingState& state, const IssuedShare& share,
                                            TcpConnection connection);

Task<Result<RequesterGrant>> answer_challenge(const RemoteSharingState& state, const IssuedShare& share,
                                              Link& link);

// The sequence numbers that a returning holder may expect: two while an operation is unanswered, which it may
// or may not have taken.
struct ExpectedSequences {
  std::uint64_t lowest = 1;
  std::uint64_t highest = 1;
};

// Nothing when this is not the session's holder, or its counters cannot be right.
Task<std::optional<SessionResumed>> answer_resume(const RemoteSharingState& state, const IssuedShare& share,
                                                  const RequesterGrant& grant, ExpectedSequences sequences,
                                                  Link& link);

}  // namespace vezuz_izev::remote
