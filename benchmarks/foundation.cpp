#include <fmt/format.h>
#include <libxml/c14n.h>
#include <libxml/parser.h>

#include <stdexcept>

#include "benchmarks/beside.hpp"
#include "benchmarks/long_declaration.hpp"
#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"
#include "foundation/xml.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t DOCUMENT_SIZE = 16 * 1024 * 1024;

const std::string& declaration() {
  static const std::string text = long_declaration(DOCUMENT_SIZE);
  return text;
}

void canonicalize_with_libxml2(const std::string& document) {
  xmlDoc* const parsed = xmlReadMemory(document.data(), static_cast<int>(document.size()), "document.xml",
                                       nullptr, XML_PARSE_NOENT | XML_PARSE_NOCDATA | XML_PARSE_HUGE);
  xmlChar* output = nullptr;
  const int size = xmlC14NDocDumpMemory(parsed, nullptr, XML_C14N_1_0, nullptr, 0, &output);
  if (size <= 0) throw std::runtime_error("libxml2 refused the document");
  xmlFree(output);
  xmlFreeDoc(parsed);
}

void canonical_xml_beside_libxml2(benchmark::State& state) {
  const auto ours = [] { benchmark::DoNotOptimize(canonical_xml(declaration()).value()); };
  const auto theirs = [] { canonicalize_with_libxml2(declaration()); };
  declaration();
  const double our_memory = peak_memory_of(ours), their_memory = peak_memory_of(theirs);
  run_beside(state, ours, theirs);
  state.counters["MiB"] = our_memory;
  state.counters["their_MiB"] = their_memory;
}
BENCHMARK(canonical_xml_beside_libxml2)->UseManualTime()->Unit(benchmark::kMillisecond);

// A signing request with a document in Base64, as portals send it.
std::string request_with_document() {
  const std::string document = base64(Bytes(DOCUMENT_SIZE / 4 * 3, 'x'));
  return write_json(
      JsonObject{{"reqID", "1"}, {"inDocs", JsonObject{{"doc", JsonArray{JsonObject{{"val", document}}}}}}});
}

// Many small records, as a list of tokens or of data items.
std::string list_of_records() {
  JsonArray records;
  for (int i = 0; i < 14'000; ++i)  // just within the reader's limit on values
    records.push_back(
        JsonObject{{"tokenId", fmt::format("token-{}", i)},
                   {"companyName", "Công ty trách nhiệm hữu hạn thương mại và dịch vụ Ánh Dương"},
                   {"certificateSerial", "5401010B5F3A8C2E9D7B6A5F4E3D2C1B"},
                   {"quotaRemaining", i},
                   {"websiteAuthorized", true},
                   {"taxCode", nullptr}});
  return write_json(records);
}

void copy_and_check(const std::string& text) {
  const std::string copy(text.data(), text.size());
  benchmark::DoNotOptimize(is_utf8(copy));
}

void read_json(benchmark::State& state, const std::string& text) {
  run_beside(
      state, [&] { benchmark::DoNotOptimize(parse_json(text).value()); }, [&] { copy_and_check(text); });
}
BENCHMARK_CAPTURE(read_json, request_beside_copy, request_with_document())
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(read_json, records_beside_copy, list_of_records())
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void write_json(benchmark::State& state, const std::string& text) {
  const Json value = parse_json(text).value();
  run_beside(state, [&] { benchmark::DoNotOptimize(write_json(value)); }, [&] { copy_and_check(text); });
}
BENCHMARK_CAPTURE(write_json, request_beside_copy, request_with_document())
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(write_json, records_beside_copy, list_of_records())
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vezuz_izev
