#pragma once

#include "dialect/dialect.hpp"
#include "integrations/dvc/requests.hpp"

// Whatever is wrong with a document is found before the person is asked. Both flows give their reply's text.
namespace vezuz_izev::dvc {

Task<Result<SelectedCertificate>> select_certificate_exclusively(PageSession& page, std::string serial);

Task<Result<std::string>> sign_registration_xml(PageSession& page, SignRegistration command);

// The signed declaration takes the place of the file. A failure leaves the file as it was.
Task<Result<std::string>> sign_offline_xml(PageSession& page, SignDeclaration command);

}  // namespace vezuz_izev::dvc
