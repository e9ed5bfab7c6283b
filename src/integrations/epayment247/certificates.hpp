#pragma once

#include "dialect/dialect.hpp"

namespace vezuz_izev::epayment247 {

struct EpaymentCertificate {
  SelectedCertificate selected;
  Certificate x509;  // with an RSA key, and dates that can be read
};

// Pairs the website if need be. When no certificate has the serial, the person chooses among all.
Task<Result<EpaymentCertificate>> select_epayment247_certificate(PageSession& page, std::string serial);

// What a page is told of it. Its dates are in this machine's time zone.
std::string epayment247_certificate_json(const EpaymentCertificate& certificate);

}  // namespace vezuz_izev::epayment247
