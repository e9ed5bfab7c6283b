#include "bridge-protocol/records.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev::bridge_protocol {
namespace {

// Both ends share one reader and one writer, so only these texts can tell that they speak what others expect.
template <class Record>
void expect_on_the_wire(const Record& record, const std::string& text) {
  EXPECT_EQ(write_record(record), text);
  const auto read = read_record<Record>(text);
  ASSERT_TRUE(read) << text;
  EXPECT_EQ(write_record(*read), text);
}

TEST(BridgeRecords, stand_on_the_wire_member_by_member) {
  expect_on_the_wire(LoginRequest{1, "r", {7, "ký\t", {}}, "t", "F", "n", "e"},
                     R"({"protocolVersion":1,"requestId":"r","processId":7,"applicationName":"ký\t",)"
                     R"("executablePath":null,"tokenId":"t","certificateFingerprint":"F",)"
                     R"("pinNonceBase64url":"n","encryptedPinBase64url":"e","trustedPinEntry":false})");
  expect_on_the_wire(LoginResponse{"l", 9}, R"({"leaseId":"l","expiresInSeconds":9})");
  expect_on_the_wire(AgentSignRequest{1, "r", "l", {7, "a", "/a"}, "m", "d"},
                     R"({"protocolVersion":1,"requestId":"r","leaseId":"l","processId":7,)"
                     R"("applicationName":"a","executablePath":"/a","mechanism":"m","digestBase64url":"d"})");
  expect_on_the_wire(SignResponse{"s", "F", "a"},
                     R"({"signatureBase64url":"s","certificateFingerprint":"F","algorithm":"a"})");
  expect_on_the_wire(LogoutRequest{1, "l", 7}, R"({"protocolVersion":1,"leaseId":"l","processId":7})");
  expect_on_the_wire(PrepareRequest{1, "r", {7, "a", {}}, "m", "l", "s", "K", "P"},
                     R"({"protocolVersion":1,"requestId":"r","processId":7,"applicationName":"a",)"
                     R"("executablePath":null,"mechanism":"m","tokenLabel":"l","tokenSerial":"s",)"
                     R"("keyIdSha256":"K","payloadSha256":"P"})");
  expect_on_the_wire(PrepareResponse{true, "i"}, R"({"approved":true,"signingRequestId":"i"})");
  expect_on_the_wire(CompleteRequest{1, "i", false, {}, "e"},
                     R"({"protocolVersion":1,"signingRequestId":"i","success":false,)"
                     R"("signatureSha256":null,"errorCode":"e"})");
}

TEST(BridgeRecords, are_read_strictly_but_for_the_replies_that_may_grow) {
  EXPECT_TRUE(read_record<LogoutRequest>(R"( [1, "l", 7] )"));
  EXPECT_TRUE(
      read_record<LoginRequest>(R"({"protocolVersion":1,"requestId":"r","processId":7,)"
                                R"("applicationName":"a","tokenId":"t","certificateFingerprint":"F"})"));
  for (const char* text : {R"({"protocolVersion":1,"leaseId":"l","processId":7,"more":1})",
                           R"({"protocolVersion":1,"leaseId":"l","processId":7,"processId":7})",
                           R"({"protocolVersion":1,"leaseId":"l"})", R"([256,"l",7])",
                           R"([1,"l",4294967296])", R"([1,"l",7.0])", R"([1,"l",7,8])", R"([1,"l",7]x)", ""})
    EXPECT_FALSE(read_record<LogoutRequest>(text)) << text;

  EXPECT_FALSE(read_record<LogoutResponse>("[true]"));
  EXPECT_FALSE(read_record<LogoutResponse>(R"({"loggedOut":true,"more":1})"));
  EXPECT_TRUE(read_record<CompleteResponse>(R"({"updated":true,"more":1})"));
  EXPECT_TRUE(read_record<ErrorEnvelope>(R"({"error":{"code":"c","message":"m","more":1},"more":1})"));
}

}  // namespace
}  // namespace vezuz_izev::bridge_protocol
