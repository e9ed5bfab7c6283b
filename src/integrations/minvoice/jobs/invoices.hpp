#pragma once

#include "integrations/minvoice/jobs/signing_job.hpp"

namespace vezuz_izev::minvoice {

// Up to 256 invoices: one archive down, one PIN, one form up. Gives the reply to a success.
Task<Result<std::string>> run_minvoice_signing_job(MinvoiceJobRequest request);

// "1C26MAA": an M in fifth place of at least seven, counted in UTF-16 units as the service counts.
bool is_cash_register_serial(std::string_view serial);

}  // namespace vezuz_izev::minvoice
