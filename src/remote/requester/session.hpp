#pragma once

#include "remote/requester/handshake.hpp"

namespace vezuz_izev::remote {

// Lists the holder's tokens and signs through them until the session ends; gives the closing text. By then
// the tokens are gone and every request has its answer.
Task<std::string> run_requester_session(RemoteSharingState& state, ShareStopSignal stop,
                                        const IssuedShare& share, RequesterGrant grant, Link link);

}  // namespace vezuz_izev::remote
