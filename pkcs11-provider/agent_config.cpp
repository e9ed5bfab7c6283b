#include "pkcs11-provider/agent_config.hpp"

#include <arpa/inet.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>

#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/files.hpp"
#include "foundation/text.hpp"
#include "foundation/user_directories.hpp"
#include "pkcs11-provider/agent_link.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

constexpr std::string_view DEFAULT_ADDRESS = "127.0.0.1:20003";
constexpr std::size_t SHORTEST_KEY = 32;
constexpr std::size_t LONGEST_KEY = 128;

std::filesystem::path key_path() {
  const char* chosen = std::getenv("VEZUZ_IZEV_STATE_DIR");
  return (chosen ? chosen : user_state_directory() / "vezuz_izev") / bridge_protocol::KEY_FILE_NAME;
}

BackendResult<SecretText> load_key_text() {
  const std::filesystem::path path = key_path();
  struct stat status{};
  if (::lstat(path.c_str(), &status) != 0) {
    if (errno != ENOENT) return io_failure(errno);
    return device_failure("PKCS#11 desktop agent is not initialized; start Direr first");
  }
  if (!S_ISREG(status.st_mode)) return device_failure("PKCS#11 agent key is not a regular file");
  if (status.st_mode & (S_IRWXG | S_IRWXO))
    return device_failure("PKCS#11 agent key permissions are too broad");

  const auto content = read_secret_file(path, static_cast<std::size_t>(status.st_size));
  if (!content) return io_failure(content.error().reason.value());
  SecretText key = bridge_protocol::key_text_of(*content);
  const bool is_visible = std::ranges::all_of(key.view(), [](char c) { return c > ' ' && c <= '~'; });
  if (key.size() < SHORTEST_KEY || key.size() > LONGEST_KEY || !is_visible)
    return device_failure("PKCS#11 agent key is invalid");
  return key;
}

bool is_numeric_host(const std::string& host) {
  in6_addr address;
  if (!host.starts_with('[') || !host.ends_with(']'))
    return ::inet_pton(AF_INET, host.c_str(), &address) == 1;
  return ::inet_pton(AF_INET6, host.substr(1, host.size() - 2).c_str(), &address) == 1;
}

BackendResult<std::uint16_t> agent_port() {
  const char* chosen = std::getenv("VEZUZ_IZEV_PKCS11_AGENT_ADDR");
  const std::string_view address = chosen && is_utf8(chosen) ? chosen : DEFAULT_ADDRESS;
  const std::size_t colon = address.rfind(':');
  const std::string host(address.substr(0, colon));
  const std::string_view digits = colon == address.npos ? "" : address.substr(colon + 1);
  const auto port = parse_decimal<std::uint16_t>(digits);
  if (!port || digits.starts_with('+') || !is_numeric_host(host))
    return device_failure("invalid PKCS#11 agent address");
  if (host != "127.0.0.1") return device_failure("PKCS#11 agent address must use IPv4 loopback 127.0.0.1");
  return *port;
}

}  // namespace

BackendResult<AgentConfig> load_agent_config() {
  auto key_text = load_key_text();
  if (!key_text) return pass_on(key_text);
  const auto port = agent_port();
  if (!port) return pass_on(port);
  return AgentConfig{*port, std::move(*key_text)};
}

}  // namespace vezuz_izev::pkcs11_provider
