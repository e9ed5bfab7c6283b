#include "integrations/pkcs11/catalog.hpp"

#include "tests/pkcs11/bridge_test.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

using namespace testing;
using ::testing::HasSubstr;
using Entries = std::vector<TokenCertificateEntry>;

class BridgeCatalog : public BridgeTest {
 protected:
  std::string verdict(const Entries& tokens) {
    const auto catalog = build_token_catalog(*bridge.service, tokens);
    return catalog ? fmt::format("{} listed", catalog->size()) : catalog.error().message;
  }
};

TEST_F(BridgeCatalog, tells_all_that_a_slot_is_made_of) {
  const TokenCertificateEntry& token = bridge.token;
  EXPECT_EQ(get(TOKENS_PATH),
            fmt::format(R"(200 {{"protocolVersion":1,"tokens":[{{"tokenId":"{}","provider":"{}",)"
                        R"("companyName":"{}","displayName":"{}","taxCode":"0101234567",)"
                        R"("certificateSubject":"{}","certificateSerial":"5404FFEE0102030405060708",)"
                        R"("certificateFingerprint":"{}","certificateDerBase64url":"{}","source":"local",)"
                        R"("authentication":"usb_pin","authenticationLabel":null,"quotaRemaining":null,)"
                        R"("minPinLen":4,"maxPinLen":16,"mechanisms":["CKM_SHA256_RSA_PKCS"]}}]}})",
                        token.token_id, token.provider, token.company_name, token.display_name,
                        token.certificate_subject, token.certificate_fingerprint,
                        base64url(token.certificate_der)));
}

TEST_F(BridgeCatalog, shows_a_shared_token_only_while_it_is_granted_to_programs) {
  const std::string programs(NATIVE_APPLICATIONS_ORIGIN);
  const auto listed = [&] { return record_in<CatalogResponse>(get(TOKENS_PATH)).tokens.size(); };
  share_token({programs});
  EXPECT_THAT(
      get(TOKENS_PATH),
      HasSubstr(R"("source":"remote","authentication":"system_user_verification",)"
                R"("authenticationLabel":"Máy kế toán","quotaRemaining":null,"minPinLen":0,"maxPinLen":0)"));

  share_token({"https://portal.example", "https://*.invalid"});
  EXPECT_EQ(listed(), 1);
  ASSERT_TRUE(bridge.service->store->record_website_pairing(programs));
  EXPECT_EQ(listed(), 1);
  ASSERT_TRUE(bridge.service->store->grant_token_to_website(programs, "remote:1", false, true));
  EXPECT_EQ(listed(), 2);
}

TEST_F(BridgeCatalog, passes_over_what_cannot_sign_and_fails_on_what_cannot_be_told) {
  constexpr const char* INVALID = "token catalog contains invalid or oversized PKCS#11 metadata";
  const std::pair<void (*)(TokenCertificateEntry&), const char*> cases[] = {
      {[](auto& token) { token.status = "reconnecting"; }, "1 listed"},
      {[](auto& token) { token.certificate_der.clear(); }, "1 listed"},
      {[](auto& token) { token.quota_remaining = 0; }, "1 listed"},
      {[](auto& token) { token.quota_remaining = 1; }, "2 listed"},
      {[](auto& token) { token.company_name = ""; }, "2 listed"},
      {[](auto& token) { token.certificate_der.resize(65536); }, "2 listed"},
      {[](auto& token) { token.certificate_der.resize(65537); }, INVALID},
      {[](auto& token) { token.provider = std::string(257, 'p'); }, INVALID},
      {[](auto& token) { token.display_name = "a\tb"; }, INVALID},
  };
  for (const auto& one : cases) {
    Entries tokens(2, bridge.token);
    one.first(tokens[1]);
    EXPECT_EQ(verdict(tokens), one.second) << "case " << &one - cases;
  }
}

TEST_F(BridgeCatalog, leaves_out_a_shared_token_for_which_the_module_would_refuse_all) {
  share_token({std::string(NATIVE_APPLICATIONS_ORIGIN)});
  const TokenCertificateEntry shared = bridge.service->remote_tokens->entries.at("remote:1").token;
  EXPECT_EQ(verdict({bridge.token, shared}), "2 listed");

  static constexpr auto put_certificate = [](TokenCertificateEntry& token, Bytes der) {
    token.certificate_fingerprint = hex_upper(sha256(der));
    token.certificate_der = std::move(der);
  };
  void (*const oddities[])(TokenCertificateEntry&) = {
      [](auto& token) { token.display_name = "a\tb"; },
      [](auto& token) { token.certificate_fingerprint.back() ^= 1; },
      [](auto& token) { put_certificate(token, {0x30, 0}); },
      [](auto& token) { put_certificate(token, joined({token.certificate_der, Bytes{0}})); },
      [](auto& token) {  // an even exponent
        Bytes der = token.certificate_der;
        std::ranges::search(der, Bytes{2, 3, 1, 0, 1}).back() = 2;
        put_certificate(token, der);
      },
  };
  for (const auto& spoil : oddities) {
    Entries tokens{bridge.token, shared};
    spoil(tokens[1]);
    EXPECT_EQ(verdict(tokens), "1 listed") << "case " << &spoil - oddities;
  }

  Entries crowd(300, shared);
  crowd.front() = bridge.token;
  EXPECT_EQ(verdict(crowd), "256 listed");
}

TEST_F(BridgeCatalog, is_bounded_in_number_and_size) {
  EXPECT_EQ(verdict(Entries(256, bridge.token)), "256 listed");
  EXPECT_EQ(verdict(Entries(257, bridge.token)), "PKCS#11 token catalog exceeds the supported limit");
  TokenCertificateEntry large = bridge.token;
  large.certificate_der.resize(65536);
  EXPECT_EQ(verdict(Entries(48, large)), "48 listed");
  EXPECT_EQ(verdict(Entries(49, large)), "PKCS#11 token catalog exceeds the supported size");
}

}  // namespace
}  // namespace vezuz_izev::pkcs11
