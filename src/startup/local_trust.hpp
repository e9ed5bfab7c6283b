#pragma once

#include "foundation/result.hpp"
#include "startup/tls_bundle.hpp"

// Makes the user's browsers accept the agent's TLS endpoints.
namespace vezuz_izev {

// The installation's certificate and key; nothing is read yet.
Result<LocalhostTlsPair> load_localhost_tls_pair();

// Has the installation's root certificate trusted by the user's browsers (NSS) and, where this process may
// write there, by the whole system. Runs `certutil`; quick when the certificate is trusted already.
Result<> install_local_root_ca(
    const std::filesystem::path& system_store = "/usr/local/share/ca-certificates");

// What the person can do about a failure of these two; a command in it can be run as it is written.
std::string local_trust_advice(const ServiceError& error);

}  // namespace vezuz_izev
