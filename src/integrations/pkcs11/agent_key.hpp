#pragma once

#include <filesystem>

#include "foundation/result.hpp"
#include "foundation/secret.hpp"

namespace vezuz_izev::pkcs11 {

using AgentKey = SecretText;  // 32 random bytes as Base64URL text

// Loads the key beside the state database, or makes it there.
Result<AgentKey> prepare_agent_key(const std::filesystem::path& state_path);

}  // namespace vezuz_izev::pkcs11
