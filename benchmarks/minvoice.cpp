#include <fcntl.h>

#include "benchmarks/beside.hpp"
#include "integrations/minvoice/minvoice.hpp"
#include "tests/support/invoice_service.hpp"
#include "tests/support/signing_setup.hpp"

// What the agent adds to a batch of invoices, from the page's frame to its reply: login over TLS, archive,
// XML, records and upload. The stand-in service's own work is in it; the RSA operations of the token in
// memory are not.
namespace vezuz_izev {
namespace {

constexpr double TOKEN_SECONDS = 0.3;  // for one signature
constexpr int LINES = 25;              // some 5 KB an invoice

// The timing lines of the jobs would bury the table.
class SilencedLog {
 public:
  SilencedLog() { ::dup2(Descriptor(::open("/dev/null", O_WRONLY)).get(), STDERR_FILENO); }
  ~SilencedLog() { ::dup2(log_.get(), STDERR_FILENO); }

 private:
  const Descriptor log_{::dup(STDERR_FILENO)};
};

void sign_invoices_with_one_pin(benchmark::State& state) {
  if (!testing::StandIn::is_possible()) return state.SkipWithError("no private network here");
  const SilencedLog silence;
  testing::InvoiceService service;
  testing::SigningSetup setup;
  SteadyTime token_began, token_ended;
  setup.backend->when_signing = [&] { token_began = steady_time(); };
  setup.backend->tamper = [&](auto&) { token_ended = steady_time(); };
  Runtime runtime;
  testing::Listener hub(runtime, minvoice_rules(setup.service, MinvoiceFlavor::net));
  testing::InvoicePage page(hub);

  std::vector<std::string> ids;
  for (int number = 1; number <= state.range(0); ++number) ids.push_back(testing::invoice_id(number));
  const std::string zip = testing::invoice_zip(ids, LINES);
  const auto sign = [&] {
    if (!page.ask({{"CommandName", "SignInvoices"}, {"InvoiceIdArray", ids}}).contains("Successful"))
      std::abort();
  };

  double total = 0;
  for (auto _ : state) {
    service.answer_next("app/release-invoice/download-xml", {.body = zip});
    const double whole = seconds_of(sign);
    const double added = whole - std::chrono::duration<double>(token_ended - token_began).count();
    state.SetIterationTime(added);
    total += added;
  }
  const double each = total / static_cast<double>(state.iterations() * state.range(0));
  state.counters["ms_each"] = each * 1000;
  state.counters["percent_of_token"] = 100 * each / TOKEN_SECONDS;
}
BENCHMARK(sign_invoices_with_one_pin)
    ->Arg(1)
    ->Arg(64)
    ->Arg(128)
    ->Arg(256)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(5)
    ->UseManualTime();

}  // namespace
}  // namespace vezuz_izev
