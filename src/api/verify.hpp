#pragma once

#include "net/http.hpp"
#include "verification/verification.hpp"

namespace vezuz_izev::api {

// Judges a certificate for a page, or for a program, which sends no Origin.
Task<HttpResponse> handle_verify_certificate(HttpRequest request,
                                             std::shared_ptr<CertificateVerifier> verifier,
                                             Milliseconds time_limit);

}  // namespace vezuz_izev::api
