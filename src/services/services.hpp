#pragma once

#include "net/server.hpp"
#include "signing/service.hpp"

// Signing for programs, in OASIS DSS-X 2.0 JSON: one document goes to POST /v1/sign and comes back signed.
// The two services are twins; `service_facts.hpp` has what tells them apart.
namespace vezuz_izev {

inline constexpr std::uint16_t PDF_SIGNER_PORT = 20001;
inline constexpr std::uint16_t XML_SIGNER_PORT = 20005;

ListenerRules pdf_signer_rules(std::shared_ptr<SigningService> service);  // PAdES, baseline B or T
ListenerRules xml_signer_rules(std::shared_ptr<SigningService> service);  // enveloped XAdES, baseline B

}  // namespace vezuz_izev
