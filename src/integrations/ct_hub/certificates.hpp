#pragma once

#include "integrations/ct_hub/replies.hpp"
#include "signing/caller.hpp"

namespace vezuz_izev::ct_hub {

// Every certificate that may sign for the portal, shared ones too. The person is asked only to pair it.
Task<Outcome<std::string>> handle_get_cert(Caller caller, std::string ignored_body);

}  // namespace vezuz_izev::ct_hub
