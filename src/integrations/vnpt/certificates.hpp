#pragma once

#include "dialect/dialect.hpp"
#include "integrations/vnpt/requests.hpp"

namespace vezuz_izev::vnpt {

// Pairs the website if need be. When no certificate has the serial, the person chooses among all.
Task<Result<SelectedCertificate>> select_vnpt_certificate(PageSession& page, std::string serial = "");

Task<Result<std::string>> carry_out(PageSession& page, CertificateObject command);
Task<Result<std::string>> carry_out(PageSession& page, CertificateList command);
Task<Result<std::string>> carry_out(PageSession& page, TokenReady command);

}  // namespace vezuz_izev::vnpt
