#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "signing/signing.hpp"
#include "telemetry/telemetry.hpp"
#include "tests/signing/state_file.hpp"
#include "tests/support/signing_setup.hpp"
#include "tests/support/waiting.hpp"

// What every way to a signature has in common: one table of flows against one table of events.
namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::SizeIs;

constexpr char ORIGIN[] = "https://hoadon.d-erazado-com-vn.example";

struct Call {
  std::shared_ptr<SigningService> service;
  std::shared_ptr<CancellationSignal> website_gone = std::make_shared<CancellationSignal>();
  std::string client_request_id = "c1";
  std::uint8_t payload = 7;

  Caller caller() const {
    return {.service = service,
            .origin = ORIGIN,
            .client_request_id = client_request_id,
            .cancellation = website_gone};
  }
};

template <class Signed>
Result<std::string> request_id_of(const Result<Signed>& result) {
  if (!result) return pass_on(result);
  return result->signing_request_id;
}

Task<Result<std::string>> run_digest(Call call) {
  Sha256 digest{};
  digest.fill(call.payload);
  co_return request_id_of(co_await sign_digest(call.caller(), base64(digest)));
}

Task<Result<std::string>> run_pdf(Call call) {
  const Bytes pdf = copy_bytes(as_bytes("%PDF-1.7 " + std::string(1, char(call.payload))));
  co_return request_id_of(co_await sign_website_pdf(call.caller(), pdf, "a.pdf"));
}

Task<Result<std::string>> run_sha1(Call call) {
  co_return request_id_of(co_await sign_legacy_sha1_digest(call.caller(), Sha1{call.payload}));
}

Task<Result<std::string>> run_batch(Call call) {
  co_return request_id_of(co_await sign_sha1_digest_batch(call.caller(), std::vector(3, Sha1{call.payload})));
}

struct Flow {
  std::string name;
  std::string operation;
  Task<Result<std::string>> (*run)(Call call);
  std::uint64_t items = 1;
};

const Flow FLOWS[] = {{"Digest", "digest", run_digest},
                      {"Pdf", "pdf", run_pdf},
                      {"Sha1", "sha1_digest", run_sha1},
                      {"Batch", "batch_digest", run_batch, 3}};

enum class Abandon { never, while_asking, while_signing };

struct World {
  StateFile file;
  SigningSetup setup{file.path()};
  Call call{setup.service};
};

// What happens on the way, and what must be left behind.
struct Story {
  std::string name;
  std::function<void(World& world)> arrange;
  Abandon abandon = Abandon::never;
  std::string error;               // empty: signed
  std::string row;                 // state|error code
  std::vector<std::string> audit;  // of the changes of state
  std::string last_event;          // telemetry's word on the outcome
};

constexpr char TO_SIGNING[] = R"({"errorCode":null,"state":"signing"})";
constexpr char TO_SUCCEEDED[] = R"({"errorCode":null,"state":"succeeded"})";
constexpr char TO_REJECTED[] = R"({"errorCode":null,"state":"rejected"})";
constexpr char DROPPED[] =
    R"({"errorCode":"request_cancelled","source":"request_drop_guard","state":"failed"})";

std::string to_failed(const std::string& code) {
  return R"({"errorCode":")" + code + R"(","state":"failed"})";
}

const Story STORIES[] = {
    {.name = "Approved",
     .arrange = [](World&) {},
     .row = "succeeded|-",
     .audit = {TO_SIGNING, TO_SUCCEEDED},
     .last_event = "signing_succeeded none"},
    {.name = "Refused",
     .arrange = [](World& world) { world.setup.user->follow([](auto&) { return refusal(); }); },
     .error = "signing_rejected",
     .row = "rejected|-",
     .audit = {TO_REJECTED},
     .last_event = "signing_cancelled signing_rejected"},
    {.name = "ApprovedWithoutPin",
     .arrange = [](World& world) { world.setup.user->follow([](auto&) { return approval(""); }); },
     .error = "signing_rejected",
     .row = "rejected|-",
     .audit = {TO_REJECTED},
     .last_event = "signing_cancelled signing_rejected"},
    {.name = "WebsiteGoneBeforeTheAnswer",
     .arrange =
         [](World& world) {
           world.setup.user->follow([gone = world.call.website_gone](auto&) {
             gone->fire();
             return std::nullopt;
           });
         },
     .error = "request_cancelled",
     .row = "failed|request_cancelled",
     .audit = {to_failed("request_cancelled")},
     .last_event = "signing_failed request_cancelled"},
    {.name = "WebsiteGoneBeforeThePinReachesTheToken",
     .arrange =
         [](World& world) {
           world.setup.backend->when_signing = [gone = world.call.website_gone] {
             gone->fire();
             EXPECT_TRUE(wait_until(work_is_unwanted, std::chrono::seconds(5)));
           };
         },
     .error = "request_cancelled",
     .row = "failed|request_cancelled",
     .audit = {TO_SIGNING, to_failed("request_cancelled")},
     .last_event = "signing_failed request_cancelled"},
    {.name = "WebsiteGoneWithTheAnswer",
     .arrange =
         [](World& world) {
           world.setup.user->follow([gone = world.call.website_gone](auto&) {
             gone->fire();
             return approval(SigningSetup::PIN);
           });
         },
     .error = "request_cancelled",
     .row = "failed|request_cancelled",
     .audit = {to_failed("request_cancelled")},
     .last_event = "signing_failed request_cancelled"},
    {.name = "WindowGone",
     .arrange = [](World& world) { world.setup.user->close_window(); },
     .error = "confirmation_unavailable",
     .row = "failed|confirmation_unavailable",
     .audit = {to_failed("confirmation_unavailable")},
     .last_event = "signing_failed confirmation_unavailable"},
    {.name = "WrongPin",
     .arrange = [](World& world) { world.setup.user->follow([](auto&) { return approval("0000"); }); },
     .error = "pin_incorrect",
     .row = "failed|pin_incorrect",
     .audit = {TO_SIGNING, to_failed("pin_incorrect")},
     .last_event = "signing_failed pin_incorrect"},
    {.name = "AnotherCertificateSigns",
     .arrange =
         [](World& world) {
           world.setup.backend->when_signing = [backend = world.setup.backend.get()] {
             backend->plug_in(make_identity({.common_name = "Other"}));
           };
         },
     .error = "certificate_mismatch",
     .row = "failed|certificate_mismatch",
     .audit = {TO_SIGNING, to_failed("certificate_mismatch")},
     .last_event = "signing_failed certificate_mismatch"},
    {.name = "StoreFailsAtTheEnd",
     .arrange =
         [](World& world) {
           world.file.run(
               "CREATE TRIGGER full BEFORE UPDATE ON signing_requests WHEN NEW.state = 'succeeded'"
               " BEGIN SELECT RAISE(ABORT, 'disk is full'); END");
         },
     .error = "internal_error",
     .row = "failed|request_cancelled",
     .audit = {TO_SIGNING, DROPPED},
     .last_event = "signing_cancelled request_cancelled"},
    {.name = "AbandonedWhileAsking",
     .arrange = [](World& world) { world.setup.user->follow([](auto&) { return std::nullopt; }); },
     .abandon = Abandon::while_asking,
     .row = "failed|request_cancelled",
     .audit = {DROPPED},
     .last_event = "signing_cancelled request_cancelled"},
    {.name = "AbandonedWhileSigning",
     .arrange = [](World&) {},
     .abandon = Abandon::while_signing,
     .row = "failed|request_cancelled",
     .audit = {TO_SIGNING, DROPPED},
     .last_event = "signing_cancelled request_cancelled"},
};

Task<> run_and_keep(const Flow& flow, Call call, std::optional<Result<std::string>>& outcome) {
  outcome = co_await flow.run(std::move(call));
}

class EveryFlow : public ::testing::TestWithParam<std::tuple<Flow, Story>> {
 protected:
  EveryFlow() {
    set_telemetry_sender([this](const TelemetryEvent& event) {
      if (event.event.starts_with("signing_")) events_.push_back(event);
    });
  }
  ~EveryFlow() override { set_telemetry_sender(nullptr); }

  std::vector<TelemetryEvent> events_;
};

TEST_P(EveryFlow, leaves_a_closed_request_behind) {
  const auto& [flow, story] = GetParam();
  World world;
  std::promise<void> signing, abandoned;
  Runtime runtime;
  story.arrange(world);
  if (story.abandon == Abandon::while_signing)
    world.setup.backend->when_signing = [&] {
      signing.set_value();
      abandoned.get_future().wait();
    };

  std::optional<Result<std::string>> outcome;
  auto task = runtime.spawn(run_and_keep(flow, world.call, outcome));
  if (story.abandon == Abandon::while_asking) world.setup.user->wait_for_dialogs(1);
  if (story.abandon == Abandon::while_signing) signing.get_future().wait();
  if (story.abandon != Abandon::never) task.cancel();
  runtime.run(task.finished().wait());
  abandoned.set_value();

  ASSERT_EQ(outcome.has_value(), story.abandon == Abandon::never);
  EXPECT_EQ(!outcome || *outcome ? "" : outcome->error().code, story.error);

  EXPECT_THAT(world.file.run("SELECT state, error_code FROM signing_requests"), ElementsAre(story.row));
  EXPECT_THAT(
      world.file.run("SELECT details_json FROM audit_log WHERE event = 'signing_request.state_changed'"),
      ElementsAreArray(story.audit));
  EXPECT_EQ(world.setup.user->open_dialogs(), 0u);
  EXPECT_TRUE(PdfSigningLock::take({.service = world.setup.service}, false));
  EXPECT_EQ(world.setup.service->tokens.pin_cache.entries.size(),
            story.row.starts_with("succeeded") ? 1u : 0u);

  ASSERT_THAT(events_, SizeIs(2));
  EXPECT_EQ(events_[0].event, "signing_requested");
  EXPECT_EQ(events_[1].event + " " + events_[1].error_code, story.last_event);
  for (const TelemetryEvent& event : events_) {
    EXPECT_EQ(event.operation, flow.operation);
    EXPECT_EQ(event.item_count, flow.items);
    EXPECT_EQ(event.origin, ORIGIN);
  }
}

INSTANTIATE_TEST_SUITE_P(Stories, EveryFlow,
                         ::testing::Combine(::testing::ValuesIn(FLOWS), ::testing::ValuesIn(STORIES)),
                         [](const auto& info) {
                           return std::get<0>(info.param).name + std::get<1>(info.param).name;
                         });

class Identifier : public ::testing::TestWithParam<Flow> {};

TEST_P(Identifier, stands_for_one_payload_and_is_asked_about_each_time) {
  SigningSetup setup;
  Runtime runtime;
  const Call call{setup.service};
  const auto first = runtime.run(GetParam().run(call));
  const auto second = runtime.run(GetParam().run(call));
  EXPECT_NE(first.value(), second.value());
  EXPECT_THAT(setup.user->dialogs(), SizeIs(2));

  Call other = call;
  other.payload = 8;
  EXPECT_EQ(runtime.run(GetParam().run(other)).error().code, "request_id_conflict");
  other.client_request_id = "c2";
  EXPECT_TRUE(runtime.run(GetParam().run(other)));
  EXPECT_THAT(setup.service->store->list_recent_requests(9).value(), SizeIs(3));
}

INSTANTIATE_TEST_SUITE_P(Flows, Identifier, ::testing::ValuesIn(FLOWS),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace vezuz_izev
