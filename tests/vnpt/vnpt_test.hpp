#pragma once

#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "integrations/vnpt/vnpt.hpp"
#include "tests/support/page.hpp"
#include "tests/support/signing_setup.hpp"

namespace vezuz_izev::testing {

inline constexpr char PORTAL[] = "https://baohiem.example";

inline std::string command(int function, std::vector<std::string> arguments = {}) {
  return write_json(JsonObject{{"functionID", function}, {"funcCallback", "cb"}, {"args", arguments}});
}

// The reply without its callback.
inline std::string call(Page& page, int function, std::vector<std::string> arguments = {}) {
  const std::string frame = page.ask(command(function, std::move(arguments)));
  EXPECT_TRUE(frame.ends_with("*cb")) << frame;
  return frame.substr(0, frame.rfind('*'));
}

inline std::string failed(int number, std::string_view message) {
  return write_json(JsonObject{{"code", number}, {"data", ""}, {"error", message}});
}

struct Vnpt : ::testing::Test, SigningSetup {
  Runtime runtime;
  Listener listener{runtime, vnpt_rules(service)};
  Page page = listener.open("/plugin", {{"Origin", PORTAL}});
};

}  // namespace vezuz_izev::testing
