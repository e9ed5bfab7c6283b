#include "startup/command_line.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/text.hpp"

namespace vezuz_izev {

const std::string_view USAGE_TEXT = R"(Usage: vezuz_izev [--port PORT] [--state PATH]
[--token-driver auto|viri|fpt] [--reader NAME]
[--viri-port PORT | --disable-viri-legacy]
[--dichvucong-port PORT | --disable-dichvucong]
[--ct-hub-port PORT | --disable-ct-hub]
[--pkcs11-port PORT | --disable-pkcs11]
[--ecus-port PORT | --disable-ecus]
The API binds only to 127.0.0.1. WSS is enabled by default with the bundled localhost certificate for HTTPS websites.
VIRI compatibility serves ws://localhost:<port>/plugin on loopback only.
Dịch vụ công compatibility serves ws://127.0.0.1:8768/plugin/sign.
VUVazovodAvi compatibility serves http://127.0.0.1:32001/api/hubclient.
EFY-eBHXH compatibility serves ws://127.0.0.1:7889/.
EPayment247 compatibility serves wss://localhost:4000-4003/cmcplugin and automatically trusts the bundled root CA when needed.
VNPT compatibility serves wss://localhost:4433/plugin using the same bundled localhost TLS trust.
Standards-based XML/XAdES signing serves http://127.0.0.1:20005/v1/sign.
ECUS5 VNACCS compatibility serves net.tcp://127.0.0.1:20006/CKSService on Windows.
PKCS#11 confirmation bridge serves authenticated localhost requests on port 20003.
The PIN is only ever typed into the agent's own native window.)";

namespace {

struct PortOption {
  std::string_view name;
  std::string_view label;  // begins the message about a bad port
  void (*store)(AppConfig&, std::uint16_t);
};

// A port switches its endpoint on.
constexpr PortOption PORT_OPTIONS[] = {
    {"--port", "port", [](AppConfig& config, std::uint16_t port) { config.api_port = port; }},
    {"--viri-port", "VIRI port",
     [](AppConfig& config, std::uint16_t port) {
       config.viri_legacy_ports = {port};
       config.viri_legacy_enabled = true;
     }},
    {"--dichvucong-port", "Dịch vụ công port",
     [](AppConfig& config, std::uint16_t port) {
       config.dichvucong_port = port;
       config.dichvucong_enabled = true;
     }},
    {"--ct-hub-port", "CT-Hub port",
     [](AppConfig& config, std::uint16_t port) {
       config.ct_hub_port = port;
       config.ct_hub_enabled = true;
     }},
    {"--pkcs11-port", "PKCS#11 bridge port",
     [](AppConfig& config, std::uint16_t port) {
       config.pkcs11_port = port;
       config.pkcs11_enabled = true;
     }},
    {"--ecus-port", "ECUS WCF port",
     [](AppConfig& config, std::uint16_t port) {
       config.ecus_port = port;
       config.ecus_enabled = true;
     }},
};

struct DisableOption {
  std::string_view name;
  bool AppConfig::* enabled;
};

constexpr DisableOption DISABLE_OPTIONS[] = {
    {"--disable-viri-legacy", &AppConfig::viri_legacy_enabled},
    {"--disable-dichvucong", &AppConfig::dichvucong_enabled},
    {"--disable-ct-hub", &AppConfig::ct_hub_enabled},
    {"--disable-pkcs11", &AppConfig::pkcs11_enabled},
    {"--disable-ecus", &AppConfig::ecus_enabled},
};

struct DriverName {
  std::string_view name;
  TokenDriverMode mode;
};

constexpr DriverName DRIVER_NAMES[] = {
    {"auto", TokenDriverMode::automatic}, {"viri", TokenDriverMode::viri}, {"fpt", TokenDriverMode::fpt}};

constexpr std::string_view DRIVER_MESSAGE = "--token-driver requires auto, viri or fpt";

template <class Row, std::size_t N>
const Row* find_row(const Row (&table)[N], std::string_view name) {
  const auto row = std::ranges::find(table, name, &Row::name);
  return row == std::end(table) ? nullptr : row;
}

std::optional<std::uint16_t> parse_port(std::string_view text) {
  const auto port = parse_decimal<std::uint16_t>(text);
  return port == 0 ? std::nullopt : port;
}

// The arguments from left to right; an option that wants a value takes the next one, whatever it looks like.
class Scan {
 public:
  Scan(std::span<const std::string> arguments, StartOptions& options) : rest_(arguments), options_(options) {}

  std::expected<bool, std::string> help_wanted() {
    while (!rest_.empty()) {
      const std::string& argument = *next();
      if (argument == "-h" || argument == "--help") return true;
      if (auto taken = take(argument); !taken) return pass_on(taken);
    }
    return false;
  }

 private:
  const std::string* next() {
    if (rest_.empty()) return nullptr;
    const std::string* argument = &rest_.front();
    rest_ = rest_.subspan(1);
    return argument;
  }

  std::expected<void, std::string> take(const std::string& name) {
    if (const auto option = find_row(DISABLE_OPTIONS, name)) {
      options_.config.*option->enabled = false;
      return {};
    }
    if (name == "--token-driver") return take_driver();

    const auto port_option = find_row(PORT_OPTIONS, name);
    if (!port_option && name != "--state" && name != "--reader")
      return std::unexpected(fmt::format("unknown option: {}", name));

    const std::string* value = next();
    if (!value) return std::unexpected(fmt::format("{} requires a value", name));
    if (port_option) return take_port(*port_option, *value);
    if (name == "--state")
      options_.config.state_path = *value;
    else
      options_.reader = *value;
    return {};
  }

  std::expected<void, std::string> take_driver() {
    const std::string* value = next();
    const auto driver = value ? find_row(DRIVER_NAMES, *value) : nullptr;
    if (!driver) return std::unexpected(std::string(DRIVER_MESSAGE));
    options_.token_driver = driver->mode;
    return {};
  }

  std::expected<void, std::string> take_port(const PortOption& option, std::string_view value) {
    const auto port = parse_port(value);
    if (!port) return std::unexpected(fmt::format("{} must be an integer from 1 to 65535", option.label));
    option.store(options_.config, *port);
    return {};
  }

  std::span<const std::string> rest_;
  StartOptions& options_;
};

}  // namespace

std::expected<std::variant<StartOptions, HelpWanted>, std::string> parse_command_line(
    std::span<const std::string> arguments, const std::filesystem::path& default_state_path) {
  StartOptions options;
  options.config.state_path = default_state_path;
  const auto help = Scan(arguments, options).help_wanted();
  if (!help) return pass_on(help);
  if (*help) return HelpWanted{};

  if (options.reader && options.token_driver != TokenDriverMode::viri)
    return std::unexpected("--reader requires --token-driver viri");
  options.config.viri_driver_enabled = options.token_driver != TokenDriverMode::fpt;
  return options;
}

}  // namespace vezuz_izev
