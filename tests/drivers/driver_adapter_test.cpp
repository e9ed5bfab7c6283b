#include "drivers/driver_adapter.hpp"

#include <gmock/gmock.h>

#include "drivers/adapter_rules.hpp"
#include "tests/support/identity.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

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

TEST(AdapterRules, expect_exactly_one_signature_for_one_digest) {
  EXPECT_TRUE(expect_single_signature(std::vector<TokenSignature>(1)));
  for (const std::size_t count : {0, 2})
    EXPECT_EQ(expect_single_signature(std::vector<TokenSignature>(count)).error(),
              service_error("signing_failed", "token driver returned an unexpected number of signatures"));
}

TEST(DriverRegistry, finds_the_driver_by_the_namespace) {
  const auto registry = register_token_drivers(TokenDriverMode::fpt, {});
  const std::string fingerprint(64, '0');
  EXPECT_EQ((*registry.driver_of("fpt:" + fingerprint))->name_space, "fpt");
  EXPECT_EQ(registry.driver_of("viri:" + fingerprint).error().message, "no driver owns this token namespace");
  for (const std::string& malformed : {std::string(), fingerprint, ":" + fingerprint,
                                       "fpt:" + std::string(64, 'A'), "fpt:" + fingerprint + "0"})
    EXPECT_EQ(registry.driver_of(malformed).error().message, "invalid token identifier");

  DriverRegistry twice({});
  twice.append({"viri"});
  EXPECT_THROW(twice.append({"viri"}), std::logic_error);
}

}  // namespace
}  // namespace vezuz_izev
