#pragma once

#include "net/connection.hpp"

namespace vezuz_izev {

struct SelfSignedServer {
  TlsIdentity identity;
  Bytes certificate;  // DER, for its clients' `PinnedServer`
};

// A new P-256 key that never leaves memory, and a certificate for `name` that is valid whatever a client's
// clock says.
Result<SelfSignedServer> make_self_signed_server(const std::string& name);

}  // namespace vezuz_izev
