#include <gtest/gtest.h>

#include <random>

#include "foundation/der.hpp"
#include "tests/support/software-token/software_ccid.hpp"
#include "viri-token/card_facts.hpp"
#include "viri-token/viri_token.hpp"

// A card is a stranger until it has proven itself, and its files may be damaged even then.
namespace vezuz_izev {
namespace {

using testing::SoftwareCard;
using testing::SoftwareCcid;
using Answer = SoftwareCard::Answer;
using Command = SoftwareCard::Command;

constexpr std::uint8_t READ = 0xB0, SELECT = 0xA4, SIGN = 0x2A, PIN = 0x82, CHALLENGE = 0x84;

struct Stranger {
  testing::Identity person = testing::make_identity();
  SoftwareCard card{{{person}}, "12345678"};
  SoftwareCcid::Habits habits = {};

  // What a caller would see of reading and then signing: a text for people, or nothing when all went well.
  std::string complaint() {
    const auto ports = testing::software_ports({&card}, habits);
    const auto found = read_token_certificates(*ports);
    if (!found) return found.error().display_text();
    const Sha256 digest = sha256(as_bytes("x"));
    const auto signatures = sign_sha256_digests_on_token(*ports, {person.certificate.sha256_fingerprint()},
                                                         SecretText::copy_of("12345678"), {&digest, 1});
    if (!signatures) return signatures.error().display_text();
    const bool is_true =
        person.certificate.verifies(DigestKind::sha256, digest, signatures->front().signature);
    return is_true ? "" : "returned a wrong signature";
  }
};

TEST(HostileCard, is_refused_with_a_reason) {
  const auto when = [](std::uint8_t instruction, auto change) {
    return [=](const Command& command, Answer& answer) {
      if (command.instruction == instruction) change(command, answer);
    };
  };
  struct Case {
    const char* name;
    const char* complaint;
    std::function<void(const Command&, Answer&)> fault;
  };
  const Case cases[] = {
      {"no application", "ePass2003 application DF was not found",
       when(SELECT,
            [](auto& command, auto& answer) {
              if (command.data == Bytes{0x50, 0x15}) answer = {{}, 0x6A82};
            })},
      {"file without a size", "token did not tell the size of file 5031",
       when(SELECT, [](auto&, auto& answer) { answer.data = {0x6F, 0x00}; })},
      {"file of absurd size that never ends", "token object directory is malformed",
       [](auto& command, auto& answer) {
         if (command.instruction == SELECT) answer.data = {0x6F, 0x06, 0x80, 0x04, 0xFF, 0xFF, 0xFF, 0xFF};
         if (command.instruction == READ) answer = {Bytes(command.expected_length, 0xA4), 0x9000};
       }},
      {"more than was read", "token returned more than was read",
       when(READ, [](auto&, auto& answer) { answer.data.resize(230, 0x30); })},
      {"nothing at all", "certificate parsing failed: file 3101 holds no whole object",
       when(READ,
            [](auto& command, auto& answer) {
              if (command.expected_length == 216 && answer.data.size() > 1 && answer.data[1] == 0x82)
                answer.data.clear();
            })},
      {"short challenge", "PIN challenge has an unexpected length",
       when(CHALLENGE, [](auto&, auto& answer) { answer.data.resize(7); })},
      {"tries that cannot be", "PIN retry query returned unexpected SW=9000",
       when(PIN,
            [](auto& command, auto& answer) {
              if (command.data.empty()) answer = {};
            })},
      {"PIN refused for another reason", "token rejected the PIN",
       when(PIN,
            [](auto& command, auto& answer) {
              if (!command.data.empty()) answer = {{}, 0x6983};
            })},
      {"refusal to sign", "signing returned unexpected SW=6985",
       when(SIGN, [](auto&, auto& answer) { answer = {{}, 0x6985}; })},
      {"short signature", "token returned an unexpected signature length",
       when(SIGN, [](auto&, auto& answer) { answer.data.pop_back(); })},
      {"signature of something else",
       "signature verification failed: signature does not fit the certificate's public key",
       when(SIGN, [](auto&, auto& answer) { answer.data[9] ^= 1; })},
  };
  for (const Case& c : cases) {
    Stranger stranger;
    stranger.card.set_faults({.in_answer = c.fault});
    EXPECT_EQ(stranger.complaint(), c.complaint) << c.name;
  }
}

TEST(HostileCard, may_fill_its_lists_with_anything) {
  const SoftwareCard model({{testing::make_identity()}}, "12345678");
  const Bytes list = model.file(SoftwareCard::CERTIFICATE_LIST);
  const Bytes entry(list.begin(),
                    list.begin() + static_cast<std::ptrdiff_t>(der::size_told_by(list).value()));
  Bytes endless;
  while (endless.size() < 0x7000) endless.insert(endless.end(), entry.begin(), entry.end());
  const Bytes directory_entry = der::value(0xA4, {der::sequence({der::octet_string(Bytes{0x44, 0x04})})});
  Bytes endless_directory;
  while (endless_directory.size() < 0x7000)
    endless_directory.insert(endless_directory.end(), directory_entry.begin(), directory_entry.end());

  struct Case {
    std::uint16_t file;
    Bytes contents;
    const char* complaint;
  };
  const Case cases[] = {
      {SoftwareCard::CERTIFICATE_LIST, endless, "token object list is too long"},
      {card_facts::DIRECTORY, endless_directory, "token object directory is too long"},
      {SoftwareCard::CERTIFICATE_LIST, {0x30, 0x82, 0xFF, 0xFF, 0x00}, "token object list is malformed"},
      {SoftwareCard::CERTIFICATE_LIST, der::sequence({der::sequence({})}), "token object list is malformed"},
      {SoftwareCard::FIRST_CERTIFICATE, der::sequence({der::sequence({})}),
       "certificate parsing failed: token object is not an X.509 certificate"},
      {SoftwareCard::FIRST_CERTIFICATE, {}, "certificate parsing failed: file 3101 holds no whole object"},
      {SoftwareCard::KEY_LIST, {}, "no connected ePass2003 token contains the requested certificate"},
  };
  for (const Case& c : cases) {
    Stranger stranger;
    stranger.card.write_file(c.file, c.contents);
    EXPECT_EQ(stranger.complaint(), c.complaint);
  }
}

// Whatever is damaged, on the wire or inside: a true signature, or an error.
TEST(HostileCard, never_gets_a_wrong_signature_through) {
  std::mt19937 chance(20260301);
  const auto damage = [&chance](Bytes& bytes) {
    if (bytes.empty() || chance() % 12 != 0) return;
    switch (chance() % 4) {
      case 0:
        bytes.resize(chance() % bytes.size());
        break;
      case 1:
        bytes.insert(bytes.end(), chance() % 300, static_cast<std::uint8_t>(chance()));
        break;
      default:
        bytes[chance() % bytes.size()] ^= static_cast<std::uint8_t>(1 + chance() % 255);
    }
  };
  int complaints = 0;
  for (int round = 0; round < 600; ++round) {
    Stranger stranger;
    switch (round % 3) {
      case 0:
        stranger.card.set_faults({.in_answer = [&](const Command&, Answer& answer) { damage(answer.data); }});
        break;
      case 1:
        stranger.card.set_faults({.on_wire = damage});
        break;
      default:
        stranger.habits.on_wire = damage;
    }
    const std::string complaint = stranger.complaint();
    EXPECT_NE(complaint, "returned a wrong signature") << "round " << round;
    complaints += !complaint.empty();
  }
  EXPECT_GT(complaints, 300);
}

}  // namespace
}  // namespace vezuz_izev
