#pragma once

#include "integrations/minvoice/hub/hub.hpp"
#include "signing/service.hpp"

namespace vezuz_izev::minvoice {

// Runs one command of the newer pages to its end and gives the reply. A command that is faulty is answered
// before the person, the token or the service hear of it.
Task<std::string> dispatch_minvoice_command(std::shared_ptr<SigningService> service, HubCall call);

}  // namespace vezuz_izev::minvoice
