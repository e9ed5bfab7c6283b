#include "xml-signing/xml_signing.hpp"

#include <stdexcept>

#include "benchmarks/beside.hpp"
#include "benchmarks/long_declaration.hpp"
#include "tests/support/workbench.hpp"

// An enveloped signature, the token's time aside, beside xmlsec1's. Both read the document from a file and
// write the signed one to a file, and "memory" compares all that each holds for it.
namespace vezuz_izev {
namespace {

std::string sign(std::string_view xml, std::string_view value) {
  XmlCopier copier(xml, {.empty_tags = EmptyTags::as_read});
  while (copier.next_tag())
    if (copier.closes() && copier.depth() == 1) copier.mark_signature();
  XmlCopy copy = copier.finish().value();

  const DigestKind kind = DigestKind::sha256;
  const std::string start_tag = signature_start_tag(free_xml_id(copy.text(), "sigid"));
  const SignedReference whole{"", {ENVELOPED_SIGNATURE}, copy.digest_document(kind).value()};
  const std::string signed_info = "<SignedInfo>" + signed_info_content(kind, {whole}) + "</SignedInfo>";
  benchmark::DoNotOptimize(copy.digest_part(kind, start_tag, signed_info).value());
  return std::move(copy).with_signature(signature_element({start_tag, signed_info, value}));
}

void enveloped_signature_beside_xmlsec1(benchmark::State& state) {
  const auto mebibytes = static_cast<std::size_t>(state.range(0));
  const testing::Workbench bench;
  bench.write("document.xml", as_bytes(long_declaration(mebibytes << 20)));
  bench.write("template.xml", as_bytes(sign(as_text(bench.read("document.xml")), "")));
  bench.run("openssl genrsa -out key.pem 2048");

  const auto ours = [&] {
    bench.write("ours.xml", as_bytes(sign(as_text(bench.read("document.xml")), "AAAA")));
  };
  const auto theirs = [&] {
    const auto outcome = bench.run(
        "xmlsec1 --sign --privkey-pem key.pem --enabled-key-data key-name --output theirs.xml template.xml");
    if (outcome.status != 0) throw std::runtime_error(outcome.output);
  };
  const double our_memory = peak_memory_of(ours);
  state.counters["MiB"] = our_memory;
  state.counters["memory"] = our_memory / peak_memory_of(theirs);
  run_beside(state, ours, theirs);
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(mebibytes << 20));
}

BENCHMARK(enveloped_signature_beside_xmlsec1)
    ->Arg(4)
    ->Arg(16)
    ->Arg(64)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vezuz_izev
