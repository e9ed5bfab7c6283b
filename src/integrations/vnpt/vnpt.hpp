#pragma once

#include "net/server.hpp"
#include "signing/service.hpp"

// The VNPT-CA plug-in, for any website and for local programs: certificates, SHA-1 and SHA-256 digests, PDF
// documents, lists of those, and a file that the person chooses. Only a local token signs.
namespace vezuz_izev {

inline constexpr std::uint16_t VNPT_PORT = 4433;

// What its listeners serve, over TLS.
ListenerRules vnpt_rules(std::shared_ptr<SigningService> service);

}  // namespace vezuz_izev
