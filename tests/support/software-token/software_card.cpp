#include "tests/support/software-token/software_card.hpp"

#include <algorithm>
#include <utility>

#include "foundation/crypto.hpp"
#include "foundation/der.hpp"
#include "viri-token/card_facts.hpp"

namespace vezuz_izev::testing {
namespace {

constexpr std::uint16_t OK = 0x9000;
constexpr std::uint16_t WRONG_LENGTH = 0x6700;
constexpr std::uint16_t NOT_ALLOWED = 0x6982;
constexpr std::uint16_t PIN_BLOCKED = 0x6983;
constexpr std::uint16_t OUT_OF_ORDER = 0x6985;
constexpr std::uint16_t WRONG_MAC = 0x6988;
constexpr std::uint16_t WRONG_DATA = 0x6A80;
constexpr std::uint16_t NO_SUCH_FILE = 0x6A82;
constexpr std::uint16_t OUTSIDE_FILE = 0x6B00;
constexpr std::uint16_t UNKNOWN_INSTRUCTION = 0x6D00;

constexpr std::size_t BLOCK = 16;
constexpr std::size_t LIST_FILE_SIZE = 2048;
constexpr std::size_t CERTIFICATE_FILE_SIZE = 2560;
const Bytes NO_IV(BLOCK, 0);

Bytes status_word(std::uint16_t status) {
  return {static_cast<std::uint8_t>(status >> 8), static_cast<std::uint8_t>(status)};
}

Bytes two_bytes(std::uint16_t number) {
  return status_word(number);
}
std::uint16_t number(ByteView bytes) {
  return static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]);
}

Bytes padded(ByteView bytes) {
  Bytes block = copy_bytes(bytes);
  block.push_back(0x80);
  block.resize((block.size() + BLOCK - 1) / BLOCK * BLOCK);
  return block;
}

std::optional<Bytes> without_padding(Bytes bytes) {
  while (!bytes.empty() && bytes.back() == 0) bytes.pop_back();
  if (bytes.empty() || bytes.back() != 0x80) return std::nullopt;
  bytes.pop_back();
  return bytes;
}

Bytes mac(ByteView key, ByteView start, ByteView input) {
  const Bytes blocks = aes_cbc_encrypt(key, start, input);
  return {blocks.end() - BLOCK, blocks.end() - BLOCK + 8};
}

// Files are larger than what stands in them, and filled up with zeros.
Bytes filled_up(Bytes contents, std::size_t size) {
  contents.resize(std::max(contents.size(), size));
  return contents;
}

Bytes path_to(std::uint16_t file) {
  return der::sequence({der::octet_string(
      joined({two_bytes(card_facts::MASTER_FILE), two_bytes(card_facts::APPLICATION), two_bytes(file)}))});
}

Bytes list_entry(const std::string& label, ByteView own_attributes, ByteView kind_attributes) {
  const Bytes common = der::sequence({der::value(0x0C, {as_bytes(label)})});
  return der::sequence({common, own_attributes, der::value(0xA1, {der::sequence({kind_attributes})})});
}

}  // namespace

SoftwareCard::SoftwareCard(const std::vector<HeldIdentity>& identities, std::string pin, unsigned tries)
    : pin_(std::move(pin)), tries_(tries) {
  Bytes keys;
  Bytes certificates;
  std::uint16_t index = 0;
  for (const auto& [identity, with_key] : identities) {
    const auto certificate_file = static_cast<std::uint16_t>(FIRST_CERTIFICATE + index);
    const auto key_file = static_cast<std::uint16_t>(FIRST_KEY + index);
    ++index;
    const std::string label = identity.certificate.subject_common_name().value_or("");
    const Bytes identifier = der::octet_string(sha1(identity.certificate.public_key_der()));

    files_[certificate_file] = filled_up(identity.certificate.der(), CERTIFICATE_FILE_SIZE);
    const Bytes certificate = list_entry(label, der::sequence({identifier}), path_to(certificate_file));
    certificates.insert(certificates.end(), certificate.begin(), certificate.end());
    if (!with_key) continue;

    keys_.emplace(key_file, identity);
    const auto bits = static_cast<std::uint16_t>(identity.certificate.rsa_modulus_size() * 8);
    const Bytes usage = der::value(0x03, {Bytes{0x02, 0x04}});
    const Bytes key = list_entry(label, der::sequence({identifier, usage}),
                                 joined({path_to(key_file), der::value(0x02, {two_bytes(bits)})}));
    keys.insert(keys.end(), key.begin(), key.end());
  }
  files_[KEY_LIST] = filled_up(keys, LIST_FILE_SIZE);
  files_[CERTIFICATE_LIST] = filled_up(certificates, LIST_FILE_SIZE);
  files_[PIN_LIST] = filled_up({}, LIST_FILE_SIZE);
  files_[card_facts::DIRECTORY] =
      filled_up(joined({der::value(card_facts::PRIVATE_KEY_LIST, {path_to(KEY_LIST)}),
                        der::value(card_facts::CERTIFICATE_LIST, {path_to(CERTIFICATE_LIST)}),
                        der::value(0xA8, {path_to(PIN_LIST)})}),
                256);
}

Bytes SoftwareCard::atr() const {
  if (is_asleep_) return {};
  Bytes atr(card_facts::ATR_BEGINNING.begin(), card_facts::ATR_BEGINNING.end());
  atr.insert(atr.end(), {0x01, 0x00, 0x11});
  atr.insert(atr.end(), card_facts::ATR_FAMILY.begin(), card_facts::ATR_FAMILY.end());
  atr.insert(atr.end(), {0x00, 0x00, 0x00});
  std::uint8_t check = 0;
  for (std::size_t i = 1; i < atr.size(); ++i) check ^= atr[i];
  atr.push_back(check);
  return atr;
}

void SoftwareCard::reset() {
  std::lock_guard lock(mutex_);
  pending_.reset();
  channel_.reset();
  pin_verified_ = false;
  is_asleep_ = vain_power_ups_ > 0;
  if (is_asleep_) --vain_power_ups_;
}

void SoftwareCard::oversleep(int power_ups) {
  std::lock_guard lock(mutex_);
  vain_power_ups_ = power_ups;
}

void SoftwareCard::set_faults(Faults faults) {
  std::lock_guard lock(mutex_);
  faults_ = std::move(faults);
}

void SoftwareCard::set_tries(unsigned tries) {
  std::lock_guard lock(mutex_);
  tries_ = tries;
}

unsigned SoftwareCard::tries() const {
  std::lock_guard lock(mutex_);
  return tries_;
}

SoftwareCard::Tally SoftwareCard::tally() const {
  std::lock_guard lock(mutex_);
  return tally_;
}

bool SoftwareCard::pin_is_verified() const {
  std::lock_guard lock(mutex_);
  return pin_verified_;
}

void SoftwareCard::write_file(std::uint16_t file, Bytes contents) {
  std::lock_guard lock(mutex_);
  files_[file] = std::move(contents);
}

Bytes SoftwareCard::file(std::uint16_t file) const {
  std::lock_guard lock(mutex_);
  return files_.at(file);
}

Bytes SoftwareCard::transmit(ByteView command) {
  std::lock_guard lock(mutex_);
  Bytes answer = serve(command);
  if (faults_.on_wire) faults_.on_wire(answer);
  return answer;
}

Bytes SoftwareCard::serve(ByteView command) {
  if (command.size() < 4) return status_word(WRONG_LENGTH);
  const bool sealed = (command[0] & 0x0C) == 0x0C;
  if (!sealed) return serve_plain(command);
  if (!channel_) return status_word(OUT_OF_ORDER);

  const auto opened = unseal(command);
  if (!opened) {
    channel_.reset();
    return status_word(WRONG_MAC);
  }
  Answer answer = run(*opened);
  if (faults_.in_answer) faults_.in_answer(*opened, answer);
  return seal(std::move(answer));
}

Bytes SoftwareCard::serve_plain(ByteView command) {
  if (std::ranges::equal(command, card_facts::GET_DESCRIPTION)) {
    Bytes description(20);
    description[card_facts::CIPHER_OFFSET] = card_facts::CIPHER_IS_AES;
    description[card_facts::CHANNEL_OFFSET] = card_facts::CHANNEL_IS_KNOWN;
    description[card_facts::FIPS_OFFSET] = card_facts::NOT_FIPS;
    return joined({description, status_word(OK)});
  }
  const auto begins_with = [&](const auto& header) {
    return command.size() >= header.size() && std::ranges::equal(command.first(header.size()), header);
  };
  channel_.reset();
  pin_verified_ = false;
  if (begins_with(card_facts::CHALLENGE_CARD) && command.size() >= 13)
    return open_channel(command.subspan(5, 8));
  if (begins_with(card_facts::PROVE_HOST) && command.size() >= 21) return check_host(command.first(21));
  return status_word(NOT_ALLOWED);
}

Bytes SoftwareCard::open_channel(ByteView host) {
  Bytes information(card_facts::CARD_INFORMATION_SIZE, 0x5A);
  Bytes card(8);
  random_bytes(card);
  const ByteView own = card;

  const Bytes derivation = joined({own.subspan(4, 4), host.first(4), own.first(4), host.subspan(4, 4)});
  const Bytes session_key = aes_ecb_encrypt(card_facts::START_KEY, derivation);
  pending_ = Channel{SecretBytes::copy_of(session_key), SecretBytes::copy_of(session_key), {}};

  const Bytes proof = aes_cbc_encrypt(session_key, NO_IV, padded(joined({host, card})));
  host_cryptogram_ = aes_cbc_encrypt(session_key, NO_IV, padded(joined({card, host})));
  return joined({information, card, ByteView(proof).subspan(16, 8), status_word(OK)});
}

Bytes SoftwareCard::check_host(ByteView command) {
  if (!pending_) return status_word(OUT_OF_ORDER);
  Channel channel = std::move(*pending_);
  pending_.reset();
  const Bytes expected = mac(channel.authentication_key.view(), NO_IV, padded(command.first(13)));
  const bool host_is_proven =
      std::ranges::equal(command.subspan(5, 8), ByteView(host_cryptogram_).subspan(16, 8)) &&
      std::ranges::equal(command.subspan(13, 8), expected);
  if (!host_is_proven) return status_word(WRONG_MAC);

  channel.counter = joined({expected, Bytes(8, 0)});
  channel_ = std::move(channel);
  ++tally_.channels;
  folder_ = card_facts::MASTER_FILE;
  file_ = key_ = 0;
  return status_word(OK);
}

std::optional<SoftwareCard::Command> SoftwareCard::unseal(ByteView command) {
  for (auto digit = channel_->counter.rbegin(); digit != channel_->counter.rend() && ++*digit == 0;) ++digit;

  const ByteView header = command.first(4);
  ByteView body = command.subspan(4);
  if (body.empty()) return std::nullopt;
  const bool extended = body[0] == 0 && body.size() > 3;
  const std::size_t size = extended ? number(body.subspan(1)) : body[0];
  body = body.subspan(extended ? 3 : 1);
  const std::size_t outer_length_size = extended ? 2 : 1;
  if (body.size() != size + outer_length_size) return std::nullopt;
  body = body.first(size);

  Command plain{header[1], header[2], header[3], {}, 0};
  Bytes objects;
  ByteView rest = body;
  auto element = der::take(rest);
  if (element && element->tag == 0x87) {
    objects = copy_bytes(element->whole);
    if (element->content.size() % BLOCK != 1 || element->content[0] != 0x01) return std::nullopt;
    auto data =
        without_padding(aes_cbc_decrypt(channel_->encryption_key.view(), NO_IV, element->content.subspan(1)));
    if (!data) return std::nullopt;
    plain.data = std::move(*data);
    element = der::take(rest);
  }
  if (element && element->tag == 0x97) {
    objects = joined({objects, element->whole});
    const ByteView length = element->content;
    if (length.empty() || length.size() > 2) return std::nullopt;
    plain.expected_length = length.size() == 1 ? length[0] : number(length);
    if (plain.expected_length == 0) plain.expected_length = length.size() == 1 ? 0x100 : 0x10000;
    element = der::take(rest);
  }
  if (!element || element->tag != 0x8E || !rest.empty()) return std::nullopt;

  Bytes input = padded(header);
  if (!objects.empty()) input = joined({input, padded(objects)});
  const Bytes expected = mac(channel_->authentication_key.view(), channel_->counter, input);
  if (!std::ranges::equal(element->content, expected)) return std::nullopt;
  return plain;
}

Bytes SoftwareCard::seal(Answer answer) const {
  Bytes objects;
  if (!answer.data.empty()) {
    const Bytes sealed = aes_cbc_encrypt(channel_->encryption_key.view(), NO_IV, padded(answer.data));
    objects = der::value(0x87, {Bytes{0x01}, sealed});
  }
  objects = joined({objects, der::value(0x99, {status_word(answer.status)})});
  const Bytes code = mac(channel_->authentication_key.view(), channel_->counter, padded(objects));
  return joined({objects, der::value(0x8E, {code}), status_word(answer.status)});
}

SoftwareCard::Answer SoftwareCard::run(const Command& command) {
  const bool fits_short_command = command.data.size() < 232 || command.instruction == 0x2A;
  if (!fits_short_command) return {{}, WRONG_LENGTH};
  Answer answer;
  switch (command.instruction) {
    case 0xA4:
      answer = select(command);
      break;
    case 0xB0:
      answer = read(command);
      break;
    case 0x84:
      answer = challenge();
      break;
    case 0x82:
      answer = present_pin(command);
      break;
    case 0x22:
      answer = choose_key(command);
      break;
    case 0x2A:
      answer = sign(command);
      break;
    default:
      answer = {{}, UNKNOWN_INSTRUCTION};
  }
  if (answer.data.size() > command.expected_length) answer.data.resize(command.expected_length);
  return answer;
}

SoftwareCard::Answer SoftwareCard::select(const Command& command) {
  if (command.data.size() != 2 || command.p1 != 0 || command.p2 != 0) return {{}, WRONG_DATA};
  const std::uint16_t wanted = number(command.data);
  std::size_t size = 0;
  if (wanted == card_facts::MASTER_FILE || (wanted == card_facts::APPLICATION && folder_ != 0)) {
    folder_ = wanted;
    file_ = 0;
  } else if (folder_ == card_facts::APPLICATION && files_.contains(wanted)) {
    file_ = wanted;
    size = files_[wanted].size();
  } else {
    return {{}, NO_SUCH_FILE};
  }
  const Bytes size_bytes = two_bytes(static_cast<std::uint16_t>(size));
  return {der::value(0x6F, {der::value(0x80, {size_bytes}), der::value(0x83, {two_bytes(wanted)})}), OK};
}

SoftwareCard::Answer SoftwareCard::read(const Command& command) const {
  if (file_ == 0) return {{}, OUT_OF_ORDER};
  if (command.expected_length > card_facts::LONGEST_READ) return {{}, WRONG_LENGTH};
  const ByteView contents = files_.at(file_);
  const std::size_t offset = static_cast<std::size_t>(command.p1) << 8 | command.p2;
  if (offset >= contents.size()) return {{}, OUTSIDE_FILE};
  const ByteView rest = contents.subspan(offset);
  const std::uint16_t status = rest.size() < command.expected_length ? 0x6282 : OK;
  return {copy_bytes(rest.first(std::min(rest.size(), command.expected_length))), status};
}

SoftwareCard::Answer SoftwareCard::challenge() {
  pin_challenge_.emplace(8);
  random_bytes(*pin_challenge_);
  return {*pin_challenge_, OK};
}

SoftwareCard::Answer SoftwareCard::present_pin(const Command& command) {
  const auto challenge = std::exchange(pin_challenge_, std::nullopt);
  if (!challenge || folder_ != card_facts::APPLICATION || command.p2 != card_facts::PIN_REFERENCE)
    return {{}, OUT_OF_ORDER};
  const auto tries_left = [this] { return static_cast<std::uint16_t>(0x63C0 | tries_); };
  if (command.data.empty()) return {{}, tries_left()};

  ++tally_.pins_presented;
  pin_verified_ = false;
  if (tries_ == 0) return {{}, PIN_BLOCKED};
  const auto length = static_cast<std::uint8_t>(pin_.size());
  const Bytes key = joined({sha1(as_bytes(pin_)), Bytes{0, 0, 0, length}});
  if (triple_des_ecb_encrypt(key, *challenge) != command.data) {
    --tries_;
    return {{}, tries_left()};
  }
  tries_ = ALL_TRIES;
  pin_verified_ = true;
  return {};
}

SoftwareCard::Answer SoftwareCard::choose_key(const Command& command) {
  if (command.p1 != card_facts::CHOOSE_KEY[0] || command.p2 != card_facts::CHOOSE_KEY[1])
    return {{}, WRONG_DATA};
  constexpr std::size_t before = card_facts::CHOOSE_KEY_DATA.size();
  if (command.data.size() != before + 2) return {{}, WRONG_DATA};
  if (!std::ranges::equal(ByteView(command.data).first(before), card_facts::CHOOSE_KEY_DATA))
    return {{}, WRONG_DATA};
  key_ = number(ByteView(command.data).subspan(before));
  return {{}, keys_.contains(key_) ? OK : NO_SUCH_FILE};
}

SoftwareCard::Answer SoftwareCard::sign(const Command& command) {
  if (command.p1 != card_facts::SIGN[0] || command.p2 != card_facts::SIGN[1]) return {{}, WRONG_DATA};
  if (!pin_verified_) return {{}, NOT_ALLOWED};
  const auto key = keys_.find(key_);
  if (key == keys_.end()) return {{}, OUT_OF_ORDER};
  const Bytes& block = command.data;
  if (block.size() != key->second.certificate.rsa_modulus_size() || block[0] != 0 || block[1] != 1)
    return {{}, WRONG_DATA};
  ++tally_.signatures;
  return {key->second.sign_padded_block(block), OK};
}

}  // namespace vezuz_izev::testing
