#include <fmt/format.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "benchmarks/beside.hpp"
#include "document-signing/document_signing.hpp"
#include "tests/support/identity.hpp"

// Signing a document cannot be quicker than hashing it and writing it out again; these show how near it
// comes.
namespace vezuz_izev {
namespace {

// Small pages and one large scanned image.
Bytes document(int pages, std::size_t image_size) {
  std::string text = "%PDF-1.4\n", table, kids;
  int count = 0;
  const auto add = [&](const std::string& object) {
    table += fmt::format("{:010} 00000 n \n", text.size());
    text += fmt::format("{} 0 obj\n{}\nendobj\n", ++count, object);
  };
  for (int page = 0; page < pages; ++page) kids += fmt::format("{} 0 R ", page + 4);
  add("<</Type/Catalog/Pages 2 0 R>>");
  add(fmt::format("<</Type/Pages/Count {}/Kids[{}]>>", pages, kids));
  add(fmt::format("<</Length {}>>stream\n{}\nendstream", image_size, std::string(image_size, 'x')));
  for (int page = 0; page < pages; ++page) add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]>>");
  text += fmt::format(
      "xref\n0 {}\n0000000000 65535 f \n{}trailer\n<</Size {}/Root 1 0 R>>\nstartxref\n{}\n%%EOF\n",
      count + 1, table, count + 1, text.size());
  return copy_bytes(as_bytes(text));
}

void sign(Bytes pdf) {
  static const testing::Identity signer = testing::make_identity();
  auto prepared = prepare_pdf_signature(std::move(pdf), {.field_name = "Signature1",
                                                         .signer_name = "Nguyễn Thị Ánh Tuyết",
                                                         .appearance_text = "DIGITALLY SIGNED",
                                                         .signing_time = system_time()});
  const SignDigest token = [](const Sha256& digest) -> Result<Bytes> {
    return signer.sign(DigestKind::sha256, digest);
  };
  if (!prepared || !sign_prepared_pdf(*prepared, signer.certificate, token))
    throw std::runtime_error("unsigned");
}

void signature_beside(benchmark::State& state, int pages, std::size_t image_size,
                      const std::string& command) {
  const Bytes pdf = document(pages, image_size);
  const std::string folder = std::filesystem::temp_directory_path() / fmt::format("bench-{}", getpid());
  std::filesystem::create_directory(folder);
  std::ofstream(folder + "/a.pdf", std::ios::binary) << as_text(pdf);
  sign(pdf);  // fonts are looked for once

  state.counters["MiB"] = peak_memory_of([&] { sign(pdf); });
  state.counters["document_MiB"] = static_cast<double>(pdf.size()) / (1 << 20);
  run_beside(
      state, [&] { sign(pdf); },
      [&] {
        if (std::system(("(cd " + folder + " && " + command + ") >/dev/null").c_str()) != 0)
          throw std::runtime_error(command);
      });
  std::filesystem::remove_all(folder);
}

#define SIGNATURE(name, ...) \
  BENCHMARK_CAPTURE(signature_beside, name, __VA_ARGS__)->UseManualTime()->Unit(benchmark::kMillisecond)

SIGNATURE(sha256_of_25_MiB, 1, 25 << 20, "openssl dgst -sha256 a.pdf");
SIGNATURE(copy_of_25_MiB, 1, 25 << 20, "cp a.pdf b.pdf");
SIGNATURE(both_of_100_MiB, 1, 100 << 20, "openssl dgst -sha256 a.pdf && cp a.pdf b.pdf");
SIGNATURE(both_of_100000_pages, 100'000, 0, "openssl dgst -sha256 a.pdf && cp a.pdf b.pdf");

}  // namespace
}  // namespace vezuz_izev
