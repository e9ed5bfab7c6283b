#include "bridge-protocol/bridge_protocol.hpp"

#include <gtest/gtest.h>

#include "foundation/encoding.hpp"

namespace vezuz_izev::bridge_protocol {
namespace {

const std::string KEY(43, 'A');

TEST(BridgeProofs, agree_with_the_protocols_vectors) {
  const std::string request = request_mac(KEY, "GET", "/health", 1700000000, "n1", {});
  EXPECT_EQ(request, "3CFF3372B6B428E0EE316AB7CB6CE399658CF6FE2FF27A59B51DDF04594D6FEE");
  const auto body = R"({"protocolVersion":1,"service":"pkcs11-confirmation-bridge","status":"ok"})";
  EXPECT_EQ(reply_mac(KEY, "n1", 200, as_bytes(body)),
            "0EA45CEC2090938C67A76E59A01BC990146C3347528E5EB5F1AA92A6311DCF49");
}

TEST(BridgeProofs, match_in_either_case_and_only_whole) {
  const std::string mac = request_mac(KEY, "GET", "/health", 1700000000, "n1", {});
  std::string lower = mac;
  for (char& digit : lower) digit = static_cast<char>(std::tolower(digit));
  EXPECT_TRUE(mac_matches(mac, lower));
  for (const std::string& wrong : {mac.substr(1), mac + "0", "0" + mac.substr(1), std::string()})
    EXPECT_FALSE(mac_matches(mac, wrong)) << wrong;
}

TEST(BridgePin, opens_only_for_the_login_it_was_sealed_for) {
  const LoginBinding login{"request-1", "viri:ab", "CDEF"};
  const SealedPin sealed = seal_pin(KEY, login, SecretText::copy_of("123456"));
  EXPECT_EQ(sealed.ciphertext.size(), 6u + 16u);
  ASSERT_TRUE(open_pin(KEY, login, sealed));
  EXPECT_EQ(open_pin(KEY, login, sealed)->view(), "123456");
  EXPECT_FALSE(open_pin(KEY, {"request-2", "viri:ab", "CDEF"}, sealed));
  EXPECT_FALSE(open_pin(KEY + "A", login, sealed));

  // Sealed by another program: modules and agents of different builds must understand each other.
  const SealedPin from_outside{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11},
                               decode_hex("358D01820FA1FED344333D39BB6EB80155CA0828265E").value()};
  ASSERT_TRUE(open_pin(KEY, login, from_outside));
  EXPECT_EQ(open_pin(KEY, login, from_outside)->view(), "123456");
}

}  // namespace
}  // namespace vezuz_izev::bridge_protocol
