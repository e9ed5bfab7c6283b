#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include <ctime>
#include <random>

#include "document-signing/pdf.hpp"
#include "foundation/wanted_work.hpp"
#include "tests/support/sample_pdf.hpp"
#include "tests/support/workbench.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::HasSubstr;

// Seconds of processor time, which other programs do not lengthen. Optimised code needs less than one, but
// this may be a build with checks.
constexpr double PATIENCE = 20;

double processor_seconds() {
  return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

PdfSignatureOptions options() {
  return {.field_name = "Signature1",
          .signer_name = "An",
          .appearance_text = "SIGNED",
          .signing_time = system_time()};
}

Bytes replaced(Bytes pdf, std::string_view what, std::string_view with) {
  std::string text(as_text(pdf));
  text.replace(text.find(what), what.size(), with);
  return copy_bytes(as_bytes(text));
}

// A few hundred kilobytes that unpack to as many megabytes, where the document keeps its objects.
Bytes bomb() {
  const std::string zeros(100 << 20, '0');
  std::string packed(compressBound(zeros.size()), '\0');
  uLongf size = packed.size();
  compress2(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(zeros.data()),
            zeros.size(), 1);
  packed.resize(size);
  return copy_bytes(
      as_bytes(fmt::format("%PDF-1.5\n1 0 obj<</Type/XRef/W[1 2 1]/Size 200/Root 1 0 "
                           "R/Filter/FlateDecode/Length {}>>stream\n{}\nendstream "
                           "endobj\nstartxref\n9\n%%EOF\n",
                           size, packed)));
}

// The form lies in a stream that unpacks to more than is read.
Bytes form_in_a_bomb() {
  std::string text(as_text(bomb()));
  const std::string_view packed = std::string_view(text).substr(text.find("<</Type/XRef"));
  const std::string stream(
      packed.substr(packed.find("/Filter"), packed.find("endobj") - packed.find("/Filter")));
  text = "%PDF-1.5\n";
  std::string entries(4, '\0');
  for (const std::string& object :
       {std::string("<</Pages 2 0 R/AcroForm 6 0 R>>"), std::string("<</Kids[3 0 R]>>"),
        std::string("<</Type/Page>>"), "<</Type/ObjStm/N 1/First 4" + stream}) {
    entries += {1, static_cast<char>(text.size() >> 8), static_cast<char>(text.size()), 0};
    text += fmt::format("{} 0 obj{}endobj\n", entries.size() / 4 - 1, object);
  }
  entries += std::string(4, '\0') + std::string{2, 0, 4, 0};
  return copy_bytes(as_bytes(text + fmt::format("5 0 obj<</Type/XRef/W[1 2 1]/Size 7/Root 1 0 R/Length {}>>"
                                                "stream\n{}\nendstream endobj\nstartxref\n{}\n%%EOF\n",
                                                entries.size(), entries, text.size())));
}

// Every object holds all that follow it.
Bytes nested_objects() {
  constexpr int COUNT = 2'000;
  std::string text = "%PDF-1.4\n", table = fmt::format("xref\n0 {}\n0000000000 65535 f \n", COUNT + 1);
  for (int i = 1; i <= COUNT; ++i) {
    table += fmt::format("{:010} 00000 n \n", text.size());
    text += fmt::format("{} 0 obj <</Type/Pages/Pages 1 0 R/Kids[{} 0 R]/X <<\n", i, i + 1);
  }
  for (int i = 0; i < COUNT; ++i) text += ">>>>";
  text += fmt::format("\n{}trailer<</Size {}/Root 1 0 R>>\nstartxref\n{}\n%%EOF\n", table, COUNT + 1,
                      text.size() + 1);
  return copy_bytes(as_bytes(text));
}

// One page, listed again and again, that is long only behind its value.
Bytes page_with_a_long_tail(const std::string& tail) {
  std::string kids;
  for (int i = 0; i < 32'000; ++i) kids += "3 0 R ";
  return pdf_of({"<</Pages 2 0 R>>", "<</Kids[" + kids + "]>>", "<</Type/Page>>" + tail});
}

TEST(RefusedPdf, is_named_and_costs_a_moment) {
  const Workbench bench;
  bench.write("plain.pdf", sample_pdf());
  ASSERT_EQ(bench.run("qpdf --encrypt '' owner 256 -- plain.pdf encrypted.pdf").status, 0);
  const Bytes certified = sample_pdf({
      .catalog_entries = "/Perms<</DocMDP 5 0 R>>",
      .more_objects = {"<</Type/Sig/Reference[<</TransformMethod/DocMDP/TransformParams<</P 1>>>>]>>"},
  });
  const Bytes locked = sample_pdf({
      .catalog_entries = "/AcroForm<</Fields[5 0 R]>>",
      .more_objects = {"<</FT/Sig/T(A)/V<</Type/Sig>>/Lock<</Action/All/P 1>>>>"},
  });
  Bytes cut_off = sample_pdf({.pages = 100});
  cut_off.resize(cut_off.size() / 2);
  Bytes later_version_cut_off = sample_pdf();
  append_bytes(later_version_cut_off, as_bytes("4 0 obj\n<</Length 9000>>stream\n" + std::string(2000, 'x')));
  std::string references;
  for (int i = 0; i < 100; ++i) references += "6 0 R ";
  const Bytes annotations_behind_the_limit =
      sample_pdf({.page_entries = "/Annots 5 0 R",
                  .more_objects = {'[' + references + ']', "<<>>" + std::string(1 << 20, ' ')}});
  const std::string deep = std::string(2 << 20, '[') + std::string(2 << 20, ']');

  for (const auto& [pdf, message] : {
           std::pair{Bytes{}, "not a PDF document"},
           {copy_bytes(as_bytes("<html>")), "not a PDF document"},
           {copy_bytes(as_bytes("%PDF-")), "its end is missing"},
           {cut_off, "its end is missing"},
           {bench.read("encrypted.pdf"), "encrypted"},
           {certified, "certified or locked"},
           {locked, "certified or locked"},
           {replaced(sample_pdf(), "xref\n0 5", "xref\n0 1000000000"), "cross-reference table"},
           {replaced(sample_pdf(), "xref\n0 5", "xref\n2000000000 5"), "cross-reference table"},
           {pdf_of({"<<>>"}, "/Prev 29"), "cross-reference table"},
           {bomb(), "cross-reference table"},
           {form_in_a_bomb(), "too complex"},
           {replaced(sample_pdf(), "/Kids[4 0 R ]", "/Kids[2 0 R ]"), "page tree"},
           {replaced(sample_pdf(), "/Kids[4 0 R ]", "/Kids[9 0 R ]"), "page tree"},
           {replaced(sample_pdf(), "/Pages 2 0 R", "/Pages 3 0 X"), "page tree"},
           {sample_pdf({.pages = 0}), "page tree"},
           {nested_objects(), "page tree"},
           {page_with_a_long_tail(std::string(200'000, ' ')), "page tree"},
           {page_with_a_long_tail('(' + std::string(200'000, 'x')), "page tree"},
           {sample_pdf({.page_entries = "/Rotate 0 0/Contents 3 0 R"}), "a dictionary that signing changes"},
           {sample_pdf({.catalog_entries = "/Lang(vi) 1/Outlines 3 0 R"}),
            "a dictionary that signing changes"},
           {sample_pdf({.catalog_entries = "/AcroForm<</Q 0 0/Fields[3 0 R]>>"}),
            "a dictionary that signing changes"},
           {sample_pdf({.page_entries = std::string(1 << 20, '/')}), "a dictionary that signing changes"},
           {sample_pdf({.page_entries = "/A[<<]/B 1>>"}), "page tree"},
           {annotations_behind_the_limit, "too complex"},
           {later_version_cut_off, "its end is missing"},
           {pdf_of({"<</Pages " + deep + ">>"}), "page tree"},
       }) {
    const double start = processor_seconds();
    const auto prepared = prepare_pdf_signature(pdf, options());
    EXPECT_LT(processor_seconds() - start, PATIENCE) << message;
    ASSERT_FALSE(prepared) << message;
    EXPECT_EQ(prepared.error().code, "invalid_pdf");
    EXPECT_THAT(prepared.error().message, HasSubstr(message));
  }
}

// Viewers that repair a damaged document, or go on where we stop, show a note that signing would take away.
TEST(RefusedPdf, what_signing_would_hide) {
  const auto refusal = [](const Bytes& pdf) {
    const auto prepared = prepare_pdf_signature(pdf, options());
    return prepared ? "signed" : prepared.error().message;
  };
  // The note is listed by object 5, as a page's annotations or a form's fields.
  const auto document = [](const std::string& annotations, const std::string& form) {
    return sample_pdf({.page_entries = annotations,
                       .catalog_entries = form,
                       .more_objects = {"[6 0 R]", "<</Subtype/FreeText/Rect[9 9 99 99]/Contents(VOID)>>",
                                        "<</Fields 5 0 R>>"}});
  };
  const Bytes annotated = document("/Annots 5 0 R", ""), with_form = document("", "/AcroForm 7 0 R");
  for (const Bytes& pdf :
       {with_lost_object(annotated, 5), with_lost_object(with_form, 5), with_lost_object(with_form, 7),
        document("/Annots[]/Annots 5 0 R", ""), document("/Annots 5 0 R/#41nnots[]", ""),
        document("", "/AcroForm 7 0 R/AcroForm<<>>"), document("", "/AcroForm<</Fields[]/Fields 5 0 R>>"),
        document("/Annots 6 0 R", ""), replaced(annotated, "5 0 obj", "5 1 obj")})
    EXPECT_THAT(refusal(pdf), HasSubstr("a dictionary that signing changes")) << as_text(pdf);
  EXPECT_EQ(
      refusal(with_lost_object(
          pdf_of({"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>", "<</Type/Page>>", "<</V 1>>"}, "/Encrypt 4 0 R"),
          4)),
      "PDF is encrypted and cannot be signed");

  EXPECT_EQ(refusal(annotated), "signed");
  EXPECT_EQ(refusal(document("/Annots 99 0 R", "/AcroForm 0 0 R")), "signed") << "there is nothing to lose";
}

TEST(RefusedPdf, not_for_a_page_that_is_full_of_signatures) {
  std::string annotations;
  for (int i = 0; i < 100'000; ++i) annotations += "<</FT/Sig/Rect[0 0 1 1]>>";
  annotations += "<</FT/Sig/Rect[0 -1000000 600 1000000]>>";
  const Bytes pdf =
      sample_pdf({.page_entries = "/MediaBox[0 -1000000 600 1000000]/Annots[" + annotations + "]"});
  const double start = processor_seconds();
  EXPECT_TRUE(prepare_pdf_signature(pdf, options()));
  EXPECT_LT(processor_seconds() - start, PATIENCE);
}

TEST(RefusedPdf, options_that_the_document_cannot_meet) {
  const auto refusal = [](auto change) {
    PdfSignatureOptions wanted = options();
    change(wanted);
    const Bytes is_signed = prepare_pdf_signature(sample_pdf(), options()).value().document;
    const auto prepared = prepare_pdf_signature(is_signed, wanted);
    return prepared ? "" : prepared.error().code + ": " + prepared.error().message;
  };
  EXPECT_THAT(refusal([](auto& wanted) { wanted.field_name = ""; }),
              HasSubstr("invalid_pdf: signature field name"));
  EXPECT_THAT(refusal([](auto& wanted) { wanted.field_name = "a\nb"; }), HasSubstr("signature field name"));
  EXPECT_THAT(refusal([](auto& wanted) { wanted.contents_reserve = 63; }), HasSubstr("64 to 16777216"));
  EXPECT_THAT(refusal([](auto& wanted) { wanted.contents_reserve = 16777217; }), HasSubstr("64 to 16777216"));
  EXPECT_THAT(refusal([](auto& wanted) { wanted.page = 2; }), HasSubstr("no page 2"));
}

TEST(RefusedPdf, damage_anywhere_is_survived) {
  const Workbench bench;
  bench.write("plain.pdf", prepare_pdf_signature(cairo_pdf(3), options()).value().document);
  ASSERT_EQ(bench.run("qpdf --object-streams=generate --stream-data=uncompress plain.pdf packed.pdf").status,
            0);
  std::mt19937 random(1);
  for (const Bytes& original : {bench.read("plain.pdf"), bench.read("packed.pdf")}) {
    for (int i = 0; i < 300; ++i) {
      Bytes damaged = original;
      for (int changes = 0; changes < 20; ++changes)
        damaged[random() % damaged.size()] = "0123456789 <>[]()/%\n"[random() % 20];
      PdfSignatureOptions wanted = options();
      wanted.place_visible_rectangle = false;
      const auto prepared = prepare_pdf_signature(std::move(damaged), wanted);
      EXPECT_TRUE(prepared || prepared.error().code == "invalid_pdf");
    }
  }
}

TEST(RefusedPdf, of_a_caller_who_has_gone) {
  std::stop_source caller;
  const WantedWork work(caller.get_token());
  EXPECT_TRUE(prepare_pdf_signature(sample_pdf(), options()));
  caller.request_stop();
  EXPECT_THROW([[maybe_unused]] const auto prepared = prepare_pdf_signature(sample_pdf(), options()),
               WorkUnwanted);
}

}  // namespace
}  // namespace vezuz_izev::testing
