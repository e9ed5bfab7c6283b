#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/encoding.hpp"
#include "foundation/wanted_work.hpp"
#include "tests/support/software-token/software_ccid.hpp"
#include "viri-token/viri_token.hpp"

namespace vezuz_izev {
namespace {

using testing::software_ports;
using testing::SoftwareCard;
using Kind = ViriTokenError::Kind;

constexpr const char* PIN = "12345678";

// A token with three certificates: one to use, an expired one, and one whose key stands elsewhere.
struct Token : ::testing::Test {
  testing::Identity person = testing::make_identity({.serial_hex = "00C40100"}, 0);
  testing::Identity expired = testing::make_identity(
      {.serial_hex = "05", .valid_from = std::chrono::hours(-48), .valid_until = std::chrono::hours(-24)}, 1);
  testing::Identity foreign = testing::make_identity({.serial_hex = "0"}, 2);
  SoftwareCard card{{{person}, {expired}, {foreign, false}}, PIN};
  std::unique_ptr<TokenPorts> ports = software_ports({&card});

  CertificateChoice choice{person.certificate.sha256_fingerprint()};
  SecretText pin = SecretText::copy_of(PIN);
  SecretText wrong_pin = SecretText::copy_of("87654321");
  std::vector<Sha256> digests{sha256(as_bytes("tờ khai"))};

  Kind signing_failure(const SecretText& text) {
    const auto outcome = sign_sha256_digests_on_token(*ports, choice, text, digests);
    return outcome ? throw std::logic_error("it signed") : outcome.error().kind;
  }
};

TEST_F(Token, shows_its_certificates_in_order) {
  const auto found = read_token_certificates(*ports);
  ASSERT_TRUE(found) << found.error().display_text();
  ASSERT_EQ(found->size(), 3);
  const CardCertificate& first = (*found)[0].certificate;
  EXPECT_EQ(first.der(), person.certificate.der());
  EXPECT_EQ(first.certificate.serial(), "00C40100");
  EXPECT_EQ(first.serial_number, "C40100");
  EXPECT_EQ(first.label, "Công ty Cổ phần Thử Nghiệm");
  EXPECT_EQ((*found)[2].certificate.serial_number, "0");
  EXPECT_THAT(*found, ::testing::ElementsAre(
                          ::testing::Truly([](auto& c) { return c.certificate.has_private_key; }),
                          ::testing::Truly([](auto& c) { return c.certificate.has_private_key; }),
                          ::testing::Truly([](auto& c) { return !c.certificate.has_private_key; })));
}

TEST_F(Token, may_have_lost_other_certificates) {
  SoftwareCard old_card({{expired}, {foreign}, {person}}, PIN);
  const auto port = software_ports({&old_card});
  old_card.write_file(SoftwareCard::FIRST_CERTIFICATE, {});
  old_card.set_faults({.in_answer = [](const SoftwareCard::Command& command, SoftwareCard::Answer& answer) {
    const bool selects_the_second = command.instruction == 0xA4 && command.data == Bytes{0x31, 0x02};
    if (selects_the_second) answer = {{}, 0x6A82};
  }});
  const auto found = read_token_certificates(*port);
  ASSERT_TRUE(found) << found.error().display_text();
  ASSERT_EQ(found->size(), 1);
  EXPECT_EQ(found->front().certificate.der(), person.certificate.der());
  EXPECT_TRUE(sign_sha256_digests_on_token(*port, choice, pin, digests));
}

TEST_F(Token, signs_many_digests_with_one_channel_and_one_pin) {
  for (int i = 0; i < 255; ++i) digests.push_back(sha256(digests.back()));
  const auto signatures = sign_sha256_digests_on_token(*ports, choice, pin, digests);
  ASSERT_TRUE(signatures) << signatures.error().display_text();
  ASSERT_EQ(signatures->size(), digests.size());
  for (std::size_t i = 0; i < digests.size(); ++i)
    EXPECT_EQ((*signatures)[i].signature, person.sign(DigestKind::sha256, digests[i])) << i;
  EXPECT_TRUE(signatures->front().verified);
  EXPECT_EQ(card.tally().channels, 1);
  EXPECT_EQ(card.tally().pins_presented, 1);
}

TEST_F(Token, keeps_the_last_pin_try_for_its_owner) {
  card.set_tries(3);
  const auto refused = verify_pin_on_token(*ports, choice, wrong_pin);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().display_text(), "token rejected the PIN; 2 tries remaining");
  EXPECT_EQ(signing_failure(wrong_pin), Kind::pin_rejected);
  const int presented = card.tally().pins_presented;

  EXPECT_EQ(card.tries(), 1);
  const auto kept = verify_pin_on_token(*ports, choice, pin);
  ASSERT_FALSE(kept);
  EXPECT_EQ(kept.error().display_text(), "refusing PIN authentication with 1 tries remaining");
  EXPECT_EQ(signing_failure(pin), Kind::pin_tries_too_low);
  EXPECT_EQ(card.tally().pins_presented, presented);

  card.set_tries(2);
  EXPECT_TRUE(verify_pin_on_token(*ports, choice, pin));
  EXPECT_EQ(card.tries(), SoftwareCard::ALL_TRIES);
}

TEST_F(Token, does_not_see_a_pin_that_cannot_be_one) {
  using namespace std::string_view_literals;
  for (const auto text : {""sv, "123"sv, "12345678901234567"sv, "12\0004"sv})
    EXPECT_EQ(signing_failure(SecretText::copy_of(text)), Kind::invalid_argument) << text;
  EXPECT_EQ(card.tally().pins_presented, 0);
}

TEST_F(Token, is_found_by_any_name_of_its_certificate) {
  const std::string thumbprint = hex_upper(sha1(person.certificate.der()));
  for (const std::string& id :
       {person.certificate.sha256_fingerprint(), thumbprint, std::string(" 0x00 c4:01-00 ")})
    EXPECT_TRUE(verify_pin_on_token(*ports, {id}, pin)) << id;
  for (const char* id : {"", " : ", "0x", "C4 01 0G"})
    EXPECT_EQ(verify_pin_on_token(*ports, {id}, pin).error().kind, Kind::invalid_argument) << id;
}

TEST_F(Token, is_told_from_another_that_took_its_place) {
  const auto replacement = testing::make_identity({.serial_hex = "07"}, 3);
  SoftwareCard other({{replacement}}, PIN);
  const auto both = software_ports({&other, &card});
  EXPECT_TRUE(sign_sha256_digests_on_token(*both, choice, pin, digests));
  EXPECT_EQ(other.tally().pins_presented, 0);
  const auto swapped = software_ports({&other});
  EXPECT_EQ(sign_sha256_digests_on_token(*swapped, choice, pin, digests).error().kind, Kind::not_found);
}

TEST_F(Token, with_other_start_keys_opens_only_to_them) {
  CertificateChoice other_keys = choice;
  other_keys.start_keys.authentication[0] ^= 1;
  EXPECT_EQ(verify_pin_on_token(*ports, other_keys, pin).error().kind, Kind::not_found);
  EXPECT_EQ(read_token_certificates(*ports, other_keys.start_keys).error().kind, Kind::protocol);
}

TEST_F(Token, is_given_no_pin_when_nobody_waits_for_it) {
  std::stop_source caller;
  const WantedWork work(caller.get_token());
  card.set_faults({.in_answer = [&](const SoftwareCard::Command& command, SoftwareCard::Answer&) {
    const bool is_challenge = command.instruction == 0x84;
    if (is_challenge) caller.request_stop();
  }});
  EXPECT_THROW([[maybe_unused]] const auto accepted = verify_pin_on_token(*ports, choice, pin), WorkUnwanted);
  EXPECT_EQ(card.tally().pins_presented, 0);
}

TEST_F(Token, makes_no_further_signature_when_nobody_waits_for_them) {
  std::stop_source caller;
  const WantedWork work(caller.get_token());
  int signatures = 0;
  card.set_faults({.in_answer = [&](const SoftwareCard::Command& command, SoftwareCard::Answer&) {
    if (command.instruction == 0x2A && ++signatures == 2) caller.request_stop();
  }});
  digests.resize(5);
  EXPECT_THROW([[maybe_unused]] const auto made = sign_sha256_digests_on_token(*ports, choice, pin, digests),
               WorkUnwanted);
  EXPECT_EQ(card.tally().signatures, 2);
}

}  // namespace
}  // namespace vezuz_izev
