#pragma once

#include "remote/sharing_state.hpp"
#include "remote/wire/share_request.hpp"

namespace vezuz_izev::remote {

// Asks the person, takes the PINs that are not in memory and starts the share. Done when it has been started.
// The question goes with the browser that opened the link; what follows a yes goes on without it.
Task<Result<>> confirm_and_start_share(std::shared_ptr<RemoteSharingState> state, Invitation invitation,
                                       CancellationSignal& browser_gone);

}  // namespace vezuz_izev::remote
