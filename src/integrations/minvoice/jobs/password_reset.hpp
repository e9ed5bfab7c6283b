#pragma once

#include "integrations/minvoice/hub/hub.hpp"
#include "integrations/minvoice/jobs/commands_at_work.hpp"

namespace vezuz_izev::minvoice {

// The older pages' one command: a signature that shows who may reset a password. Gives the reply.
Task<HubAnswer> dispatch_legacy_command(std::shared_ptr<SigningService> service,
                                        std::shared_ptr<CommandsAtWork> at_work, const HubCall& call);

}  // namespace vezuz_izev::minvoice
