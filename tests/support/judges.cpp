#include "tests/support/judges.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <set>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "foundation/xml.hpp"
#include "tests/support/workbench.hpp"

namespace vezuz_izev::testing {

using ::testing::AssertionFailure;
using ::testing::AssertionResult;
using ::testing::AssertionSuccess;

AssertionResult xmlsec_accepts(std::string_view xml, int signatures, ByteView public_key_der) {
  // Without a document type, xmlsec1 must be told which attributes are Ids.
  std::set<std::string> options;
  int found = 0;
  XmlReader reader(xml);
  while (const auto event = reader.next()) {
    if (event->opens_element() && xml_local_name(event->name) == "Signature") ++found;
    for (const auto& [name, value] : event->attributes())
      if (ascii_lower(xml_local_name(name)) == "id")
        options.insert(fmt::format("--id-attr:{} {}", xml_local_name(name), xml_local_name(event->name)));
  }
  const auto shown = xml.substr(0, 8000);
  if (reader.fault()) return AssertionFailure() << reader.fault()->message << '\n' << shown;
  if (found != signatures) return AssertionFailure() << found << " signatures in\n" << shown;

  const Workbench bench;
  bench.write("signed.xml", as_bytes(xml));
  bench.write("key.der", public_key_der);
  options.insert(public_key_der.empty() ? "--insecure --enabled-key-data x509"
                                        : "--pubkey-der key.der --enabled-key-data key-name");
  for (int number = 1; number <= signatures; ++number) {
    const auto outcome = bench.run(
        fmt::format(R"(xmlsec1 --verify {} --node-xpath "(//*[local-name()='Signature'])[{}]" signed.xml)",
                    fmt::join(options, " "), number));
    if (outcome.status != 0)
      return AssertionFailure() << "signature " << number << ": " << outcome.output << shown;
  }
  return AssertionSuccess();
}

AssertionResult pdf_verifiers_accept(ByteView pdf) {
  const Workbench bench;
  bench.write("signed.pdf", pdf);
  if (const auto structure = bench.run("qpdf --check signed.pdf"); structure.status != 0)
    return AssertionFailure() << structure.output;
  const std::string verdict = bench.run("pdfsig -nocert signed.pdf").output;
  if (!verdict.contains("Signature is Valid") || !verdict.contains("Total document signed") ||
      verdict.contains("Invalid") || verdict.contains("Mismatch"))
    return AssertionFailure() << verdict;
  return openssl_accepts_pdf(pdf);
}

// What a verifier does: take the bytes that the newest ByteRange names, and the structure between them.
AssertionResult openssl_accepts_pdf(ByteView pdf) {
  const std::string_view text = as_text(pdf);
  const std::string newest(text.substr(text.rfind("/ByteRange"), 100));
  std::size_t first = 0, second = 0, length = 0;
  if (std::sscanf(newest.c_str(), "/ByteRange [0 %zu %zu %zu]", &first, &second, &length) != 3 ||
      second + length != pdf.size() || pdf[first] != '<' || pdf[second - 1] != '>')
    return AssertionFailure() << "does not frame the signature: " << newest;
  return openssl_accepts_cms(decode_hex(text.substr(first + 1, second - first - 2)).value(),
                             joined({pdf.first(first), pdf.subspan(second)}), CmsContent::detached);
}

AssertionResult openssl_accepts_cms(ByteView signature, ByteView content, CmsContent where) {
  const Workbench bench;
  bench.write("signature", signature);
  bench.write("content", content);
  const auto outcome = bench.run(
      fmt::format("openssl cms -verify -inform DER -in signature {} -binary -noverify -out verified",
                  where == CmsContent::detached ? "-content content" : ""));
  if (outcome.status != 0) return AssertionFailure() << outcome.output;
  if (!std::ranges::equal(bench.read("verified"), content))
    return AssertionFailure() << "another content is signed";
  return AssertionSuccess();
}

}  // namespace vezuz_izev::testing
