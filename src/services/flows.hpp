#pragma once

#include "services/requests.hpp"

// From a checked request to the signed document. `caller` has neither token nor description yet.
namespace vezuz_izev::services {

Task<Outcome<SignedDocument>> sign_xml(Caller caller, HttpHeaders headers, DocumentToSign document);
Task<Outcome<SignedDocument>> sign_pdf(Caller caller, HttpHeaders headers, DocumentToSign document);

}  // namespace vezuz_izev::services
