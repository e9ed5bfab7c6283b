#include <fmt/format.h>
#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "integrations/minvoice/jobs/invoice_xml.hpp"
#include "integrations/minvoice/jobs/invoice_zip.hpp"
#include "integrations/minvoice/jobs/zip_archive.hpp"
#include "tests/support/invoice_service.hpp"

namespace vezuz_izev::minvoice {
namespace {

using testing::invoice_id;
using testing::little_endian;
using testing::make_zip;
using testing::ZipFile;

const std::string ID = invoice_id(1), NAME = ID + ".xml";

std::string refusal_of(const std::string& zip, const std::vector<std::string>& ids = {ID}) {
  const auto files = extract_invoice_zip(zip, ids);
  return files ? "accepted" : files.error().message;
}

TEST(InvoiceZip, gives_the_invoices_in_its_own_order_and_passes_over_the_rest) {
  const auto files =
      extract_invoice_zip(make_zip({{"../"},
                                    {"readme.txt", "x"},
                                    {"a.xm"},
                                    {"hóa đơn\\3FA85F6457174562B3FC000000000002.XML", "hai", 0},
                                    {NAME, std::string(8 << 20, 'x')}}),
                          {ID, invoice_id(2)});
  ASSERT_TRUE(files) << files.error().message;
  ASSERT_EQ(files->size(), 2);
  EXPECT_EQ(files->front().name, invoice_id(2));
  EXPECT_EQ(files->front().xml, "hai");
  EXPECT_EQ(files->back().xml.size(), 8 << 20);
}

TEST(InvoiceZip, refuses_what_lies_or_does_not_belong) {
  const std::pair<std::vector<ZipFile>, const char*> cases[] = {
      {std::vector<ZipFile>(9, {"a/"}),
       "D-Erazado ZIP returned 0 invoice XML file(s) for 1 requested invoice(s)"},
      {std::vector<ZipFile>(10, {"a/"}), "D-Erazado ZIP contains too many entries"},
      {{{NAME, "x"}, {invoice_id(2) + ".xml", "x"}},
       "D-Erazado ZIP returned 2 invoice XML file(s) for 1 requested invoice(s)"},
      {{{.name = NAME, .content = "BZh9", .method = 12}}, "could not read invoice ZIP entry"},
      {{{.name = NAME, .content = "x", .flags = 1}}, "could not read invoice ZIP entry"},
      {{{"a/.xml"}}, "D-Erazado XML filename is empty"},
      {{{"invoice-1.xml"}}, "D-Erazado XML filename does not contain a valid invoice GUID"},
      {{{NAME, "x"}, {"{" + ID + "}.xml", "x"}}, "D-Erazado ZIP contains a duplicate invoice GUID"},
      {{{.name = NAME, .declared_size = (8 << 20) + 1}}, "D-Erazado XML exceeds the 8 MiB limit"},
      {{{.name = NAME, .content = std::string(1 << 20, 'x'), .declared_size = 10}},
       "could not read invoice XML"},
      {{{.name = NAME, .content = "x", .declared_size = 10}}, "could not read invoice XML"},
      {{{.name = NAME, .content = "x", .checksum = 1}}, "could not read invoice XML"},
      {{{NAME,
         "h\xF3"
         "a"}},
       "invoice XML is not UTF-8"},
  };
  for (const auto& [files, message] : cases)
    EXPECT_EQ(refusal_of(make_zip(files)), message) << files.back().name;
  for (const std::string& name : std::vector<std::string>{"", "../x.txt", "a//b.xml", "./b.xml", "/b.xml",
                                                          "a\\..\\b.xml", "C:b.xml", NAME + '\0'})
    EXPECT_EQ(refusal_of(make_zip({{name}})), "invoice ZIP filename is unsafe") << name;

  const std::string sound = make_zip({{NAME, "x"}});
  EXPECT_EQ(refusal_of(""), "D-Erazado response is not a valid ZIP");
  EXPECT_EQ(refusal_of(sound.substr(0, sound.size() - 5)), "D-Erazado response is not a valid ZIP");
  EXPECT_EQ(refusal_of(sound, {ID, ID}), "D-Erazado request contains a duplicate invoice ID");

  std::vector<ZipFile> large;
  for (int number = 1; number <= 8; ++number)
    large.push_back({invoice_id(number) + ".xml", std::string(8 << 20, 'x')});
  large.push_back({invoice_id(9) + ".xml", "x"});
  EXPECT_EQ(refusal_of(make_zip(large)), "D-Erazado ZIP expands beyond the 64 MiB limit");
}

TEST(InvoiceZip, counts_the_entries_that_are_there_whatever_its_end_records_say) {
  const std::string wrapped = make_zip(std::vector<ZipFile>(65'537, {.name = "a", .method = 0}));  // says 1
  for (const std::string& zip : {wrapped, wrapped + make_zip({})})
    EXPECT_EQ(ZipArchive::open(zip, 9).value().size(), 65'537);
}

// Each field costs time and memory of its own, and would cost it again for each end record: minutes here.
TEST(InvoiceZip, is_read_once_and_not_at_all_with_huge_extra_fields) {
  std::string fields;
  for (int kind = 100; kind < 1124; ++kind) fields += little_endian(kind, 2) + little_endian(0, 2);
  std::string all_ends =
      make_zip(std::vector<ZipFile>(500, {.name = "a", .method = 0, .extra_fields = fields}));
  const std::string end_record = all_ends.substr(all_ends.size() - 22);
  for (int i = 0; i < 2500; ++i) all_ends += end_record;
  EXPECT_EQ(ZipArchive::open(all_ends, 500).value().size(), 500);

  EXPECT_EQ(refusal_of(make_zip({{.name = NAME, .content = "x", .extra_fields = fields}})), "accepted");
  fields += little_endian(99, 2) + little_endian(0, 2);
  EXPECT_EQ(refusal_of(make_zip({{.name = NAME, .content = "x", .extra_fields = fields}})),
            "D-Erazado response is not a valid ZIP");
}

TEST(InvoiceZip, may_end_as_archives_do) {
  const std::string sound = make_zip({{NAME, "x"}});
  const std::size_t end = sound.size() - 22;
  const std::string comment = "PK\5\6 và " + std::string(65'000, 'x');
  const std::string long_end = "PK\6\6" + little_endian(44, 8) + little_endian(0, 12) + little_endian(1, 8) +
                               little_endian(1, 8) + little_endian(end - sound.find("PK\1\2"), 8) +
                               little_endian(sound.find("PK\1\2"), 8);
  const std::pair<const char*, std::string> cases[] = {
      {"a comment", sound.substr(0, sound.size() - 2) + little_endian(comment.size(), 2) + comment},
      {"long sizes", sound.substr(0, end) + long_end + "PK\6\7" + little_endian(0, 4) +
                         little_endian(end, 8) + little_endian(1, 4) + "PK\5\6" + little_endian(0, 4) +
                         std::string(12, '\xFF') + little_endian(0, 2)},
      {"a line end", sound + "\r\n"},
      {"an archive inside", make_zip({{NAME, "x"}, {"other.zip", sound, 0}})},
  };
  for (const auto& [what, zip] : cases) EXPECT_EQ(refusal_of(zip), "accepted") << what;
}

TEST(InvoiceXml, is_written_as_the_service_expects_it) {
  auto prepared = build_invoice_xmldsig(
      "7",
      "\uFEFF <?xml version='1.0'?><?x?><i:HDon xmlns:i='u'><!--c--><D Id='7' ><![CDATA[\"&]]>&#65;<e/></D>"
      "<i:DSCKS><NBan/></i:DSCKS></i:HDon>",
      "9 < 10", ProfileChoice::automatic);
  ASSERT_TRUE(prepared) << prepared.error().message;

  const auto digest = [](std::string_view canonical) { return base64(sha1(as_bytes(canonical))); };
  const std::string time =
      R"(<SignatureProperties xmlns=""><SignatureProperty Target="#signtime"><SigningTime>9 &lt; 10)"
      "</SigningTime></SignatureProperty></SignatureProperties>";
  const std::string inherited = R"( xmlns="http://www.w3.org/2000/09/xmldsig#" xmlns:i="u")";
  const std::string signed_info = fmt::format(
      R"(<CanonicalizationMethod Algorithm="{0}"></CanonicalizationMethod><SignatureMethod Algorithm="{1}rsa-sha1">)"
      R"(</SignatureMethod><Reference URI="#7"><Transforms><Transform Algorithm="{1}enveloped-signature"></Transform>)"
      R"(<Transform Algorithm="{0}"></Transform></Transforms><DigestMethod Algorithm="{1}sha1"></DigestMethod>)"
      R"(<DigestValue>{2}</DigestValue></Reference><Reference URI="#signtime"><DigestMethod Algorithm="{1}sha1">)"
      R"(</DigestMethod><DigestValue>{3}</DigestValue></Reference>)",
      C14N_10, XMLDSIG_NS, digest(R"(<D xmlns:i="u" Id="7">"&amp;A<e></e></D>)"),
      digest("<Object" + inherited + " Id=\"signtime\">" + time + "</Object>"));
  EXPECT_EQ(base64(prepared->signed_info_sha1),
            digest("<SignedInfo" + inherited + ">" + signed_info + "</SignedInfo>"));
  EXPECT_EQ(
      finish_invoice_xmldsig(std::move(*prepared), "AAAA",
                             {.certificate_base64 = "BBBB", .subject = "CN=\"A\" & B"})
          .value(),
      fmt::format(
          R"(<?xml version="1.0" encoding="utf-8"?> <i:HDon xmlns:i='u'><D Id='7'  xmlns:i="u">&quot;&amp;&#65;)"
          R"(<e></e></D><i:DSCKS><NBan><Signature xmlns="{}"><SignedInfo>{}</SignedInfo>)"
          R"(<SignatureValue>AAAA</SignatureValue><KeyInfo><X509Data><X509SubjectName>CN="A" &amp; B)"
          R"(</X509SubjectName><X509Certificate>BBBB</X509Certificate></X509Data></KeyInfo>)"
          R"(<Object Id="signtime">{}</Object></Signature></NBan></i:DSCKS></i:HDon>)",
          XMLDSIG_NS, signed_info, time));
}

TEST(InvoiceXml, needs_one_place_and_one_element_with_exactly_that_id) {
  using enum ProfileChoice;
  const auto counts = [](const char* profile, int targets, int ids) {
    return fmt::format(
        "D-Erazado XML must contain one signing target and one matching Id (profile={}, targets={}, "
        "matchingIds={})",
        profile, targets, ids);
  };
  const std::tuple<ProfileChoice, const char*, std::string> cases[] = {
      {automatic, "<a><!-- <!ENTITY --></a>", "invoice XML is too large or contains a DTD/entity"},
      {automatic, "<a/><a/>", "invoice XML must contain exactly one document root"},
      {automatic, "<a b='1' b='2'/>", "XML attribute is invalid"},
      {automatic, "<a>&b;</a>", "XML canonicalization failed"},
      {automatic, "<a/>junk", "invoice XML is malformed"},
      {ss04, "<a></b>", "invoice XML is malformed"},
      {automatic, "<TDiep><HDon><DSCKS><NBan/></DSCKS></HDon><CKSNNT/></TDiep>",
       "invoice XML signing structure is ambiguous or unsupported (normalTargets=1, cashTargets=1)"},
      {automatic, "<HDon xmlns:p='u' id='x' ID='x' p:Id='x' Id='X'><DSCKS><NBan/></DSCKS></HDon>",
       counts("invoice-normal", 1, 0)},
      {automatic, "<TDiep><DLieu Id='other'/><DLieu/><CKSNNT/></TDiep>", counts("invoice-cash", 1, 0)},
      {declaration, "<TKhai Id='x'><DSCKS><NNT/></DSCKS></TKhai>", counts("declaration", 1, 0)},
      {statement_seller, "<BKe Id='x'><DSCKS Id='x'><NBan/></DSCKS></BKe>", counts("statement-seller", 1, 2)},
      {statement_buyer, "<BKe Id='x'><DSCKS><NMua/><NMua/></DSCKS></BKe>", counts("statement-buyer", 2, 1)},
      {ss04, "", counts("ss04", 0, 0)},
  };
  for (const auto& [choice, xml, message] : cases) {
    const auto prepared = build_invoice_xmldsig("x", xml, "now", choice);
    EXPECT_EQ(prepared ? "accepted" : prepared.error().message, message) << xml;
  }
}

}  // namespace
}  // namespace vezuz_izev::minvoice
