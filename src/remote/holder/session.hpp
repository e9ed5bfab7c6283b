#pragma once

#include "remote/holder/shared_tokens.hpp"
#include "remote/sharing_state.hpp"
#include "remote/wire/share_request.hpp"

namespace vezuz_izev::remote {

// One share that the person has agreed to, from the first connection to its one `Ended`. Only a session that
// was accepted looks for its requester again.
Task<> run_holder_share_task(std::shared_ptr<RemoteSharingState> state, Invitation invitation,
                             PreparedShare prepared);

}  // namespace vezuz_izev::remote
