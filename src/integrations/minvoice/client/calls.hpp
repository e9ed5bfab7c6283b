#pragma once

#include "integrations/minvoice/client/api_session.hpp"

// What the jobs ask of the service. No answer is read beyond its limit. The session must outlive a call.
namespace vezuz_izev::minvoice {

inline constexpr std::size_t MAX_INVOICE_XML_BYTES = 8 << 20;
inline constexpr std::size_t MAX_INVOICE_ZIP_BYTES = 64 << 20;

// The company's clock, as the service writes it.
Task<Result<std::string>> fetch_minvoice_tenant_time(const MinvoiceApiSession& session);

Task<Result<std::string>> fetch_invoice_serial(const MinvoiceApiSession& session, std::string invoice_id);

// An archive above the limit is cut off one byte past it, and is the caller's to refuse.
Task<Result<std::string>> download_invoice_zip(const MinvoiceApiSession& session,
                                               std::vector<std::string> invoice_ids, bool from_cash_register);

// The service would hand out again what it has cached. Nothing can be done if this fails.
Task<> delete_invoice_xml_cache(const MinvoiceApiSession& session, std::vector<std::string> invoice_ids);

// One document in UTF-8.
Task<Result<std::string>> download_signing_xml(const MinvoiceApiSession& session, std::string route);

struct InvoiceXmlFile {
  std::string name;  // without ".xml"
  std::string xml;
};

struct XmlUpload {
  std::string route;
  std::vector<InvoiceXmlFile> files;
  bool has_request_id = false;
  std::string_view when_unsent;  // the message of that failure
};

Task<Result<>> upload_signed_xml(const MinvoiceApiSession& session, XmlUpload upload);

}  // namespace vezuz_izev::minvoice
