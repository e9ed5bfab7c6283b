#pragma once

#include <functional>
#include <optional>
#include <string>

#include "document-signing/timestamp.hpp"
#include "foundation/certificate.hpp"
#include "foundation/crypto.hpp"
#include "foundation/result.hpp"

namespace vezuz_izev {

// In PDF units (1/72 inch) from the lower left corner of the page as the reader sees it.
struct PdfRectangle {
  double x = 0;
  double y = 0;
  double width = 0;
  double height = 0;
};

struct PdfSignatureOptions {
  std::optional<PdfRectangle> rectangle;  // absent: automatic placement in the page's lower right corner
  std::string field_name;  // printable, not empty; an empty field of that name is signed in its place
  std::string signer_name;
  std::string reason;
  std::string appearance_text;  // the first line of the visible signature
  std::optional<std::string> location;
  std::optional<std::uint32_t> page;  // from 1; absent: the last page
  UtcTime signing_time;
  std::size_t contents_reserve = 16384;  // bytes for the CMS structure: 64 to 16777216
  bool place_visible_rectangle = true;   // clear: without a rectangle of its own the signature is invisible
  bool pkcs7_detached = false;           // SubFilter adbe.pkcs7.detached in place of ETSI.CAdES.detached
};

// A document with its signature field and an empty space for the signature. The original bytes stand
// untouched at its beginning.
struct PreparedPdf {
  Bytes document;
  std::string field_name;     // as it stands in the document: a taken name gets a number
  std::uint32_t page_number;  // from 1

  UtcTime signing_time;
  bool pkcs7_detached;
  std::size_t contents_offset;  // of the "<" before the reserved digits
  std::size_t contents_length;  // with "<" and ">"
};

// `invalid_pdf` for what is no PDF, is damaged or encrypted, allows no further signature, or does not fit the
// options.
Result<PreparedPdf> prepare_pdf_signature(Bytes pdf, const PdfSignatureOptions& options);

// Answers the RSA PKCS#1 v1.5 signature of a SHA-256 digest. Called once.
using SignDigest = std::function<Result<Bytes>(const Sha256& digest)>;

// Fills the space: `pdf.document` is the signed document afterwards. With an authority the signature carries
// a timestamp, or the call fails. Errors of `sign` are passed on; `document_signing_failed` when its
// signature does not belong to the certificate or the structure does not fit the space. After an error the
// document stays unsigned.
Result<> sign_prepared_pdf(PreparedPdf& pdf, const Certificate& signer, const SignDigest& sign,
                           const TimestampAuthority* timestamps = nullptr);

// Whether the document shows a signature of `signer` that stands behind the first `original_size` bytes and
// covers everything but itself. For documents that come back from elsewhere.
bool pdf_is_signed_by(const Certificate& signer, ByteView pdf, std::size_t original_size);

}  // namespace vezuz_izev
