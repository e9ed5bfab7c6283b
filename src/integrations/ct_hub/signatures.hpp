#pragma once

#include "integrations/ct_hub/replies.hpp"
#include "signing/caller.hpp"

namespace vezuz_izev::ct_hub {

// The request and its document are checked before anybody is asked. Then up to three dialogs: the pairing,
// the choice among several certificates with that serial, and the PIN.
Task<Outcome<std::string>> handle_sign_xml(Caller caller, std::string body);

}  // namespace vezuz_izev::ct_hub
