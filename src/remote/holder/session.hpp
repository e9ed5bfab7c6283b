#pragma once

#include "remote/holder/shared_tokens.hpp"
#include "remote/sharing_state.hpp"
#include "remote/wire/share_request.hpp"

namespace vezuz_izev::remote {

// One share that the person has agreed to, from the first connection on; gives the closing text. Only a
// session that was accepted looks for its requester again.
Task<std::string> run_holder_session(RemoteSharingState& state, const Invitation& invitation,
                                     PreparedShare prepared);

}  // namespace vezuz_izev::remote
