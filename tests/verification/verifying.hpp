#pragma once

#include "tests/support/authority.hpp"
#include "tests/support/home.hpp"
#include "verification/verification.hpp"

namespace vezuz_izev::testing {

// A machine that trusts one root.
class Verifying : public HomeTest {
 protected:
  Verifying() { trust(root.pem()); }

  void trust(const std::string& roots) {
    write(home / "roots.pem", roots);
    verifier = load_trust_store({.bundle = home / "roots.pem"});
  }

  // The end entity first.
  CertificateVerification verify(const std::vector<Issued>& certificates, VerifyCertificateRequest request) {
    request.certificate = certificates.front().base64();
    for (const Issued& intermediate : std::span(certificates).subspan(1))
      request.intermediates.push_back(intermediate.base64());
    return Runtime().run(verify_certificate(std::move(request), verifier)).value();
  }

  const Issued root = Issued::root(authority("Root"));
  std::shared_ptr<CertificateVerifier> verifier;
};

}  // namespace vezuz_izev::testing
