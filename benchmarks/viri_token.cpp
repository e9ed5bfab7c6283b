#include <benchmark/benchmark.h>

#include "tests/support/software-token/private_pcscd.hpp"
#include "tests/support/software-token/software_ccid.hpp"
#include "tests/support/software-token/virtual_reader.hpp"
#include "viri-token/viri_token.hpp"

// What our side adds to a signature, beside the 300 ms or so that a token thinks about one.
namespace vezuz_izev {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;
constexpr double TOKEN_SIGNATURE_SECONDS = 0.3;

// Stops the clock while the card is at work.
class StoppedPipe : public BulkPipe {
 public:
  StoppedPipe(testing::SoftwareCard& card, Seconds& card_time) : pipe_(card, {}), card_time_(card_time) {}

  TokenResult<> write(ByteView message) override {
    const auto start = Clock::now();
    auto written = pipe_.write(message);
    card_time_ += Clock::now() - start;
    return written;
  }
  TokenResult<Bytes> read(std::size_t longest, std::chrono::milliseconds patience) override {
    return pipe_.read(longest, patience);
  }

 private:
  testing::SoftwareCcid pipe_;
  Seconds& card_time_;
};

struct StoppedPorts : TokenPorts {
  testing::SoftwareCard& card;
  Seconds card_time{0};

  explicit StoppedPorts(testing::SoftwareCard& software) : card(software) {}
  TokenResult<std::vector<CardInPort>> look() override { return std::vector<CardInPort>{{.port = "token"}}; }
  TokenResult<std::unique_ptr<CardConnection>> connect(const std::string&) override {
    return connect_ccid_card(std::make_unique<StoppedPipe>(card, card_time), {});
  }
};

struct Person {
  testing::Identity identity = testing::make_identity();
  testing::SoftwareCard card{{{identity}}, "12345678"};
  CertificateChoice choice{identity.certificate.sha256_fingerprint()};
  SecretText pin = SecretText::copy_of("12345678");
  std::vector<Sha256> digests{sha256(as_bytes("x"))};
};

void tell_share(benchmark::State& state, Seconds total) {
  const double each = total.count() / static_cast<double>(state.iterations());
  state.counters["percent_of_token_time"] = 100 * each / TOKEN_SIGNATURE_SECONDS;
}

void one_signature_without_the_card(benchmark::State& state) {
  Person person;
  Seconds total{0};
  for (auto _ : state) {
    StoppedPorts ports(person.card);
    const auto start = Clock::now();
    if (!sign_sha256_digests_on_token(ports, person.choice, person.pin, person.digests)) std::abort();
    const Seconds ours = Clock::now() - start - ports.card_time;
    state.SetIterationTime(ours.count());
    total += ours;
  }
  tell_share(state, total);
}
BENCHMARK(one_signature_without_the_card)->UseManualTime()->Unit(benchmark::kMicrosecond);

// With the daemon, its virtual reader and the card in software.
void one_signature_through_pcscd(benchmark::State& state) {
  if (!testing::PrivatePcscd::is_possible()) return state.SkipWithError("no namespace for the PC/SC daemon");
  const testing::PrivatePcscd daemon;
  Person person;
  testing::VirtualReader reader(person.card);
  reader.insert();
  while (read_token_certificates(*pcsc_ports()).value_or(std::vector<PortCertificate>()).empty()) continue;
  const auto start = Clock::now();
  for (auto _ : state)
    if (!sign_sha256_digests_on_token(*pcsc_ports(), person.choice, person.pin, person.digests)) std::abort();
  tell_share(state, Clock::now() - start);
}
BENCHMARK(one_signature_through_pcscd)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vezuz_izev
