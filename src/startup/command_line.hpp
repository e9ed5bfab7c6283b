#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "drivers/token_driver.hpp"
#include "startup/tls_bundle.hpp"

// What the agent is told when it starts. There is no configuration file.
namespace vezuz_izev {

struct AppConfig {
  std::filesystem::path state_path;
  std::vector<std::uint16_t> viri_legacy_ports = {11984, 11985, 12680, 12681, 12683};
  std::optional<LocalhostTlsPair> localhost_tls;  // set once the local trust stands
  std::uint16_t api_port = 27015;
  std::uint16_t dichvucong_port = 8768;
  std::uint16_t ct_hub_port = 32001;
  std::uint16_t efy_port = 7889;
  std::uint16_t pkcs11_port = 20003;
  std::uint16_t ecus_port = 20006;
  bool viri_legacy_enabled = true;
  bool dichvucong_enabled = true;
  bool ct_hub_enabled = true;
  bool efy_enabled = true;
  bool pkcs11_enabled = true;
  bool ecus_enabled = false;
  bool viri_driver_enabled = true;
};

struct StartOptions {
  AppConfig config;
  TokenDriverMode token_driver = TokenDriverMode::automatic;
  std::optional<std::string> reader;  // a PC/SC reader's name, for the VIRI driver alone
};

struct HelpWanted {};

// `arguments` are those after the program's name; the error is the message to show above the usage text.
std::expected<std::variant<StartOptions, HelpWanted>, std::string> parse_command_line(
    std::span<const std::string> arguments, const std::filesystem::path& default_state_path);

extern const std::string_view USAGE_TEXT;  // without a line feed at its end

}  // namespace vezuz_izev
