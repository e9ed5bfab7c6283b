#include "foundation/der.hpp"
#include "foundation/encoding.hpp"
#include "pkcs11-provider/standalone_backend.hpp"
#include "tests/pkcs11-provider/agent_test.hpp"
#include "tests/support/software-token/software_ccid.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using testing::Identity;
using ::testing::IsEmpty;
using testing::make_identity;
using testing::SoftwareCard;

std::string token_id_of(const Identity& identity) {
  return "viri:" + hex_lower(sha256(identity.certificate.der()));
}

Identity from_viri(int key_number) {
  return make_identity({.issuer_name = "VIRI ROOT CA"}, key_number);
}

class Standalone : public AgentTest {
 protected:
  Standalone() { set("VEZUZ_IZEV_PKCS11_STANDALONE", "1"); }

  CK_SESSION_HANDLE open_logged_in() {
    const CK_SESSION_HANDLE session = program.open(token_id_of(person));
    EXPECT_EQ(program.login(session, PIN), CKR_OK);
    return session;
  }

  const Identity person = from_viri(0);
  SoftwareCard card{{{person}}, std::string(PIN)};
  std::vector<SoftwareCard*> plugged_in{&card};
  Application program{[this] {
    return std::make_unique<StandaloneBackend>([this] { return testing::software_ports(plugged_in); }, clock);
  }};
};

TEST_F(Standalone, signs_on_the_card_and_leaves_the_agent_out) {
  const CK_SESSION_HANDLE session = open_logged_in();
  ASSERT_EQ(program.sign(session), CKR_OK);
  EXPECT_TRUE(is_signature(program.signature, person.certificate.der()));
  EXPECT_THAT(agent.history(), IsEmpty());

  plugged_in.clear();
  EXPECT_EQ(program.sign(session), CKR_TOKEN_NOT_PRESENT);
  EXPECT_THAT(program.slots(), IsEmpty());
}

TEST_F(Standalone, offers_the_first_viri_certificate_that_has_its_key) {
  std::vector<Identity> issued{from_viri(0), from_viri(1), from_viri(2)};
  std::ranges::sort(issued, {}, token_id_of);
  SoftwareCard mixed({{issued[2]}, {issued[0], false}, {make_identity({}, 3)}, {issued[1]}},
                     std::string(PIN));
  plugged_in = {&mixed};
  EXPECT_EQ(program.slots(), std::vector{derive_slot_id(token_id_of(issued[1]))});

  now += 2s;
  program.slots();
  EXPECT_EQ(mixed.tally().channels, 1);
  now += 1ns;
  program.slots();
  EXPECT_EQ(mixed.tally().channels, 2);
}

TEST_F(Standalone, lists_its_slots_beside_a_card_that_does_not_wake_up) {
  card.oversleep(100);
  EXPECT_THAT(program.slots(), IsEmpty());
}

TEST_F(Standalone, never_spends_the_last_try) {
  const CK_SESSION_HANDLE session = program.open(token_id_of(person));
  card.set_tries(2);
  EXPECT_EQ(program.login(session, std::string("1234\0", 5)), CKR_PIN_INVALID);
  EXPECT_EQ(program.login(session, "99999999"), CKR_PIN_INCORRECT);
  EXPECT_EQ(program.login(session, PIN), CKR_PIN_LOCKED);
  EXPECT_EQ(card.tries(), 1);
}

TEST_F(Standalone, asks_the_agent_once_the_setting_is_taken_back) {
  const CK_SESSION_HANDLE session = open_logged_in();
  set("VEZUZ_IZEV_PKCS11_STANDALONE", "true");
  ASSERT_EQ(program.sign(session), CKR_OK);
  EXPECT_EQ(agent.history().at(0).digest_sha256, hex_upper(sha256(as_bytes(Application::DATA))));
  EXPECT_THAT(agent.history().at(0).result_json.value(), HasSubstr(hex_upper(sha256(program.signature))));

  agent.user->follow([](const auto&) { return testing::refusal(); });
  EXPECT_EQ(program.sign(session), CKR_FUNCTION_REJECTED);
  look_at(BoundSocket::open("127.0.0.1", 0)->port());
  EXPECT_EQ(program.sign(session), CKR_DEVICE_ERROR);
  EXPECT_EQ(card.tally().signatures, 1);

  look_at(agent.server.port());
  agent.user->follow([](const auto&) { return testing::approval(); });
  card.set_tries(1);
  EXPECT_EQ(program.sign(session), CKR_PIN_LOCKED);
  EXPECT_EQ(agent.history().at(0).error_code, "pin_locked");
}

TEST_F(Standalone, keeps_a_signature_of_which_the_agent_cannot_be_told) {
  const CK_SESSION_HANDLE session = open_logged_in();
  set("VEZUZ_IZEV_PKCS11_STANDALONE", std::nullopt);
  card.set_faults({.on_wire = [this](Bytes&) { agent.server.shut_down(); }});
  EXPECT_EQ(program.sign(session), CKR_OK);
  EXPECT_EQ(agent.history().at(0).state, SigningRequestState::signing);
}

TEST(ViriIssuer, is_known_by_country_organisation_and_name) {
  constexpr std::uint8_t TELETEX_STRING = 20;
  struct Case {
    const char *country, *organisation, *name;
    bool is_viri;
    std::uint8_t tag = der::UTF8_STRING;
  };
  for (const Case& one : {Case{"VN", "Công ty Cổ phần VIRI", "VIRI-CA SHA256", true},
                          {"vn", "viri", " viri \u00A0root\tca ", true},
                          {"US", "VIRI", "VIRI-CA", false},
                          {"VN", "VIRIJSC", "VIRI-CA", false},
                          {"VN", "VIRI", "VIRI-CA SHA-512", false},
                          {"VN", "VIRI", "VIRI-CA", false, TELETEX_STRING}})
    EXPECT_EQ(viri_issuer_filter({{"2.5.4.6", der::UTF8_STRING, copy_bytes(as_bytes(one.country))},
                                  {"2.5.4.10", der::UTF8_STRING, copy_bytes(as_bytes(one.organisation))},
                                  {"2.5.4.3", one.tag, copy_bytes(as_bytes(one.name))}}),
              one.is_viri)
        << one.country << " / " << one.organisation << " / " << one.name;
}

}  // namespace
}  // namespace vezuz_izev::pkcs11_provider
