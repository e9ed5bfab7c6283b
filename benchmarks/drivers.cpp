#include "benchmarks/beside.hpp"
#include "drivers/driver_adapter.hpp"
#include "drivers/token_readers.hpp"
#include "foundation/text.hpp"
#include "tests/support/software-token/software_ccid.hpp"

// What drivers, token lock and blocking pool add to one signature, beside the 300 ms or so that a token
// thinks about it.
namespace vezuz_izev {
namespace {

constexpr double TOKEN_SIGNATURE_SECONDS = 0.3;

void one_signature_through_the_adapter(benchmark::State& state) {
  const testing::Identity person = testing::make_identity();
  const std::string fingerprint = person.certificate.sha256_fingerprint();
  const std::vector<Sha256> digests(1);
  const SecretText pin = SecretText::copy_of("12345678");
  testing::SoftwareCard card({{person}}, "12345678");

  DriverRegistry registry({std::make_shared<CardRoad>([&] { return testing::software_ports({&card}); })});
  registry.append({"viri", [](const Certificate&) { return true; }});
  DriverAdapter adapter(std::move(registry));
  Runtime runtime;

  const auto through_adapter = [&] {
    const auto signature = runtime.run(
        adapter.sign_sha256_digest("viri:" + ascii_lower(fingerprint), digests.front(), pin.copy()));
    if (!signature) std::abort();
  };
  const auto directly = [&] {
    const auto ports = testing::software_ports({&card});
    if (!sign_sha256_digests_on_token(*ports, {fingerprint}, pin, digests)) std::abort();
  };
  double added = 0;
  for (auto _ : state) {
    const double time = seconds_of(through_adapter);
    state.SetIterationTime(time);
    added += time - seconds_of(directly);
  }
  state.counters["percent_of_token_time"] =
      100 * added / static_cast<double>(state.iterations()) / TOKEN_SIGNATURE_SECONDS;
}
BENCHMARK(one_signature_through_the_adapter)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vezuz_izev
