#pragma once

#include "net/server.hpp"
#include "signing/service.hpp"

// The EFY-eBHXH plug-in, for that one social-insurance portal: a certificate, an enveloped signature in an
// XML document, a signed PDF.
namespace vezuz_izev {

// What its listener serves, without TLS.
ListenerRules efy_com_vn_rules(std::shared_ptr<SigningService> service);

}  // namespace vezuz_izev
