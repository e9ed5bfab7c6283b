#pragma once

#include "signing/caller.hpp"
#include "signing/certificate_choice.hpp"

namespace vezuz_izev::minvoice {

// Among the tokens of this machine. When none has the requested serial, the person chooses among all. Every
// failure has the code "certificate_selection_failed".
Task<Result<SelectedCertificate>> select_minvoice_certificate(Caller caller, std::string requested_serial);

// The reply that tells a page about the chosen certificate.
Task<Result<std::string>> handle_token_info(Caller caller);

}  // namespace vezuz_izev::minvoice
