#include "drivers/driver_adapter.hpp"

#include <gmock/gmock.h>

#include "drivers/adapter_rules.hpp"
#include "tests/drivers/scripted_driver.hpp"
#include "tests/support/identity.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::Field;
using testing::ScriptedDriver;

const std::string TOKEN = "viri:" + std::string(64, 'a');

DriverCertificate certificate(std::chrono::hours valid_until = 24h, const std::string& token_id = TOKEN) {
  const auto identity = testing::make_identity({.valid_until = valid_until});
  return {.token_id = token_id,
          .provider = "VIRI-CA",
          .display_name = "Công ty A",
          .label = "VIRI-CA · Công ty A",
          .subject = identity.certificate.subject(),
          .serial = identity.certificate.serial(),
          .fingerprint = identity.certificate.sha256_fingerprint(),
          .certificate_der = identity.certificate.der()};
}

UtcTime end_of(const DriverCertificate& driver) {
  return Certificate::parse(driver.certificate_der)->not_after().value();
}

TEST(AdapterRules, list_a_certificate_until_the_second_in_which_it_ends) {
  const DriverCertificate driver = certificate();
  const auto entry = driver_certificate_entry(driver, end_of(driver) - 1s);
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->company_name, "Công ty A");
  EXPECT_EQ(entry->display_name, "VIRI-CA · Công ty A");
  EXPECT_EQ(entry->tax_code, "0101234567");  // from the subject, as the driver gave none
  EXPECT_EQ(entry->certificate_not_after, format_utc(end_of(driver), "%Y-%m-%dT%H:%M:%S+00:00"));

  EXPECT_FALSE(driver_certificate_entry(driver, end_of(driver)));
  EXPECT_FALSE(find_valid_local_certificate({driver}, TOKEN, end_of(driver)));

  DriverCertificate with_tax_code = driver;
  with_tax_code.tax_code = "0309876543";
  EXPECT_EQ(driver_certificate_entry(with_tax_code, system_time())->tax_code, "0309876543");

  DriverCertificate damaged = driver;
  damaged.certificate_der.pop_back();
  EXPECT_FALSE(driver_certificate_entry(damaged, system_time()));
}

TEST(AdapterRules, find_the_valid_certificate_behind_an_expired_one) {
  const auto found = find_valid_local_certificate(
      {certificate(24h, "fpt:other"), certificate(-1h), certificate(48h)}, TOKEN, system_time());
  ASSERT_TRUE(found);
  EXPECT_GT(end_of(*found), system_time() + 47h);
}

TEST(AdapterRules, give_the_efy_portal_its_own_signature_form) {
  const auto usual =
      viri_legacy_pdf_appearance("Field", certificate(), false, VisualSignatureMode::manual, {});
  EXPECT_EQ(usual.field_name, "Field");
  EXPECT_EQ(usual.reason, "Digitally signed by Công ty A");
  EXPECT_FALSE(usual.rectangle);
  EXPECT_FALSE(usual.pkcs7_detached);
  EXPECT_FALSE(usual.place_visible_rectangle);

  const auto efy =
      viri_legacy_pdf_appearance("Field", certificate(), true, VisualSignatureMode::automatic, {});
  EXPECT_EQ(efy.field_name, "Signature1");
  EXPECT_EQ(efy.reason, "");
  EXPECT_EQ(efy.contents_reserve, 32768u);
  EXPECT_TRUE(efy.pkcs7_detached);
  EXPECT_TRUE(efy.place_visible_rectangle);
}

class DriverAdapterTest : public ::testing::Test {
 protected:
  DriverAdapterTest() {
    DriverRegistry registry;
    registry.append("viri", std::make_unique<ScriptedDriver>(viri));
    registry.append("fpt", std::make_unique<ScriptedDriver>(fpt));
    adapter = std::make_unique<DriverAdapter>(std::move(registry), [this] { return system_time() + later; });
  }

  template <class T>
  std::string error_of(Task<Result<T>> task) {
    const auto outcome = runtime.run(std::move(task));
    return outcome ? "no error" : outcome.error().code + ": " + outcome.error().message;
  }

  std::shared_ptr<ScriptedDriver::Script> viri = std::make_shared<ScriptedDriver::Script>();
  std::shared_ptr<ScriptedDriver::Script> fpt = std::make_shared<ScriptedDriver::Script>();
  std::chrono::hours later{0};
  Runtime runtime{1, {.threads = 2}};
  std::unique_ptr<DriverAdapter> adapter;
};

TEST_F(DriverAdapterTest, finds_the_driver_by_the_namespace) {
  const auto verify = [&](std::string token_id) {
    return error_of(adapter->verify_pin(std::move(token_id), SecretText::copy_of("1234")));
  };
  const std::string fingerprint(64, '0');
  EXPECT_EQ(verify("fpt:" + fingerprint), "no error");
  EXPECT_EQ(verify("vnpt:" + fingerprint), "token_not_found: no driver owns this token namespace");
  for (const std::string& malformed : {std::string(), fingerprint, ":" + fingerprint,
                                       "fpt:" + std::string(64, 'A'), "fpt:" + fingerprint + "0"})
    EXPECT_EQ(verify(malformed), "token_not_found: invalid token identifier");

  DriverRegistry registry;
  registry.append("viri", nullptr);
  EXPECT_THROW(registry.append("viri", nullptr), std::logic_error);
}

TEST_F(DriverAdapterTest, lists_one_familys_tokens_though_another_fails) {
  viri->list = [] { return failure("token_unavailable", "no daemon"); };
  fpt->list = [] { return std::vector{certificate(24h, "fpt:1"), certificate(-1h, "fpt:2")}; };
  const auto listed = runtime.run(adapter->list_tokens());
  ASSERT_TRUE(listed);
  EXPECT_THAT(*listed, ElementsAre(Field(&TokenCertificateEntry::token_id, "fpt:1")));

  fpt->list = [] { return std::vector<DriverCertificate>(); };
  EXPECT_EQ(error_of(adapter->list_tokens()), "token_unavailable: no daemon");
}

TEST_F(DriverAdapterTest, returns_exactly_one_signature_for_one_digest) {
  EXPECT_EQ(error_of(adapter->sign_sha256_digest(TOKEN, Sha256{}, SecretText())), "no error");
  viri->signatures_too_many = 1;
  const std::string refusal = "signing_failed: token driver returned an unexpected number of signatures";
  EXPECT_EQ(error_of(adapter->sign_sha256_digest(TOKEN, Sha256{}, SecretText())), refusal);
  EXPECT_EQ(error_of(adapter->sign_sha1_digest(TOKEN, Sha1{}, SecretText())), refusal);
}

TEST_F(DriverAdapterTest, turns_a_broken_driver_into_an_error) {
  viri->throws = true;
  EXPECT_EQ(error_of(adapter->verify_pin(TOKEN, SecretText())),
            "internal_error: blocking signer worker failed: driver is broken");
}

TEST_F(DriverAdapterTest, runs_one_token_operation_at_a_time) {
  const auto sign = [](DriverAdapter& adapter, std::string token_id) -> Task<> {
    std::vector<Sha256> digests(3);
    co_await adapter.sign_sha256_digests(token_id, std::move(digests), SecretText());
  };
  std::vector<TaskHandle> handles(20);
  for (std::size_t i = 0; i < handles.size(); ++i)
    handles[i] = runtime.spawn(sign(*adapter, (i % 2 ? "viri:" : "fpt:") + std::string(64, 'a')));
  for (TaskHandle& handle : handles) runtime.run(handle.finished().wait());
  EXPECT_FALSE(ScriptedDriver::overlapped);
}

TEST_F(DriverAdapterTest, judges_certificates_by_the_clock_that_it_was_given) {
  viri->list = [] { return std::vector{certificate(24h)}; };
  later = 25h;
  EXPECT_TRUE(runtime.run(adapter->list_tokens())->empty());
  EXPECT_THAT(adapter->expired_certificates(), ::testing::StartsWith("VIRI-CA · Công ty A ("));
}

TEST_F(DriverAdapterTest, lets_callers_of_a_busy_token_wait_without_threads_share_a_reading_and_leave) {
  std::atomic<int> readings = 0;
  std::atomic<bool> is_stuck = true;
  viri->list = [&] {
    ++readings;
    testing::wait_until([&] { return !is_stuck; });
    return std::vector<DriverCertificate>();
  };
  const auto start = [&](auto task) {
    return runtime.spawn([](auto started) -> Task<> { co_await std::move(started); }(std::move(task)));
  };
  TaskHandle first = start(adapter->list_tokens());
  ASSERT_TRUE(testing::wait_until([&] { return readings == 1; }));
  first.cancel();

  std::vector<TaskHandle> listings(200);
  for (TaskHandle& listing : listings) listing = start(adapter->list_tokens());
  EXPECT_FALSE(runtime.run(with_limit(100ms, adapter->sign_sha256_digest(TOKEN, Sha256{}, SecretText()))));
  EXPECT_TRUE(runtime.run(end_within(1min, run_blocking([] {})))) << "the pool's second thread is taken";
  EXPECT_EQ(readings, 1);

  is_stuck = false;
  for (TaskHandle& listing : listings) runtime.run(listing.finished().wait());
  EXPECT_EQ(error_of(adapter->verify_pin(TOKEN, SecretText())), "no error");
  EXPECT_EQ(readings, 2);  // the first had begun before they asked
  EXPECT_EQ(viri->signings, 0);
}

}  // namespace
}  // namespace vezuz_izev
