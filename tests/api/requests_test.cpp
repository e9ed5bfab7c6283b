#include "api/requests.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "api/replies.hpp"

namespace vezuz_izev::api {
namespace {

std::string repeated(std::string_view part, int times) {
  std::string text;
  while (times-- > 0) text += part;
  return text;
}

struct Refusal {
  std::string message;
  ServiceError error;
};

TEST(ApiRequests, are_refused_for_the_first_check_that_fails) {
  const auto invalid = [](std::string text) { return service_error("invalid_request", std::move(text)); };
  const Refusal refusals[] = {
      {"{", {"invalid_json", "message is not valid JSON"}},
      {"[]", invalid("message must be a JSON object")},
      {R"({"requestId":""})", invalid("type must be a string")},
      {R"({"type":"hello","requestId":""})", invalid("requestId has an invalid length")},
      {R"({"type":"hello","requestId":"a b"})", invalid("requestId contains invalid characters")},
      {R"({"type":"bye","requestId":"a"})", {"unsupported_message", "unsupported message type: bye"}},
      {R"({"type":"hello","requestId":"a"})", {"unsupported_protocol", "protocol must equal 1"}},
      {R"({"type":"hello","requestId":"a","protocol":1.0})",
       {"unsupported_protocol", "protocol must equal 1"}},
      {R"({"type":"sign_digest","requestId":"a","tokenId":5})",
       invalid("tokenId must be a string when supplied")},
      {R"({"type":"sign_digest","requestId":"a"})", invalid("digestBase64 must be a string")},
      {R"({"type":"sign_digest","requestId":"a","digestBase64":"AA==","description":null})",
       invalid("description must be a string")},
      {R"({"type":"sign_pdf","requestId":"a","fileName":"a\u007f.pdf"})",
       invalid("fileName must not contain control characters")},
      {R"({"type":"sign_pdf","requestId":"a","fileName":"a.pdf","byteLength":26214401})",
       invalid("byteLength must be an integer from 1 to 26214400")},
      {R"({"type":"sign_pdf","requestId":"a","fileName":"a.pdf","byteLength":10.5})",
       invalid("byteLength must be an integer from 1 to 26214400")},
  };
  for (const auto& [message, error] : refusals) {
    const auto read = parse_api_message(message);
    ASSERT_FALSE(read) << message;
    EXPECT_EQ(read.error().code, error.code) << message;
    EXPECT_EQ(read.error().message, error.message) << message;
  }
}

TEST(ApiRequests, count_characters_and_not_bytes) {
  const auto sign_pdf = [](std::string name) {
    return parse_api_message(
        fmt::format(R"({{"type":"sign_pdf","requestId":"a","fileName":"{}","byteLength":1}})", name));
  };
  EXPECT_TRUE(sign_pdf(repeated("ắ", 255)));
  EXPECT_FALSE(sign_pdf(repeated("a", 256)));
}

TEST(ApiRequests, are_known_by_their_identifier_when_there_is_no_time_for_them) {
  const std::string largest = R"({"requestId":"a"})" + std::string(TEXT_LIMIT - 17, ' ');
  EXPECT_EQ(request_id_of(largest), "a");
  for (const std::string& text : {largest + ' ', std::string("{"), std::string(R"(["requestId"])"),
                                  std::string(R"({"requestId":1})"), std::string("{}")})
    EXPECT_EQ(request_id_of(text), "unknown") << text;
}

TEST(ApiRequests, keep_a_missing_and_an_empty_preferred_token_apart) {
  const auto preferred = [](std::string_view token) {
    const auto message = parse_api_message(
        fmt::format(R"({{"type":"sign_digest","requestId":"a","digestBase64":"AA==","tokenId":{}}})", token));
    return std::get<SignDigest>(message.value()).token_id;
  };
  EXPECT_EQ(preferred("null"), std::nullopt);
  EXPECT_EQ(preferred("\"\""), "");
}

TEST(ApiReplies, are_written_in_the_order_that_pages_compare) {
  EXPECT_EQ(
      success_reply("session", greeting("https://a.vn")),
      R"({"data":{"origin":"https://a.vn","protocol":1},"ok":true,"requestId":"session","type":"response"})");
  EXPECT_EQ(
      error_reply("r1", {"a_code", "\"text\""}),
      R"({"error":{"code":"a_code","message":"\"text\""},"ok":false,"requestId":"r1","type":"response"})");

  TokenCertificateEntry token;
  token.token_id = "viri:00";
  token.status = "ready";
  EXPECT_EQ(write_sorted_json(token_record(token, true)),
            R"({"activeFrom":null,"activeUntil":null,"authentication":"usb_pin","certificateFingerprint":"",)"
            R"("certificateNotAfter":null,"certificateSerial":"","certificateSubject":"","companyName":"",)"
            R"("displayName":"","provider":"","quotaRemaining":null,"source":"local","status":"ready",)"
            R"("taxCode":null,"tokenId":"viri:00","websiteAuthorized":true})");
}

}  // namespace
}  // namespace vezuz_izev::api
