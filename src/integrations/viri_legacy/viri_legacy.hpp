#pragma once

#include "net/server.hpp"
#include "signing/service.hpp"

// The VIRI KYSO plug-in, for VIRI's own portals and its invoice pages: its version, a certificate, and up to
// 256 SHA-256 digests with one PIN.
namespace vezuz_izev {

// What its listener serves, without TLS.
ListenerRules viri_legacy_rules(std::shared_ptr<SigningService> service);

}  // namespace vezuz_izev
