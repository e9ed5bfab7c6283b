#include "integrations/pkcs11/agent_key.hpp"

#include <fmt/format.h>

#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "foundation/files.hpp"

namespace vezuz_izev::pkcs11 {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t KEY_SIZE = 32;
constexpr std::size_t READ_LIMIT = 256;

std::unexpected<ServiceError> access_failed(std::error_code reason) {
  return failure("access_failed", reason.message());
}

// It keeps the agent from starting, so the person must hear the way out.
std::unexpected<ServiceError> unusable_key(const fs::path& path, std::string_view why) {
  return failure("invalid_key", fmt::format("{}\nHãy xóa file {}, rồi mở lại ứng dụng.", why, path.native()));
}

Result<AgentKey> load_agent_key(const fs::path& path) {
  if (const auto made = make_file_private(path); !made) {
    if (made.error().reason == std::errc::too_many_symbolic_link_levels)
      return unusable_key(path, "PKCS#11 agent key must not be a symbolic link");
    return access_failed(made.error().reason);
  }
  const auto content = read_secret_file(path, READ_LIMIT);
  if (!content) return access_failed(content.error().reason);

  AgentKey key = bridge_protocol::key_text_of(*content);
  auto decoded = decode_base64url(key.view());
  if (!decoded) return unusable_key(path, "PKCS#11 agent key is not valid Base64URL");
  wipe(*decoded);
  if (decoded->size() != KEY_SIZE) return unusable_key(path, "PKCS#11 agent key has an invalid length");
  return key;
}

SecretText new_key_line() {
  std::array<std::uint8_t, KEY_SIZE> chance;
  random_bytes(chance);
  std::string text = base64url(chance);
  SecretText line(text.size() + 1);
  line.append(text);
  line.append("\n");
  wipe(chance);
  wipe(text);
  return line;
}

}  // namespace

Result<AgentKey> prepare_agent_key(const fs::path& state_path) {
  const fs::path directory = state_path.has_parent_path() ? state_path.parent_path() : ".";
  std::error_code reason;
  fs::create_directories(directory, reason);
  if (reason) return access_failed(reason);

  const fs::path path = directory / bridge_protocol::KEY_FILE_NAME;
  const auto created = create_private_file(path, new_key_line().view());
  if (!created && created.error().reason != std::errc::file_exists)
    return access_failed(created.error().reason);
  return load_agent_key(path);
}

}  // namespace vezuz_izev::pkcs11
