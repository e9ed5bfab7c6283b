#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>

#include "document-signing/document_signing.hpp"
#include "foundation/encoding.hpp"
#include "tests/support/identity.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/sample_pdf.hpp"
#include "tests/support/workbench.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

const Identity& signer() {
  static const Identity identity = make_identity();
  return identity;
}

PdfSignatureOptions default_options() {
  return {.field_name = "Signature1",
          .signer_name = "Nguyễn Thị Ánh Tuyết",
          .reason = "Digitally signed by Nguyễn Thị Ánh Tuyết",
          .appearance_text = "DIGITALLY SIGNED",
          .signing_time = *parse_rfc3339("2026-03-01T08:15:00Z")};
}

Result<Bytes> sign_digest(const Sha256& digest) {
  return signer().sign(DigestKind::sha256, digest);
}

PreparedPdf sign(Bytes pdf, const PdfSignatureOptions& options = default_options()) {
  auto prepared = prepare_pdf_signature(std::move(pdf), options);
  if (!prepared) throw std::runtime_error(prepared.error().message);
  const auto signed_pdf = sign_prepared_pdf(*prepared, signer().certificate, sign_digest);
  if (!signed_pdf) throw std::runtime_error(signed_pdf.error().message);
  return std::move(*prepared);
}

// The document stays on the bench for a closer look.
void expect_accepted(const Workbench& bench, const Bytes& pdf) {
  bench.write("signed.pdf", pdf);
  EXPECT_TRUE(pdf_verifiers_accept(pdf));
}

TEST(PdfSigning, verifiers_accept_documents_of_many_makers) {
  const Workbench bench;
  const auto made_by = [&](const std::string& command) {
    const auto outcome = bench.run(command);
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    return bench.read("made.pdf");
  };
  Bytes without_last_line_end = sample_pdf();
  without_last_line_end.pop_back();
  Bytes with_line_in_front = sample_pdf();
  const std::string_view line = "\r\n\r\n";
  with_line_in_front.insert(with_line_in_front.begin(), line.begin(), line.end());
  Bytes noise(25 << 20);
  random_bytes(noise);
  const std::string image = fmt::format("<</Length {}>>stream\n{}\nendstream", noise.size(), as_text(noise));

  std::vector<std::pair<std::string, Bytes>> documents{
      {"1000 pages", cairo_pdf(1000)},
      {"browser",
       made_by("echo '<p>Hóa đơn số 123</p>' >page.html && HOME=$PWD chromium --headless --no-sandbox "
               "--disable-gpu --user-data-dir=$PWD/chromium --print-to-pdf=made.pdf page.html")},
  };
  for (const auto& [name, original] : std::vector(documents)) {
    bench.write("original.pdf", original);
    for (const std::string form :
         {"--object-streams=generate", "--linearize", "--linearize --object-streams=generate"})
      documents.emplace_back(name + ' ' + form, made_by("qpdf " + form + " original.pdf made.pdf"));
  }
  documents.emplace_back("joined", made_by("pdfunite original.pdf original.pdf made.pdf"));
  documents.emplace_back("plain table", sample_pdf());
  documents.emplace_back("table and stream", hybrid_pdf());
  documents.emplace_back("no line end at the end", without_last_line_end);
  documents.emplace_back("lines before the header", with_line_in_front);
  documents.emplace_back("25 MiB", sample_pdf({.more_objects = {image}}));

  for (const auto& [name, original] : documents) {
    SCOPED_TRACE(name);
    const PreparedPdf pdf = sign(original);
    EXPECT_TRUE(std::ranges::equal(original, ByteView(pdf.document).first(original.size())));
    EXPECT_EQ(pdf.field_name, "Signature1");
    EXPECT_EQ(pdf.page_number, name.starts_with("1000 pages") ? 1000U : name == "joined" ? 2U : 1U);
    expect_accepted(bench, pdf.document);
  }
}

struct StreamSection {
  int last_flush = Z_FINISH;  // how its writer ended the data
  std::size_t cut_off = 0;    // bytes of that end
  std::string more_entries;   // behind those of the objects in the file
};

// With a cross-reference stream in place of the table.
Bytes with_stream_section(const Bytes& pdf, const StreamSection& section) {
  std::string text(as_text(pdf)), entries(6, '\0');
  text.resize(text.find("\nxref") + 1);
  std::size_t objects = 1;
  for (std::size_t at = 0; (at = text.find(fmt::format("\n{} 0 obj", objects), at)) != text.npos; ++objects)
    entries += {1, 0, static_cast<char>((at + 1) >> 8), static_cast<char>(at + 1), 0, 0};
  entries += section.more_entries;

  std::string packed(1000, '\0');
  z_stream stream{};
  deflateInit(&stream, Z_DEFAULT_COMPRESSION);
  stream.next_in = reinterpret_cast<Bytef*>(entries.data());
  stream.avail_in = static_cast<uInt>(entries.size());
  stream.next_out = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_out = static_cast<uInt>(packed.size());
  deflate(&stream, section.last_flush);
  packed.resize(stream.total_out - section.cut_off);
  deflateEnd(&stream);

  const std::size_t listed = entries.size() / 6;
  text += fmt::format(
      "{0} 0 obj<</Type/XRef/W[1 3 2]/Index[0 {0}]/Size {1}/Root 1 0 R/Filter/FlateDecode/Length "
      "{2}>>stream\n{3}\nendstream endobj\nstartxref\n{4}\n%%EOF\n",
      listed, listed + 1, packed.size(), packed, text.size());
  return copy_bytes(as_bytes(text));
}

TEST(PdfSigning, bears_the_flaws_that_every_viewer_bears) {
  const Workbench bench;
  Bytes padded = sample_pdf();
  padded.resize(padded.size() + 5000);
  // As long as the header that it moves back, so that the offsets count it.
  std::string with_counted_prefix(
      as_text(pdf_of({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
                      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]>>"})));
  with_counted_prefix.replace(0, 9, "ab\n%PDF-\n");

  Bytes with_wrong_checksum = with_stream_section(sample_pdf(), {});
  with_wrong_checksum[as_text(with_wrong_checksum).rfind("\nendstream") - 1] ^= 1;

  for (const Bytes& original :
       {with_wrong_checksum, with_stream_section(sample_pdf(), {.cut_off = 4}),  // without one
        with_stream_section(sample_pdf(), {.last_flush = Z_SYNC_FLUSH}), padded,
        copy_bytes(as_bytes(with_counted_prefix))}) {
    const Bytes pdf = sign(original).document;
    bench.write("signed.pdf", pdf);
    EXPECT_THAT(bench.run("pdfsig -nocert signed.pdf").output, HasSubstr("Signature is Valid"));
    EXPECT_THAT(bench.run("pdftotext signed.pdf -").output, HasSubstr("DIGITALLY SIGNED"));
    EXPECT_TRUE(openssl_accepts_pdf(pdf));
  }
  EXPECT_FALSE(prepare_pdf_signature(with_stream_section(sample_pdf(), {.cut_off = 8}), default_options()));
}

// The page's annotations are the 65,537th object in object 5, and the index of that has 16 bits.
TEST(PdfSigning, finds_an_object_whose_index_has_wrapped_round) {
  std::string members;
  for (int i = 0; i < 1 << 16; ++i) members += "9 0 ";
  members += "6 0 []";
  const std::string packed = fmt::format("<</Type/ObjStm/N 65537/First {}/Length {}>>stream\n{}\nendstream",
                                         members.size() - 2, members.size(), members);
  const Bytes pdf =
      sample_pdf({.page_entries = "/MediaBox[0 0 595 842]/Annots 6 0 R", .more_objects = {packed}});
  const Workbench bench;
  expect_accepted(bench, sign(with_stream_section(pdf, {.more_entries = {2, 0, 0, 5, 0, 0}})).document);
}

TEST(PdfSigning, a_filled_form_says_what_it_said_before) {
  const Workbench bench;
  const auto text_of = [&](const Bytes& pdf) {
    bench.write("form.pdf", pdf);
    return bench.run("pdftotext -q form.pdf -").output;
  };
  // On the first of two pages. The stamp goes on the second.
  const auto form = [](const std::string& fields, const std::string& widget,
                       const std::string& page = "/Annots[5 0 R]") {
    const std::string fonts = "<</Font<</F 9 0 R>>>>",
                      drawn = "<</Subtype/Form/BBox[0 0 90 20]/Resources" + fonts;
    return pdf_of({"<</Pages 2 0 R/AcroForm<</NeedAppearances true/DA(/F 9 Tf)/DR" + fonts + "/Fields[" +
                       fields + "]>>>>",
                   "<</Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 595 842]>>",
                   "<</Type/Page/Parent 2 0 R" + page + ">>", "<</Type/Page/Parent 2 0 R>>",
                   "<<" + widget + "/Type/Annot/Subtype/Widget/Rect[9 700 99 720]>>",
                   drawn + "/Length 0>>stream\n\nendstream",
                   drawn + "/Length 32>>stream\nBT /F 9 Tf 2 5 Td (1111) Tj ET  \nendstream",
                   "<</FT/Tx/T(a)/V(9000000)/Kids[5 0 R]>>",
                   "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>", "[5 0 R]"});
  };
  const std::string outdated = "/FT/Tx/T(a)/V(9000000)/AP<</N 7 0 R>>";
  for (const Bytes& original : {
           form("5 0 R", "/FT/Tx/T(a)/V(9000000)"),
           form("5 0 R", "/FT/Tx/T(a)/V(9000000)/AP<</N 6 0 R>>"),  // empty, as office programs write it
           form("5 0 R", outdated),
           form("", outdated),  // viewers find it on the page
           form("8 0 R", "/Parent 8 0 R/AP<</N 7 0 R>>"),
           // Viewers pass over what is no entry, and repair the table.
           form("5 0 R", "/Q 0 0" + outdated),
           form("5 0 R", outdated, "/Q 0 0/Annots[5 0 R]"),
           with_lost_object(form("5 0 R", outdated, "/Annots 10 0 R"), 10),
           with_lost_object(form("5 0 R", outdated), 5),
       }) {
    const std::string before = text_of(original);
    EXPECT_THAT(before, HasSubstr("9000000")) << as_text(original);
    EXPECT_EQ(text_of(sign(original).document), before) << as_text(original);
  }
  EXPECT_THAT(text_of(sign(form("5 0 R", "/FT/Sig/T(a)")).document), HasSubstr("DIGITALLY SIGNED"));
}

TEST(PdfSigning, takes_neither_a_declared_number_nor_an_empty_node) {
  const Workbench bench;
  std::string text(as_text(
      pdf_of({"<</Type/Catalog/Pages 2 0 R/Metadata 5 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R 4 0 R]>>",
              "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]>>", "<</Type/Pages/Count 0>>"})));
  text.replace(text.find("/Size 5"), 7, "/Size 9");
  const PreparedPdf pdf = sign(copy_bytes(as_bytes(text)));
  EXPECT_EQ(pdf.page_number, 1U);
  bench.write("signed.pdf", pdf.document);
  EXPECT_THAT(bench.run("qpdf --no-warn --show-object=5 signed.pdf").output, HasSubstr("null"));
  EXPECT_TRUE(as_text(pdf.document).contains("/CIDToGIDMap /Identity"));
}

TEST(PdfSigning, earlier_signatures_stay_valid) {
  const Workbench bench;
  const PreparedPdf first = sign(sample_pdf());
  const PreparedPdf second = sign(first.document);
  PdfSignatureOptions efy = default_options();
  efy.rectangle = PdfRectangle{20, 0, 210, 35};
  efy.pkcs7_detached = true;
  efy.reason = "";
  const PreparedPdf third = sign(second.document, efy);
  EXPECT_EQ(second.field_name, "Signature2");
  EXPECT_EQ(third.field_name, "Signature3");

  EXPECT_TRUE(openssl_accepts_pdf(third.document));
  bench.write("signed.pdf", third.document);
  EXPECT_EQ(bench.run("qpdf --check signed.pdf").status, 0);
  const std::string report = bench.run("pdfsig -nocert signed.pdf").output;
  EXPECT_EQ(bench.run("pdfsig -nocert signed.pdf | grep -c 'is Valid'").output, "3\n") << report;
  EXPECT_THAT(report, AllOf(HasSubstr("ETSI.CAdES.detached"), HasSubstr("adbe.pkcs7.detached")));
  EXPECT_THAT(bench.run("qpdf --json signed.pdf").output, HasSubstr(R"("/Reason": "u:")"));
}

// Where words stand on the page as it is shown, from its upper left corner.
struct Word {
  double left, top, right, bottom;
};

Word find_word(const std::string& boxes, const std::string& text) {
  const std::size_t found = boxes.find('>' + text + '<');
  const std::size_t start = boxes.rfind("<word", found);
  Word word{};
  if (found == boxes.npos ||
      std::sscanf(boxes.c_str() + start, R"(<word xMin="%lf" yMin="%lf" xMax="%lf" yMax="%lf">)", &word.left,
                  &word.top, &word.right, &word.bottom) != 4)
    throw std::runtime_error("no word " + text + " in " + boxes);
  return word;
}

TEST(PdfSigning, the_reader_sees_an_upright_stamp_in_the_lower_right_corner) {
  const Workbench bench;
  for (const auto& [entries, width, height] : {
           std::tuple{"/MediaBox[0 0 595 842]", 595, 842},
           {"/MediaBox[0 0 595 842]/Rotate 90", 842, 595},
           {"/MediaBox[0 0 595 842]/Rotate 180", 595, 842},
           {"/MediaBox[0 0 595 842]/Rotate -90", 842, 595},
           {"/MediaBox[0 0 595 842]/CropBox[100 200 500 600]", 400, 400},
           {"/MediaBox[-300 842 295 0]/CropBox[-200 100 100 600]/Rotate 270", 500, 300},
       }) {
    SCOPED_TRACE(entries);
    bench.write("signed.pdf", sign(sample_pdf({.page_entries = entries})).document);
    const std::string boxes = bench.run("pdftotext -cropbox -bbox signed.pdf -").output;
    const Word first = find_word(boxes, "DIGITALLY"), name = find_word(boxes, "Nguyễn"),
               next = find_word(boxes, "Thị");
    EXPECT_GT(first.left, width - 230);
    EXPECT_GT(first.top, height - 80);
    EXPECT_LT(next.right, width);
    EXPECT_LT(name.bottom, height);
    EXPECT_LT(name.right, next.left);
    EXPECT_LT(first.bottom, name.bottom);
  }
}

TEST(PdfSigning, stamps_do_not_cover_each_other) {
  const Workbench bench;
  for (const auto& rectangle : {std::optional<PdfRectangle>(), std::optional(PdfRectangle{20, 0, 210, 35})}) {
    PdfSignatureOptions options = default_options();
    options.rectangle = rectangle;
    options.appearance_text = "FIRST";
    const PreparedPdf first = sign(sample_pdf(), options);
    options.appearance_text = "SECOND";
    bench.write("signed.pdf", sign(first.document, options).document);
    const std::string boxes = bench.run("pdftotext -bbox signed.pdf -").output;
    const Word lower = find_word(boxes, "FIRST"), upper = find_word(boxes, "SECOND");
    EXPECT_NEAR(lower.left, upper.left, 0.1);
    EXPECT_LT(upper.top, lower.top - (rectangle ? 35 : 52));
  }
}

TEST(PdfSigning, manual_placement_leaves_no_stamp) {
  const Workbench bench;
  PdfSignatureOptions options = default_options();
  options.place_visible_rectangle = false;
  const PreparedPdf pdf = sign(sample_pdf(), options);
  expect_accepted(bench, pdf.document);
  EXPECT_THAT(bench.run("pdftotext signed.pdf -").output, Not(HasSubstr("SIGNED")));
}

TEST(PdfSigning, an_empty_field_of_the_document_is_signed_where_it_stands) {
  const Workbench bench;
  const Bytes form = sample_pdf({
      .pages = 2,
      .page_entries = "/MediaBox[0 0 595 842]/Annots 6 0 R",
      .catalog_entries = "/AcroForm<</Fields[7 0 R]>>",
      .more_objects = {"[7 0 R]", "<</Type/Annot/Subtype/Widget/FT/Sig/T(Director)/Rect[300 700 500 750]>>"},
  });
  PdfSignatureOptions options = default_options();
  options.field_name = "Director";
  options.place_visible_rectangle = false;
  const PreparedPdf pdf = sign(form, options);
  EXPECT_EQ(pdf.field_name, "Director");
  EXPECT_EQ(pdf.page_number, 1U);
  expect_accepted(bench, pdf.document);
  const Word title = find_word(bench.run("pdftotext -bbox signed.pdf -").output, "DIGITALLY");
  EXPECT_TRUE(title.left > 300 && title.right < 500 && title.top > 842 - 750 && title.bottom < 842 - 700);

  options.field_name = "Accountant";
  EXPECT_EQ(sign(pdf.document, options).page_number, 2U);
}

TEST(PdfSigning, field_names_are_kept_apart) {
  const auto field = [](const std::string& name, const std::string& more) {
    return "<</Subtype/Widget/FT/Sig/T" + name + more + ">>";
  };
  const Bytes form = sample_pdf({
      .catalog_entries = "/AcroForm<</Fields[5 0 R 6 0 R 7 0 R 8 0 R]>>",
      .more_objects = {field("(Signature1)", "/V 9 0 R"), field("(Signature\\062)", "/V 9 0 R"),
                       field("(request-2024)", "/V 9 0 R"), field("<FEFF004B00FD>", "/V 9 0 R"),
                       "<</Type/Sig>>"},
  });
  for (const auto& [wanted, given] : {std::pair{"Signature1", "Signature3"},
                                      {"Signature9", "Signature9"},
                                      {"request-2024", "request-2024_2"},
                                      {"Ký", "Ký_2"},
                                      {"a.b", "a_b"},
                                      {"(1) \\ >>", "(1) \\ >>"}}) {
    PdfSignatureOptions options = default_options();
    options.field_name = wanted;
    const auto pdf = prepare_pdf_signature(form, options);
    ASSERT_TRUE(pdf) << wanted << ": " << pdf.error().message;
    EXPECT_EQ(pdf->field_name, given);
    EXPECT_EQ(prepare_pdf_signature(pdf->document, options)->field_name == given, false)
        << "the name is not in the form";
  }
}

TEST(PdfSigning, texts_from_outside_stay_texts) {
  const Workbench bench;
  PdfSignatureOptions options = default_options();
  options.signer_name = "An) /Evil (true\\";
  options.reason = "Ký <duyệt> )>> 𝄞";
  options.location = "Hà Nội";
  const PreparedPdf pdf = sign(sample_pdf(), options);
  expect_accepted(bench, pdf.document);
  const std::string objects = bench.run("qpdf --json signed.pdf").output;
  for (const std::string entry : {R"("/Name": "u:An) /Evil (true\\")", R"("/Reason": "u:Ký <duyệt> )>> 𝄞")",
                                  R"("/Location": "u:Hà Nội")", R"("/M": "u:D:20260301081500+00'00'")",
                                  R"("/SubFilter": "/ETSI.CAdES.detached")"})
    EXPECT_THAT(objects, HasSubstr(entry));
  EXPECT_THAT(bench.run("pdftotext signed.pdf -").output,
              AllOf(HasSubstr(options.signer_name), HasSubstr("Ký <duyệt>")));
}

TEST(PdfSigning, a_failed_signature_leaves_the_document_unsigned) {
  const auto error_of = [](const SignDigest& sign, std::size_t reserve) {
    PdfSignatureOptions options = default_options();
    options.contents_reserve = reserve;
    PreparedPdf pdf = prepare_pdf_signature(sample_pdf(), options).value();
    const Bytes before = pdf.document;
    const auto result = sign_prepared_pdf(pdf, signer().certificate, sign);
    EXPECT_EQ(pdf.document, before);
    return result ? "none" : result.error().code + ": " + result.error().message;
  };
  const SignDigest wrong_pin = [](const Sha256&) -> Result<Bytes> {
    return failure("pin_incorrect", "wrong PIN");
  };
  const SignDigest other_key = [](const Sha256& digest) -> Result<Bytes> {
    return make_identity({}, 1).sign(DigestKind::sha256, digest);
  };
  EXPECT_EQ(error_of(wrong_pin, 16384), "pin_incorrect: wrong PIN");
  EXPECT_THAT(error_of(other_key, 16384),
              HasSubstr("document_signing_failed: the token's signature does not match"));
  EXPECT_THAT(error_of(sign_digest, 64), HasSubstr("but the document reserves 64"));
}

}  // namespace
}  // namespace vezuz_izev::testing
