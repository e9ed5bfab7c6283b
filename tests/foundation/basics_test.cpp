#include <gtest/gtest.h>

#include <clocale>
#include <filesystem>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "foundation/secret.hpp"
#include "foundation/time.hpp"

namespace vezuz_izev {
namespace {

TEST(Base64, takes_canonical_text_only) {
  for (const auto& [text, plain] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {"", ""}, {"Zg==", "f"}, {"Zm8=", "fo"}, {"Zm9v", "foo"}, {"Zm9vYg==", "foob"}}) {
    EXPECT_EQ(base64(as_bytes(plain)), text);
    ASSERT_TRUE(decode_base64(text)) << text;
    EXPECT_EQ(as_text(*decode_base64(text)), plain);
  }
  for (const auto text : {"Zg", "Zg=", "Zh==", "Zm9=", "Zm 9v", "Zm9v\n", "====", "Z===", "Zg==Zg==", "Zm-v"})
    EXPECT_FALSE(decode_base64(text)) << text;
  EXPECT_EQ(base64url(Bytes{0xFB, 0xFF}), "-_8");
  EXPECT_EQ(decode_base64url("-_8"), (Bytes{0xFB, 0xFF}));
  for (const auto text : {"-_8=", "-_9", "+/8", "A"}) EXPECT_FALSE(decode_base64url(text)) << text;
}

TEST(Uuid, reads_its_text_forms) {
  const auto uuid = random_uuid();
  const std::string text = format_uuid(uuid);
  EXPECT_EQ(text[14], '4');
  EXPECT_TRUE(std::string_view("89ab").contains(text[19]));
  for (const std::string& form : {text, hex_upper(uuid), "{" + text + "}", "urn:uuid:" + text})
    EXPECT_EQ(parse_uuid(form), uuid) << form;
  for (const std::string& form :
       {text.substr(1), "{" + text, text + "}", "{" + hex_lower(uuid) + "}", std::string()})
    EXPECT_FALSE(parse_uuid(form)) << form;
}

TEST(Secrets, leave_nothing_behind) {
  SecretText pin(SecretText::PIN_CAPACITY);
  pin.append("12ắ");
  const char* block = pin.view().data();
  pin.erase(2, 3);
  EXPECT_EQ(pin.view(), "12");
  EXPECT_EQ(std::string_view(block, 5), std::string_view("12\0\0\0", 5));
  const SecretText moved = std::move(pin);
  EXPECT_TRUE(pin.empty());  // NOLINT(bugprone-use-after-move)
  EXPECT_EQ(moved.view(), "12");
  EXPECT_EQ(moved.characters(), 2u);
  SecretText small(2);
  EXPECT_FALSE(small.append("123"));
}

TEST(Time, reads_what_others_write) {
  for (const auto& [text, expected] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {"2026-03-01T08:15:00.123456Z", "2026-03-01T08:15:00.123Z"},
           {"2026-03-01T08:15:00+07:00", "2026-03-01T01:15:00.000Z"},
           {"2024-02-29T23:30:00-01:00", "2024-03-01T00:30:00.000Z"},
           {"9999-12-31T23:59:59.999999999Z", "9999-12-31T23:59:59.999Z"}}) {
    ASSERT_TRUE(parse_rfc3339(text)) << text;
    EXPECT_EQ(rfc3339(*parse_rfc3339(text), 3), expected);
  }
  for (const auto text : {"", "2026-02-29T00:00:00Z", "2026-03-01", "2026-03-01T24:00:00Z",
                          "2026-03-01T08:15:00", "2026-03-01T08:15:00.Z", "2026-03-01T08:15:00Zx"})
    EXPECT_FALSE(parse_rfc3339(text)) << text;
}

TEST(Time, is_shown_in_the_zone_of_the_place_and_day) {
  ::setenv("TZ", "EST5EDT,M3.2.0,M11.1.0", 1);
  EXPECT_EQ(format_local(*parse_rfc3339("2026-01-05T02:04:09Z"), "%d/%m/%Y %H:%M:%S"), "04/01/2026 21:04:09");
  EXPECT_EQ(format_local(*parse_rfc3339("2026-07-05T02:04:09Z"), "%d/%m/%Y %H:%M:%S"), "04/07/2026 22:04:09");
  ::unsetenv("TZ");
}

TEST(Time, names_months_in_english_on_a_vietnamese_desktop) {
  const std::filesystem::path folder = std::filesystem::path(::testing::TempDir()) / new_uuid();
  std::filesystem::create_directory(folder);
  ASSERT_EQ(std::system(("localedef -i vi_VN -f UTF-8 " + (folder / "vi_VN").string()).c_str()), 0);
  ::setenv("LOCPATH", folder.c_str(), 1);
  EXPECT_NE(std::setlocale(LC_TIME, "vi_VN"), nullptr);
  EXPECT_EQ(format_utc(*parse_rfc3339("2026-05-03T00:00:00Z"), "%b %e"), "May  3");
  std::setlocale(LC_TIME, "C");
  ::unsetenv("LOCPATH");
  std::filesystem::remove_all(folder);
}

TEST(Crypto, opens_only_what_was_sealed) {
  const Bytes key(32, 1), nonce(12, 2);
  Bytes sealed = aes_gcm_seal(key, nonce, as_bytes("head"), as_bytes("1234"));
  ASSERT_TRUE(aes_gcm_open(key, nonce, as_bytes("head"), sealed));
  EXPECT_EQ(as_text(aes_gcm_open(key, nonce, as_bytes("head"), sealed)->view()), "1234");
  EXPECT_FALSE(aes_gcm_open(key, nonce, as_bytes("tail"), sealed));
  sealed[0] ^= 1;
  EXPECT_FALSE(aes_gcm_open(key, nonce, as_bytes("head"), sealed));
}

}  // namespace
}  // namespace vezuz_izev
