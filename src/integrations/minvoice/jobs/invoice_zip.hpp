#pragma once

#include "integrations/minvoice/client/calls.hpp"

namespace vezuz_izev::minvoice {

// Exactly the requested invoices, in the archive's order, each named by its UUID in lower case. Folders and
// other kinds of files are passed over. Nothing is written to disk. Blocks.
Result<std::vector<InvoiceXmlFile>> extract_invoice_zip(std::string_view zip,
                                                        const std::vector<std::string>& requested_ids);

}  // namespace vezuz_izev::minvoice
