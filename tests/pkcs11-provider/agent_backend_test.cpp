#include "pkcs11-provider/agent_backend.hpp"

#include "foundation/der.hpp"
#include "foundation/encoding.hpp"
#include "pkcs11-provider/agent_catalog.hpp"
#include "tests/pkcs11-provider/agent_test.hpp"
#include "tests/support/software_holder.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using namespace std::chrono_literals;
using bridge_protocol::CatalogToken;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

class ThroughTheAgent : public AgentTest {
 protected:
  Application program{[this] { return std::make_unique<AgentBackend>(clock); }};
  const CK_SESSION_HANDLE session = program.open(agent.token.token_id);
};

TEST_F(ThroughTheAgent, a_program_signs_what_the_person_approves) {
  EXPECT_EQ(program.login(session, "99999999"), CKR_PIN_INCORRECT);
  ASSERT_EQ(program.login(session, PIN), CKR_OK);
  ASSERT_EQ(program.sign(session), CKR_OK);
  EXPECT_TRUE(is_signature(program.signature, agent.token.certificate_der));
  EXPECT_THAT(agent.user->dialogs().at(0).website.value(),
              HasSubstr("test-pkcs11-provider (PID " + std::to_string(getpid())));

  agent.user->follow([](const auto&) { return testing::refusal(); });
  EXPECT_EQ(program.sign(session), CKR_FUNCTION_REJECTED);
  EXPECT_EQ(program.state(session), CKS_RO_USER_FUNCTIONS);
}

TEST_F(ThroughTheAgent, every_login_gives_its_lease_back) {
  for (int i = 0; i <= 128; ++i) {
    ASSERT_EQ(program.login(session, PIN), CKR_OK) << i;
    ASSERT_EQ(program.module.logout(session), CKR_OK);
  }
}

TEST_F(ThroughTheAgent, no_signature_is_handed_on_that_does_not_verify) {
  ASSERT_EQ(program.login(session, PIN), CKR_OK);
  agent.backend->tamper = [](auto& signatures) { signatures[0].signature[9] ^= 1; };
  EXPECT_EQ(program.sign(session), CKR_DEVICE_ERROR);
  agent.backend->tamper = [](auto& signatures) { signatures[0].algorithm = ""; };
  EXPECT_EQ(program.sign(session), CKR_DEVICE_ERROR);
}

TEST_F(ThroughTheAgent, a_login_is_over_when_its_time_is_or_the_agent_was_restarted) {
  ASSERT_EQ(program.login(session, PIN), CKR_OK);
  now += 8h;
  EXPECT_EQ(program.sign(session), CKR_USER_NOT_LOGGED_IN);
  EXPECT_THAT(agent.user->dialogs(), IsEmpty());

  ASSERT_EQ(program.login(session, PIN), CKR_OK);
  const std::uint16_t port = agent.server.port();
  agent.runtime.run(agent.server.stop());
  const auto executor = agent.runtime.executor();
  const HttpServer restarted(
      executor, BoundSocket::open("127.0.0.1", port).value(),
      pkcs11_bridge_rules(executor, home / ".local/state/vezuz_izev/client.sqlite", agent.service).value());
  EXPECT_EQ(program.sign(session), CKR_USER_NOT_LOGGED_IN);
  ASSERT_EQ(program.login(session, PIN), CKR_OK);
  EXPECT_EQ(program.sign(session), CKR_OK);
}

TEST_F(ThroughTheAgent, the_list_of_tokens_is_a_second_old_at_most_and_fresh_for_a_login) {
  const TokenCertificateEntry second = agent.backend->plug_in(testing::make_identity({}, 1), "2");
  agent.notice_tokens();
  now += 1s;
  EXPECT_THAT(program.slots(), SizeIs(1));
  now += 1ns;
  EXPECT_THAT(program.slots(), SizeIs(2));

  agent.backend->unplug(agent.token.token_id);
  agent.notice_tokens();
  EXPECT_EQ(program.login(session, PIN), CKR_TOKEN_NOT_PRESENT);
  EXPECT_EQ(program.slots(), std::vector{derive_slot_id(second.token_id)});
}

TEST_F(ThroughTheAgent, the_token_of_another_machine_signs_without_a_pin) {
  RemoteTokenEntry shared{agent.token,
                          agent.token.token_id,
                          {"https://pkcs11.invalid"},
                          std::make_shared<testing::SoftwareHolder>(agent.backend)};
  shared.token.token_id = "remote:1";
  shared.token.remote = true;
  shared.token.authentication_label = "Ke toan";
  agent.service->remote_tokens->entries["remote:1"] = shared;
  now += 2s;

  CK_TOKEN_INFO info;
  ASSERT_EQ(program.module.get_token_info(derive_slot_id("remote:1"), &info), CKR_OK);
  EXPECT_EQ(as_text(info.model), "REMOTE · Ke toa");
  EXPECT_TRUE(info.flags & CKF_PROTECTED_AUTHENTICATION_PATH);
  const CK_SESSION_HANDLE remote = program.open("remote:1");
  ASSERT_EQ(program.login(remote, ""), CKR_OK);
  EXPECT_EQ(program.sign(remote), CKR_OK);
}

void put_certificate(CatalogToken& token, const Bytes& der) {
  token.certificate_der_base64url = base64url(der);
  token.certificate_fingerprint = hex_lower(sha256(der));
}

// Nobody here checks the authority's signature, so any key can stand in a certificate.
void put_key(CatalogToken& token, const char* algorithm, const Bytes& modulus, std::uint64_t exponent) {
  const Bytes key = der::sequence({der::unsigned_integer(modulus), der::integer(exponent)});
  const Bytes kind = der::sequence({der::object_identifier(algorithm), der::null()});
  const Bytes name = der::sequence({}), time = der::time({}), no_unused_bits{0};
  const Bytes fields =
      der::sequence({der::integer(5), kind, name, der::sequence({time, time}), name,
                     der::sequence({kind, der::value(der::BIT_STRING, {no_unused_bits, key})})});
  put_certificate(token, der::sequence({fields, kind, der::value(der::BIT_STRING, {no_unused_bits})}));
}

CatalogToken sound_token() {
  CatalogToken token{.token_id = "a",
                     .provider = "CA",
                     .display_name = "Công ty A",
                     .min_pin_len = 4,
                     .max_pin_len = 16,
                     .mechanisms = {"CKM_SHA256_RSA_PKCS"}};
  put_certificate(token, testing::make_identity({.serial_hex = "8001"}).certificate.der());
  return token;
}

TEST(AgentCatalog, becomes_records_with_the_parts_of_each_certificate) {
  const BackendToken record = catalog_to_token_records({1, {sound_token()}}).value().at(0);
  EXPECT_EQ(record.key_label, "Công ty A signing key");
  EXPECT_EQ(record.model, "LOCAL");
  EXPECT_EQ(record.key_id, copy_bytes(sha256(record.certificate_der)));
  EXPECT_EQ(hex_upper(record.serial_number_der), "0203008001");
  EXPECT_EQ(hex_upper(record.public_exponent), "010001");
  EXPECT_THAT(record.modulus, SizeIs(256));
  EXPECT_EQ(first_text(parse_name(record.issuer_der).value(), COMMON_NAME_TYPE), "FPT-CA Thử Nghiệm");
}

TEST(AgentCatalog, is_refused_whole_for_one_token_that_does_not_hold_together) {
  static constexpr const char* RSA = "1.2.840.113549.1.1.1";
  const std::pair<void (*)(CatalogToken&), const char*> cases[] = {
      {[](auto& token) { put_key(token, RSA, Bytes(512, 0xFF), 3); }, "sound"},
      {[](auto& token) { token.token_id = "b"; }, "duplicate token ID"},
      {[](auto& token) { token.certificate_subject = "a\nb"; }, "invalid token metadata"},
      {[](auto& token) { token.quota_remaining = -1; }, "invalid token metadata"},
      {[](auto& token) { token.source = bridge_protocol::TokenSource::remote; }, "inconsistent"},
      {[](auto& token) { token.certificate_der_base64url += "="; }, "certificate encoding"},
      {[](auto& token) { put_certificate(token, {}); }, "certificate size"},
      {[](auto& token) { token.certificate_fingerprint.pop_back(); }, "fingerprint mismatch"},
      {[](auto& token) { put_certificate(token, {0x30, 0}); }, "invalid PKCS#11 certificate: "},
      {[](auto& token) {
         put_certificate(token, joined({*decode_base64url(token.certificate_der_base64url), Bytes{0}}));
       },
       "trailing data"},
      {[](auto& token) { put_key(token, "1.2.840.10045.2.1", Bytes(256, 0xFF), 3); }, "is not RSA"},
      {[](auto& token) { put_key(token, RSA, Bytes(513, 0xFF), 3); }, "invalid PKCS#11 RSA public key"},
      {[](auto& token) { put_key(token, RSA, Bytes(256, 0xFE), 3); }, "invalid PKCS#11 RSA public key"},
      {[](auto& token) { put_key(token, RSA, Bytes(256, 0xFF), 1); }, "invalid PKCS#11 RSA public key"},
      {[](auto& token) { token.mechanisms = {"CKM_RSA_PKCS"}; }, "unsupported mechanism"},
      {[](auto& token) { token.mechanisms.push_back(token.mechanisms[0]); }, "duplicate mechanisms"},
      {[](auto& token) { token.mechanisms.clear(); }, "no RSA signing mechanism"},
  };
  for (const auto& one : cases) {
    std::vector tokens(2, sound_token());
    tokens[0].token_id = "b";
    one.first(tokens[1]);
    const auto records = catalog_to_token_records({1, tokens});
    EXPECT_THAT(records ? "sound" : records.error().text, HasSubstr(one.second)) << "case " << &one - cases;
  }
  EXPECT_FALSE(catalog_to_token_records({2, {}}));
}

}  // namespace
}  // namespace vezuz_izev::pkcs11_provider
