#include <fmt/format.h>
#include <gmock/gmock.h>

#include "drivers/driver_adapter.hpp"
#include "foundation/text.hpp"
#include "tests/drivers/played_readers.hpp"

namespace vezuz_izev {
namespace {

using testing::Identity;
using ::testing::IsEmpty;
using testing::make_identity;
using ::testing::SizeIs;
using testing::SoftwareCard;

constexpr const char* PIN = "12345678";

std::string token_id_of(const Identity& identity) {
  return "viri:" + ascii_lower(identity.certificate.sha256_fingerprint());
}

class TokenSigningTest : public ::testing::Test {
 protected:
  TokenSigningTest() {
    readers.insert("1", card);
    DriverRegistry registry({readers.road()});
    registry.append({"viri", [](const Certificate&) { return true; }});
    adapter = std::make_unique<DriverAdapter>(
        std::move(registry), [this] { return clock_jumps.exchange(false) ? UtcTime::max() : now.load(); });
  }

  auto list() { return runtime.run(adapter->list_tokens()).value(); }
  auto sign(const Identity& identity, std::vector<Sha256> digests, const char* pin = PIN) {
    return runtime.run(
        adapter->sign_sha256_digests(token_id_of(identity), std::move(digests), SecretText::copy_of(pin)));
  }
  std::string pin_error(const char* pin) {
    const auto outcome = runtime.run(adapter->verify_pin(token_id_of(person), SecretText::copy_of(pin)));
    return outcome ? "" : outcome.error().code;
  }

  Identity person =
      make_identity({.common_name = "Công ty A", .issuer_name = "VIRI ROOT CA", .serial_hex = "00C4"}, 0);
  Identity colleague = make_identity({.common_name = "Công ty B", .tax_code = ""}, 1);
  SoftwareCard card{{{person}}, PIN};
  SoftwareCard other_card{{{colleague}}, PIN};
  testing::PlayedReaders readers;
  std::atomic<UtcTime> now = system_time();
  std::atomic<bool> clock_jumps = false;  // for one look
  Runtime runtime;
  std::unique_ptr<DriverAdapter> adapter;
};

TEST_F(TokenSigningTest, lists_what_it_can_sign_with) {
  SoftwareCard mixed(
      {{colleague, false}, {person}, {make_identity({.valid_until = std::chrono::hours(-1)}, 2)}}, PIN);
  readers.insert("1", mixed);
  const auto tokens = list();
  ASSERT_THAT(tokens, SizeIs(1));
  const TokenCertificateEntry& token = tokens.front();
  EXPECT_EQ(token.token_id, token_id_of(person));
  EXPECT_EQ(token.provider, "VIRI-CA");
  EXPECT_EQ(token.company_name, "Công ty A");
  EXPECT_EQ(token.display_name, "VIRI-CA · Công ty A");
  EXPECT_EQ(token.certificate_serial, "00C4");
  EXPECT_EQ(token.certificate_fingerprint, person.certificate.sha256_fingerprint());
  EXPECT_EQ(token.tax_code, "0101234567");

  readers.remove("1");
  EXPECT_THAT(list(), IsEmpty());
}

TEST_F(TokenSigningTest, signs_many_digests_over_one_channel_after_one_pin) {
  readers.insert("0", other_card);
  list();
  const auto before = card.tally();
  const auto beside = other_card.tally();

  std::vector<Sha256> digests(256);
  for (std::size_t i = 0; i < digests.size(); ++i) digests[i] = sha256(as_bytes(std::to_string(i)));
  const auto signatures = sign(person, digests);
  ASSERT_TRUE(signatures) << signatures.error().message;
  ASSERT_THAT(*signatures, SizeIs(digests.size()));
  for (std::size_t i = 0; i < digests.size(); ++i)
    ASSERT_TRUE(person.certificate.verifies(DigestKind::sha256, digests[i], (*signatures)[i].signature)) << i;
  EXPECT_EQ(signatures->front().algorithm, "RSASSA-PKCS1-v1_5/SHA-256");
  EXPECT_EQ(signatures->front().signer_serial, "00C4");

  EXPECT_EQ(card.tally().channels - before.channels, 1);
  EXPECT_EQ(card.tally().pins_presented - before.pins_presented, 1);
  EXPECT_EQ(other_card.tally().channels, beside.channels) << "the other token need not be asked";
}

TEST_F(TokenSigningTest, signs_sha1_digests) {
  const Sha1 digest = sha1(as_bytes("hóa đơn"));
  const auto signature =
      runtime.run(adapter->sign_sha1_digest(token_id_of(person), digest, SecretText::copy_of(PIN)));
  ASSERT_TRUE(signature) << signature.error().message;
  EXPECT_TRUE(person.certificate.verifies(DigestKind::sha1, digest, signature->signature));
  EXPECT_EQ(signature->algorithm, "RSASSA-PKCS1-v1_5/SHA-1");
}

TEST_F(TokenSigningTest, keeps_the_last_pin_try_for_the_person) {
  EXPECT_EQ(pin_error(PIN), "");
  EXPECT_EQ(pin_error("123"), "invalid_request");
  card.set_tries(3);
  EXPECT_EQ(pin_error("87654321"), "pin_incorrect");
  EXPECT_EQ(pin_error("87654321"), "pin_incorrect");
  EXPECT_EQ(pin_error(PIN), "pin_retries_low");
  EXPECT_EQ(card.tries(), 1);
  card.set_tries(0);
  EXPECT_EQ(pin_error(PIN), "pin_blocked");
  card.set_faults({.in_answer = [](const SoftwareCard::Command& command, SoftwareCard::Answer& answer) {
    const bool asks_for_tries = command.instruction == 0x82 && command.data.empty();
    if (asks_for_tries) answer = {{}, 0x6983};  // "blocked", as other cards say it
  }});
  EXPECT_EQ(pin_error(PIN), "pin_blocked");
  EXPECT_EQ(sign(person, {Sha256{}}).error().code, "pin_blocked");
}

TEST_F(TokenSigningTest, signs_with_no_other_token_than_the_one_chosen) {
  const std::vector<Sha256> digest{sha256(as_bytes("tờ khai"))};
  list();
  readers.insert("1", other_card);
  EXPECT_EQ(sign(person, digest).error().code, "token_not_found");
  EXPECT_EQ(other_card.tally().pins_presented, 0);

  readers.insert("2", card);
  EXPECT_TRUE(sign(person, digest)) << "it moved to another reader";
  EXPECT_EQ(other_card.tally().pins_presented, 0);
}

TEST_F(TokenSigningTest, does_not_guess_between_two_tokens_with_one_certificate) {
  const std::vector<Sha256> digest{sha256(as_bytes("tờ khai"))};
  SoftwareCard copy({{person}}, "another PIN");
  readers.insert("2", copy);
  EXPECT_THAT(list(), SizeIs(1));
  EXPECT_EQ(sign(person, digest).error().code, "ambiguous_token");
  EXPECT_EQ(copy.tally().pins_presented + card.tally().pins_presented, 0);

  readers.remove("2");
  EXPECT_TRUE(sign(person, digest)) << "the other was pulled out meanwhile";

  SoftwareCard holds_it_twice({{person}, {person}}, PIN);
  readers.insert("1", holds_it_twice);
  EXPECT_THAT(list(), SizeIs(1));
  EXPECT_TRUE(sign(person, digest));
}

TEST_F(TokenSigningTest, says_when_the_token_refuses_or_answers_wrongly) {
  const std::vector<Sha256> digest{sha256(as_bytes("tờ khai"))};
  const auto when_signing = [&](SoftwareCard::Answer answer) {
    card.set_faults(
        {.in_answer = [answer](const SoftwareCard::Command& command, SoftwareCard::Answer& given) {
          if (command.instruction == 0x2A) given = answer;
        }});
    return sign(person, digest).error().code;
  };
  EXPECT_EQ(when_signing({{}, 0x6985}), "signing_failed");
  EXPECT_EQ(when_signing({Bytes(256, 7), 0x9000}), "signing_failed");
}

// Nobody need have looked at the tokens since.
TEST_F(TokenSigningTest, signs_nothing_beyond_the_end_of_the_certificate) {
  const UtcTime end = person.certificate.not_after().value();
  const auto outcome = [&] {
    const auto signatures = sign(person, std::vector(3, sha256(as_bytes("hóa đơn"))));
    return signatures ? "signed" : signatures.error().code;
  };
  now = end - std::chrono::seconds(1);
  EXPECT_EQ(outcome(), "signed");
  card.set_faults({.in_answer = [&, signatures = 0](const SoftwareCard::Command& command, auto&) mutable {
    if (command.instruction == 0x2A && ++signatures == 2) now = end;
  }});
  EXPECT_EQ(outcome(), "token_not_found") << "it ended in the middle of the batch";

  const int pins = card.tally().pins_presented;
  EXPECT_EQ(outcome(), "token_not_found");
  EXPECT_EQ(pin_error(PIN), "token_not_found");
  EXPECT_EQ(card.tally().pins_presented, pins);
}

TEST_F(TokenSigningTest, presents_the_pin_once_whatever_the_clock_says) {
  card.set_faults({.in_answer = [&](const SoftwareCard::Command& command, auto&) {
    if (command.instruction == 0x2A) clock_jumps = true;
  }});
  EXPECT_EQ(sign(person, {Sha256{}}).error().code, "token_not_found");
  EXPECT_EQ(card.tally().pins_presented, 1);
}

// One empty page.
Bytes small_pdf() {
  std::string pdf = "%PDF-1.4\n";
  std::vector<std::size_t> offsets;
  for (const char* object : {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                             "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]>>"}) {
    offsets.push_back(pdf.size());
    pdf += fmt::format("{} 0 obj{}endobj\n", offsets.size(), object);
  }
  const std::size_t table = pdf.size();
  pdf += "xref\n0 4\n0000000000 65535 f \n";
  for (const std::size_t offset : offsets) pdf += fmt::format("{:010} 00000 n \n", offset);
  pdf += fmt::format("trailer<</Size 4/Root 1 0 R>>\nstartxref\n{}\n%%EOF\n", table);
  return copy_bytes(as_bytes(pdf));
}

TEST_F(TokenSigningTest, signs_a_pdf_with_one_signature) {
  EXPECT_TRUE(runtime.run(adapter->prepare_pdf(token_id_of(person), "request", small_pdf())));
  EXPECT_EQ(card.tally().pins_presented, 0) << "a dry run";
  const int readings = card.tally().channels;

  PdfSignJob job{.signature_id = "ky-1",
                 .token_id = token_id_of(person),
                 .pdf = small_pdf(),
                 .pin = SecretText::copy_of(PIN)};
  const auto signed_pdf = runtime.run(adapter->sign_pdf(std::move(job)));
  ASSERT_TRUE(signed_pdf) << signed_pdf.error().message;
  EXPECT_EQ(signed_pdf->company_name, "Công ty A");
  EXPECT_EQ(signed_pdf->page_number, 1);
  EXPECT_EQ(signed_pdf->field_name, "ky-1");
  EXPECT_EQ(signed_pdf->certificate.sha256_fingerprint, person.certificate.sha256_fingerprint());
  EXPECT_EQ(signed_pdf->algorithm, "RSASSA-PKCS1-v1_5/SHA-256");
  EXPECT_TRUE(as_text(signed_pdf->pdf).starts_with(as_text(small_pdf())));
  EXPECT_EQ(card.tally().signatures, 1);
  EXPECT_EQ(card.tally().channels - readings, 1) << "the certificate is known already";
}

TEST_F(TokenSigningTest, signs_no_pdf_without_the_timestamp_that_was_asked_for) {
  PdfSignJob job{.signature_id = "ky-1",
                 .token_id = token_id_of(person),
                 .pdf = small_pdf(),
                 .pin = SecretText::copy_of(PIN),
                 .timestamp = true};
  EXPECT_EQ(runtime.run(adapter->sign_pdf(std::move(job))).error().code, "timestamp_not_configured");
  EXPECT_EQ(card.tally().pins_presented, 0);
}

TEST(CertificationAuthority, is_known_by_a_word_of_the_issuers_name) {
  for (const auto& [issuer, authority] :
       std::initializer_list<std::pair<const char*, const char*>>{{"VIRI-CA SHA-256", "VIRI-CA"},
                                                                  {"FPT Certification Authority", "FPT-CA"},
                                                                  {"fpt-ca", "FPT-CA"},
                                                                  {"VNPT Certification Authority", "VNPT-CA"},
                                                                  {"VNPTX Authority", "VNPTX Authority"},
                                                                  {"Another CA", "Another CA"}})
    EXPECT_EQ(certification_authority(make_identity({.issuer_name = issuer}).certificate), authority);
}

}  // namespace
}  // namespace vezuz_izev
