#pragma once

#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "integrations/epayment247/epayment247.hpp"
#include "settings/settings.hpp"
#include "tests/support/home.hpp"
#include "tests/support/page.hpp"
#include "tests/support/signing_setup.hpp"

namespace vezuz_izev::testing {

inline constexpr char PORTAL[] = "https://pus.customs.gov.vn";  // its signatures are the token's
inline const std::string PAYMENT_PORTAL(settings::CUSTOMS_PAYMENT_ORIGIN);

inline JsonObject item(std::string_view type, std::string_view content, std::int64_t index = 0) {
  return {{"index", index}, {"type", type}, {"input", base64(as_bytes(content))}};
}

inline std::string command(int function, JsonArray items = {}, JsonObject more = {}) {
  more.add("id", function);
  more.add("callback", "cb");
  more.add("data", std::move(items));
  return write_json(std::move(more));
}

// The reply without its callback.
inline std::string payload_of(const std::string& frame) {
  EXPECT_TRUE(frame.ends_with("*cb")) << frame;
  return frame.substr(0, frame.rfind('*'));
}

// One entry for each item.
inline std::vector<std::string> sign(Page& page, int function, JsonArray items, JsonObject more = {}) {
  const Json list =
      parse_json(payload_of(page.ask(command(function, std::move(items), std::move(more))))).value();
  std::vector<std::string> entries;
  for (const Json& entry : *list.array()) entries.push_back(text_at(entry, {}));
  return entries;
}

inline std::string data_of(const std::string& entry) {
  EXPECT_THAT(entry, ::testing::StartsWith(R"({"code":0,"data":")"));
  return std::string(as_text(decode_base64(text_at(parse_json(entry).value(), {"data"})).value()));
}

inline std::string failed(int code, std::string_view message, std::string_view type, int index = 0) {
  return write_json(
      JsonObject{{"code", code}, {"data", ""}, {"error", message}, {"index", index}, {"type", type}});
}

struct Epayment : HomeTest, SigningSetup {
  std::string sign_xml(std::string_view xml, std::string_view uri = "") {
    return sign(page, 4, {item("xml", xml)}, {{"uri", uri}}).at(0);
  }

  Runtime runtime;
  Listener listener{runtime, epayment247_rules(service, home / "client.sqlite")};
  Page page = listener.open("/cmcplugin", {{"Origin", PORTAL}});
};

}  // namespace vezuz_izev::testing
