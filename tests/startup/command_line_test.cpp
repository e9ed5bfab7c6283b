#include "startup/command_line.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

using Arguments = std::vector<std::string>;

auto parse(const Arguments& arguments) {
  return parse_command_line(arguments, "default.sqlite");
}

StartOptions options(const Arguments& arguments) {
  const auto outcome = parse(arguments);
  EXPECT_TRUE(outcome) << outcome.error();
  return outcome ? std::get<StartOptions>(*outcome) : StartOptions{};
}

TEST(CommandLine, wrong_options_are_named) {
  for (const auto& [arguments, message] : std::vector<std::pair<Arguments, std::string>>{
           {{"--port"}, "--port requires a value"},
           {{"--port", "0"}, "port must be an integer from 1 to 65535"},
           {{"--port", "65536"}, "port must be an integer from 1 to 65535"},
           {{"--port", ""}, "port must be an integer from 1 to 65535"},
           {{"--port", "+"}, "port must be an integer from 1 to 65535"},
           {{"--port", "-1"}, "port must be an integer from 1 to 65535"},
           {{"--port", " 1"}, "port must be an integer from 1 to 65535"},
           {{"--port", "1 "}, "port must be an integer from 1 to 65535"},
           {{"--port", "x", "-h"}, "port must be an integer from 1 to 65535"},
           {{"--viri-port", "x"}, "VIRI port must be an integer from 1 to 65535"},
           {{"--ecus-port", "x"}, "ECUS WCF port must be an integer from 1 to 65535"},
           {{"--port=27015"}, "unknown option: --port=27015"},
           {{"foo"}, "unknown option: foo"},
           {{"--token-driver"}, "--token-driver requires auto, viri or fpt"},
           {{"--token-driver", "VIRI"}, "--token-driver requires auto, viri or fpt"},
           {{"--reader", "R"}, "--reader requires --token-driver viri"},
       }) {
    const auto outcome = parse(arguments);
    ASSERT_FALSE(outcome) << message;
    EXPECT_EQ(outcome.error(), message);
  }
}

TEST(CommandLine, the_last_word_on_an_endpoint_counts) {
  const auto config = options({"--ecus-port", "20007", "--disable-ecus", "--disable-viri-legacy",
                               "--viri-port", "11985", "--viri-port", "12000", "--port", "+00443"})
                          .config;
  EXPECT_EQ(config.ecus_port, 20007);
  EXPECT_FALSE(config.ecus_enabled);
  EXPECT_EQ(config.viri_legacy_ports, std::vector<std::uint16_t>{12000});
  EXPECT_TRUE(config.viri_legacy_enabled);
  EXPECT_EQ(config.api_port, 443);
  EXPECT_EQ(config.state_path, "default.sqlite");
}

TEST(CommandLine, a_value_may_look_like_an_option) {
  const auto config = options({"--state", "--port"}).config;
  EXPECT_EQ(config.state_path, "--port");
  EXPECT_EQ(config.api_port, 27015);
}

TEST(CommandLine, a_reader_goes_with_the_viri_driver_in_either_order) {
  EXPECT_EQ(options({"--reader", "R", "--token-driver", "viri"}).reader, "R");
  EXPECT_EQ(options({"--token-driver", "viri", "--reader", "R"}).reader, "R");
  EXPECT_FALSE(options({"--token-driver", "fpt"}).config.viri_driver_enabled);
}

TEST(CommandLine, help_is_given_before_what_follows_is_judged) {
  for (const Arguments& arguments : {Arguments{"-h", "--port", "0"}, {"--reader", "R", "--help"}}) {
    const auto outcome = parse(arguments);
    ASSERT_TRUE(outcome);
    EXPECT_TRUE(std::holds_alternative<HelpWanted>(*outcome));
  }
}

}  // namespace
}  // namespace vezuz_izev
