#pragma once

#include "integrations/minvoice/jobs/signing_job.hpp"

// The commands that sign one document: a registration, a notice of erroneous invoices, a statement.
namespace vezuz_izev::minvoice {

struct DocumentKind {
  std::string_view command_name;
  ProfileChoice profile;
  std::string_view download_route;  // takes the document's UUID, then the tax code
  std::string_view upload_route;
  bool upload_has_request_id = false;
  bool is_for_buyer = false;  // who has no account with the service, and goes by a tax code
};

const DocumentKind* find_document_kind(std::string_view command_name);

// The request names one document, and for a buyer a valid tax code. Gives the reply to a success.
Task<Result<std::string>> run_minvoice_adapter(const DocumentKind& kind, MinvoiceJobRequest request);

}  // namespace vezuz_izev::minvoice
