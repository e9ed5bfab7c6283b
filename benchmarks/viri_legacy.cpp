#include "integrations/viri_legacy/viri_legacy.hpp"

#include "benchmarks/beside.hpp"
#include "foundation/encoding.hpp"
#include "tests/support/card_setup.hpp"
#include "tests/support/page.hpp"

// The largest batch from a page's frame to its reply, beside the same digests handed straight to the card.
// The card in software signs a thousand times faster than a real one, so the first figure is the harshest
// there is.
namespace vezuz_izev {
namespace {

constexpr std::size_t DIGESTS = 256;
constexpr double TOKEN_SIGNATURE_SECONDS = 0.3;

void largest_batch_from_a_page(benchmark::State& state) {
  testing::CardSetup setup;
  Runtime runtime;
  testing::Listener listener(runtime, viri_legacy_rules(setup.service));
  testing::Page page = listener.open("/plugin", {{"Origin", "https://app.viri.example"}});
  const Certificate& certificate = setup.person.certificate;
  const std::vector<Sha256> digests(DIGESTS);
  const std::string request = write_json(JsonObject{{"action", "SignHash"},
                                                    {"CurrentSerialNumber", certificate.serial()},
                                                    {"HashToSigns", std::vector(DIGESTS, base64(Sha256{}))},
                                                    {"DocumentType", 1}});
  const SecretText pin = SecretText::copy_of(testing::CardSetup::PIN);

  const auto from_page = [&] {
    if (!page.ask(request).starts_with(R"({"status":true)")) std::abort();
  };
  const auto directly = [&] {
    const auto ports = testing::software_ports({&setup.card});
    if (!sign_sha256_digests_on_token(*ports, {certificate.sha256_fingerprint()}, pin, digests)) std::abort();
  };
  double added = 0, card_time = 0;
  for (auto _ : state) {
    const double time = seconds_of(from_page), yardstick = seconds_of(directly);
    state.SetIterationTime(time);
    added += time - yardstick;
    card_time += yardstick;
  }
  state.counters["percent_of_software_card"] = 100 * added / card_time;
  state.counters["percent_of_token_time"] =
      100 * added / static_cast<double>(state.iterations()) / (DIGESTS * TOKEN_SIGNATURE_SECONDS);
}
BENCHMARK(largest_batch_from_a_page)->UseManualTime()->Iterations(20)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vezuz_izev
