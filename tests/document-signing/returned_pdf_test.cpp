#include <gtest/gtest.h>

#include "document-signing/document_signing.hpp"
#include "tests/support/identity.hpp"
#include "tests/support/sample_pdf.hpp"

// Documents that were signed elsewhere, by somebody who may say anything.
namespace vezuz_izev::testing {
namespace {

Bytes replaced(const Bytes& pdf, std::string_view text, std::string_view by) {
  std::string changed(as_text(pdf));
  changed.replace(changed.rfind(text), text.size(), by);
  return copy_bytes(as_bytes(changed));
}

// What the signer has put in place of `text` is signed too.
Bytes signed_by(const Identity& signer, Bytes pdf, bool is_detached = false, std::string_view text = "",
                std::string_view by = "") {
  const PdfSignatureOptions options{.field_name = "Signature1",
                                    .signer_name = "Công ty",
                                    .signing_time = system_time(),
                                    .pkcs7_detached = is_detached};
  PreparedPdf prepared = prepare_pdf_signature(std::move(pdf), options).value();
  prepared.document = replaced(prepared.document, text, by);
  sign_prepared_pdf(prepared, signer.certificate, [&](const Sha256& digest) -> Result<Bytes> {
    return signer.sign(DigestKind::sha256, digest);
  }).value();
  return std::move(prepared.document);
}

TEST(ReturnedPdf, is_signed_when_the_signer_covers_all_of_it) {
  const Identity signer = make_identity(), other = make_identity({}, 1);  // they differ in their keys alone
  const Bytes with_field =
      sample_pdf({.catalog_entries = "/AcroForm<</Fields[5 0 R]>>",
                  .more_objects = {"<</FT/Sig/T(Signature1)/Subtype/Widget/Rect[0 0 9 9]>>"}});
  for (const Bytes& original :
       {sample_pdf(), hybrid_pdf(), cairo_pdf(2), with_field, signed_by(other, sample_pdf())}) {
    for (const bool is_detached : {false, true})
      EXPECT_TRUE(
          pdf_is_signed_by(signer.certificate, signed_by(signer, original, is_detached), original.size()));
  }

  const Bytes original = sample_pdf();
  const Bytes pdf = signed_by(signer, original);
  const Bytes continued = joined({pdf, as_bytes("\n%")});
  const std::pair<const char*, Bytes> forgeries[] = {
      {"no PDF at all", copy_bytes(as_bytes("this is no PDF at all"))},
      {"unsigned", original},
      {"signed by a namesake", signed_by(other, original)},
      {"continued by a namesake", signed_by(other, pdf)},
      {"continued", continued},
      {"another range", signed_by(signer, original, false, "/ByteRange [0 ", "/ByteRange [1 ")},
      {"changed", replaced(pdf, "/Reason", "/reason")},
      {"in no field", signed_by(signer, original, false, "/FT /Sig", "/FT /Btn")},
  };
  for (const auto& [name, forgery] : forgeries)
    EXPECT_FALSE(pdf_is_signed_by(signer.certificate, forgery, original.size())) << name;
  EXPECT_FALSE(pdf_is_signed_by(signer.certificate, pdf, pdf.size())) << "what was sent came back";
}

}  // namespace
}  // namespace vezuz_izev::testing
