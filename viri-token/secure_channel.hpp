#pragma once

#include "foundation/secret.hpp"
#include "viri-token/connection.hpp"
#include "viri-token/start_keys.hpp"

namespace vezuz_izev {

struct CardAnswer {
  Bytes data;
  std::uint16_t status = 0;  // 0x9000 when all went well

  bool ok() const { return status == 0x9000; }
};

struct CardCommand {
  std::uint8_t instruction;
  std::uint8_t p1;
  std::uint8_t p2;
  Bytes data = {};
  std::optional<unsigned> expected_length = {};  // without it the card sends no data back
};

// Encrypts and authenticates every command and answer. Its keys and counter are wiped with it. The connection
// must outlive it.
class SecureChannel {
 public:
  SecureChannel(CardConnection& card, SecretBytes encryption_key, SecretBytes authentication_key,
                SecretBytes counter);

  TokenResult<CardAnswer> send(const CardCommand& command);
  void wipe();  // no command can be sent afterwards

 private:
  TokenResult<CardAnswer> open_answer(ByteView answer) const;

  CardConnection* card_;
  SecretBytes encryption_key_;
  SecretBytes authentication_key_;
  SecretBytes counter_;
};

// Proves card and host to each other. A card of another kind or with other start keys is refused.
TokenResult<SecureChannel> start_secure_messaging(CardConnection& card, const StartKeys& keys = {});
void wipe_secure_channel(SecureChannel& channel);

}  // namespace vezuz_izev
