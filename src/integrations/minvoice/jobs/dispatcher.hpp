#pragma once

#include "integrations/minvoice/hub/hub.hpp"
#include "integrations/minvoice/jobs/commands_at_work.hpp"

namespace vezuz_izev::minvoice {

// Runs one command of the newer pages to its end and gives the reply. A command that is faulty is answered
// before the person, the token or the service hear of it.
Task<HubAnswer> dispatch_minvoice_command(std::shared_ptr<SigningService> service,
                                          std::shared_ptr<CommandsAtWork> at_work, const HubCall& call);

}  // namespace vezuz_izev::minvoice
