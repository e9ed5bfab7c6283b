#include "telemetry/telemetry.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

TEST(Telemetry, sends_only_plain_words) {
  EXPECT_EQ(sanitize_telemetry_value("fpt-ca_2.0+", "other"), "fpt-ca_2.0+");
  EXPECT_EQ(sanitize_telemetry_value("", "other"), "");
  EXPECT_EQ(sanitize_telemetry_value(std::string(64, 'a'), "other").size(), 64u);
  for (const std::string& text :
       {std::string(65, 'a'), std::string("Công ty"), std::string("a b"), std::string("a/b")})
    EXPECT_EQ(sanitize_telemetry_value(text, "other"), "other") << text;
}

TEST(Telemetry, names_websites_by_their_origin_alone) {
  for (const auto origin : {"none", "pkcs11", "https://portal.example", "http://localhost:8080"})
    EXPECT_EQ(telemetry_origin_label(origin), origin);
  for (const std::string& text : {std::string("https://portal.example/file?tax=1"),
                                  std::string("https://Portal.example"), std::string("PKCS#11 · App"),
                                  std::string("wss://portal.example"), "https://" + std::string(250, 'a')})
    EXPECT_EQ(telemetry_origin_label(text), "other") << text;
}

TEST(Telemetry, goes_nowhere_without_a_sender) {
  int events = 0;
  set_telemetry_sender([&](const TelemetryEvent&) { ++events; });
  send_telemetry_event({.event = "token_connected"});
  set_telemetry_sender(nullptr);
  send_telemetry_event({.event = "token_connected"});
  EXPECT_EQ(events, 1);
}

}  // namespace
}  // namespace vezuz_izev
