#pragma once

#include "viri-token/secure_channel.hpp"

// The token's file system, as far as it is read. For the token library's own use.
namespace vezuz_izev {

// Files, PIN and keys are reached only from here.
TokenResult<> select_application(SecureChannel& channel);

// Files are larger than what they hold. These read no further than needed, and never more than one object may
// have.
TokenResult<Bytes> read_list(SecureChannel& channel, std::uint16_t file);     // up to the first empty entry
TokenResult<Bytes> read_element(SecureChannel& channel, std::uint16_t file);  // one element

}  // namespace vezuz_izev
