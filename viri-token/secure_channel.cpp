#include "viri-token/secure_channel.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "foundation/crypto.hpp"
#include "foundation/der.hpp"
#include "viri-token/card_facts.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t BLOCK_SIZE = 16;
constexpr std::size_t CHALLENGE_SIZE = 8;
constexpr std::size_t CRYPTOGRAM_SIZE = 8;
constexpr std::size_t MAC_SIZE = 8;
constexpr std::uint8_t NO_IV[BLOCK_SIZE] = {};

constexpr std::uint8_t SEALED_DATA = 0x87;  // begins with a byte 01, "padded"
constexpr std::uint8_t EXPECTED_LENGTH = 0x97;
constexpr std::uint8_t STATUS = 0x99;
constexpr std::uint8_t MAC = 0x8E;
constexpr std::uint8_t PADDED = 0x01;

constexpr std::uint16_t SUCCESS = 0x9000;
constexpr std::uint8_t SEALED_CLASS = 0x0C;
constexpr std::size_t LONGEST_SHORT_BODY = 255;

std::uint16_t big_endian(ByteView two_bytes) {
  return static_cast<std::uint16_t>(two_bytes[0] << 8 | two_bytes[1]);
}

Bytes padded(ByteView bytes) {
  Bytes blocks = copy_bytes(bytes);
  blocks.push_back(0x80);
  blocks.resize((blocks.size() + BLOCK_SIZE - 1) / BLOCK_SIZE * BLOCK_SIZE);
  return blocks;
}

std::optional<Bytes> without_padding(Bytes blocks) {
  const auto end = std::find_if(blocks.rbegin(), blocks.rend(), [](std::uint8_t byte) { return byte != 0; });
  if (end == blocks.rend() || *end != 0x80) return std::nullopt;
  blocks.resize(static_cast<std::size_t>(blocks.rend() - end) - 1);
  return blocks;
}

SecretBytes session_key(ByteView start_key, ByteView derivation) {
  Bytes key = aes_ecb_encrypt(start_key, derivation);
  SecretBytes kept = SecretBytes::copy_of(key);
  wipe(key);
  return kept;
}

// Both sides prove that they hold the key by encrypting both challenges, each its own last.
Bytes cryptogram(const SecretBytes& key, ByteView others_challenge, ByteView own_challenge) {
  const Bytes blocks = aes_cbc_encrypt(key.view(), NO_IV, padded(joined({others_challenge, own_challenge})));
  return {blocks.begin() + BLOCK_SIZE, blocks.begin() + BLOCK_SIZE + CRYPTOGRAM_SIZE};
}

Bytes authentication_code(const SecretBytes& key, ByteView start, ByteView blocks) {
  const Bytes chain = aes_cbc_encrypt(key.view(), start, blocks);
  return {chain.end() - BLOCK_SIZE, chain.end() - BLOCK_SIZE + MAC_SIZE};
}

void count_up(std::span<std::uint8_t> big_endian_number) {
  for (std::uint8_t& byte : std::views::reverse(big_endian_number))
    if (++byte != 0) return;
}

// A plain command of the opening. Gives the data that came before a status of success.
TokenResult<Bytes> send_plain(CardConnection& card, ByteView command, std::string_view name) {
  auto answer = card.transmit(command);
  if (!answer) return answer;
  if (answer->size() < 2) return protocol_failure(fmt::format("{} returned no status word", name));
  const std::uint16_t status = big_endian(ByteView(*answer).last(2));
  if (status != SUCCESS) return unexpected_status(name, status);
  answer->resize(answer->size() - 2);
  return answer;
}

TokenResult<> check_card_variant(CardConnection& card) {
  const auto unsupported = [](const char* text) {
    return token_failure(ViriTokenError::Kind::unsupported_token, text);
  };
  const auto description = send_plain(card, card_facts::GET_DESCRIPTION, "card description");
  if (!description) return pass_on(description);
  const auto byte = [&](std::size_t offset) -> int {
    return offset < description->size() ? (*description)[offset] : -1;
  };
  if (byte(card_facts::CIPHER_OFFSET) != card_facts::CIPHER_IS_AES ||
      byte(card_facts::CHANNEL_OFFSET) != card_facts::CHANNEL_IS_KNOWN)
    return unsupported("token is not the AES ePass2003 secure-messaging variant");
  if (byte(card_facts::FIPS_OFFSET) != card_facts::NOT_FIPS)
    return unsupported("FIPS ePass2003 secure messaging is not implemented");
  return {};
}

Bytes length_object(unsigned expected_length) {
  const auto low = static_cast<std::uint8_t>(expected_length);
  if (expected_length <= 0x100) return der::value(EXPECTED_LENGTH, {Bytes{low}});
  return der::value(EXPECTED_LENGTH, {Bytes{static_cast<std::uint8_t>(expected_length >> 8), low}});
}

// A body of more than 255 bytes needs the extended form: a zero, then two bytes for each length.
Bytes assemble(ByteView header, ByteView body) {
  const auto low = static_cast<std::uint8_t>(body.size());
  if (body.size() <= LONGEST_SHORT_BODY) return joined({header, Bytes{low}, body, Bytes{0}});
  return joined({header, Bytes{0, static_cast<std::uint8_t>(body.size() >> 8), low}, body, Bytes{0, 0}});
}

}  // namespace

SecureChannel::SecureChannel(CardConnection& card, SecretBytes encryption_key, SecretBytes authentication_key,
                             SecretBytes counter)
    : card_(&card),
      encryption_key_(std::move(encryption_key)),
      authentication_key_(std::move(authentication_key)),
      counter_(std::move(counter)) {}

void SecureChannel::wipe() {
  encryption_key_ = {};
  authentication_key_ = {};
  counter_ = {};
}

TokenResult<CardAnswer> SecureChannel::send(const CardCommand& command) {
  if (encryption_key_.empty()) return protocol_failure("secure channel is closed");
  const auto counter = counter_.bytes();
  count_up(counter);

  Bytes objects;
  if (!command.data.empty()) {
    const Bytes sealed = aes_cbc_encrypt(encryption_key_.view(), NO_IV, padded(command.data));
    objects = der::value(SEALED_DATA, {Bytes{PADDED}, sealed});
  }
  if (command.expected_length) objects = joined({objects, length_object(*command.expected_length)});

  const Bytes header{SEALED_CLASS, command.instruction, command.p1, command.p2};
  Bytes authenticated = padded(header);
  if (!objects.empty()) authenticated = joined({authenticated, padded(objects)});
  const Bytes code = authentication_code(authentication_key_, counter, authenticated);

  const auto answer = card_->transmit(assemble(header, joined({objects, der::value(MAC, {code})})));
  if (!answer) return pass_on(answer);
  return open_answer(*answer);
}

TokenResult<CardAnswer> SecureChannel::open_answer(ByteView answer) const {
  if (answer.size() < 2) return protocol_failure("token answered without a status word");
  const ByteView objects = answer.first(answer.size() - 2);
  if (objects.empty())
    return protocol_failure(
        fmt::format("token closed the secure channel with SW={:04X}", big_endian(answer)));

  ByteView rest = objects;
  auto element = der::take(rest);
  std::optional<der::Value> sealed;
  if (element && element->tag == SEALED_DATA) {
    sealed = element;
    element = der::take(rest);
  }
  if (!element || element->tag != STATUS || element->content.size() != 2)
    return protocol_failure("token answered without a protected status word");
  const std::uint16_t status = big_endian(element->content);

  const ByteView authenticated = objects.first(objects.size() - rest.size());
  const auto code = der::take(rest);
  if (!code || code->tag != MAC || !rest.empty() ||
      !equal_in_constant_time(
          code->content, authentication_code(authentication_key_, counter_.view(), padded(authenticated))))
    return protocol_failure("token answer has a wrong message authentication code");

  if (!sealed) return CardAnswer{{}, status};
  const ByteView value = sealed->content;
  if (value.size() < 1 + BLOCK_SIZE || value.size() % BLOCK_SIZE != 1 || value[0] != PADDED)
    return protocol_failure("token answer has a wrong length");
  auto data = without_padding(aes_cbc_decrypt(encryption_key_.view(), NO_IV, value.subspan(1)));
  if (!data) return protocol_failure("token answer has a wrong padding");
  return CardAnswer{std::move(*data), status};
}

TokenResult<SecureChannel> start_secure_messaging(CardConnection& card, const StartKeys& keys) {
  const auto variant = check_card_variant(card);
  if (!variant) return pass_on(variant);

  std::uint8_t challenge[CHALLENGE_SIZE];
  random_bytes(challenge);
  const ByteView host = challenge;
  const auto answer =
      send_plain(card, joined({card_facts::CHALLENGE_CARD, host}), "secure messaging challenge");
  if (!answer) return pass_on(answer);
  if (answer->size() != card_facts::CARD_INFORMATION_SIZE + CHALLENGE_SIZE + CRYPTOGRAM_SIZE)
    return protocol_failure("secure messaging challenge returned an unexpected length");
  const ByteView own = ByteView(*answer).subspan(card_facts::CARD_INFORMATION_SIZE, CHALLENGE_SIZE);

  const Bytes derivation = joined({own.subspan(4), host.first(4), own.first(4), host.subspan(4)});
  SecretBytes encryption_key = session_key(keys.encryption, derivation);
  SecretBytes authentication_key = session_key(keys.authentication, derivation);

  if (!equal_in_constant_time(ByteView(*answer).last(CRYPTOGRAM_SIZE), cryptogram(encryption_key, host, own)))
    return protocol_failure("token did not prove the secure messaging key");

  const Bytes proof = joined({card_facts::PROVE_HOST, cryptogram(encryption_key, own, host)});
  const Bytes code = authentication_code(authentication_key, NO_IV, padded(proof));
  card.leave_reset();
  const auto accepted = send_plain(card, joined({proof, code}), "secure messaging authentication");
  if (!accepted) return pass_on(accepted);

  SecretBytes counter(BLOCK_SIZE);
  counter.append(code);
  counter.resize(BLOCK_SIZE);
  return SecureChannel(card, std::move(encryption_key), std::move(authentication_key), std::move(counter));
}

void wipe_secure_channel(SecureChannel& channel) {
  channel.wipe();
}

}  // namespace vezuz_izev
