#include "viri-token/certificate.hpp"

#include <algorithm>

#include "foundation/crypto.hpp"
#include "foundation/der.hpp"
#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "viri-token/card_facts.hpp"
#include "viri-token/card_files.hpp"

namespace vezuz_izev {
namespace {

constexpr std::uint8_t KIND_ATTRIBUTES = der::CONTEXT + 1;

// One entry of the list of certificates or of private keys.
struct ListedObject {
  std::string label;
  Bytes identifier;
  std::uint16_t file = 0;
  std::size_t modulus_bits = 0;  // keys only
};

// A path leads from the master file down; its last two bytes are the file.
std::optional<std::uint16_t> read_path(ByteView sequence) {
  const auto path = der::take(sequence, der::OCTET_STRING);
  if (!path || path->size() < 2 || path->size() % 2 != 0) return std::nullopt;
  const ByteView file = path->last(2);
  return static_cast<std::uint16_t>(file[0] << 8 | file[1]);
}

std::optional<ListedObject> read_entry(ByteView entry) {
  ListedObject object;
  auto common = der::take(entry, der::SEQUENCE);
  auto own = der::take(entry, der::SEQUENCE);
  if (!common || !own) return std::nullopt;
  const auto label = der::take(*common, der::UTF8_STRING);
  if (label && is_utf8(as_text(*label))) object.label = as_text(*label);
  const auto identifier = der::take(*own, der::OCTET_STRING);
  if (!identifier || identifier->empty()) return std::nullopt;
  object.identifier = copy_bytes(*identifier);

  while (const auto element = der::take(entry)) {
    if (element->tag != KIND_ATTRIBUTES) continue;
    ByteView rest = element->content;
    auto attributes = der::take(rest, der::SEQUENCE);
    const auto path = attributes ? der::take(*attributes, der::SEQUENCE) : std::nullopt;
    const auto file = path ? read_path(*path) : std::nullopt;
    if (!file) return std::nullopt;
    object.file = *file;
    const auto bits = der::take(*attributes, der::INTEGER);
    if (bits && bits->size() <= 4)
      for (const std::uint8_t byte : *bits) object.modulus_bits = object.modulus_bits << 8 | byte;
    return object;
  }
  return std::nullopt;
}

// The files that hold the lists of one kind. There may be none, or several.
TokenResult<std::vector<std::uint16_t>> find_lists(ByteView directory, std::uint8_t kind) {
  std::vector<std::uint16_t> files;
  while (!directory.empty() && directory[0] != 0) {
    const auto element = der::take(directory);
    if (!element) return protocol_failure("token object directory is malformed");
    if (element->tag != kind) continue;
    ByteView rest = element->content;
    const auto path = der::take(rest, der::SEQUENCE);
    const auto file = path ? read_path(*path) : std::nullopt;
    if (!file) return protocol_failure("token object directory is malformed");
    files.push_back(*file);
  }
  if (files.size() > card_facts::MOST_OBJECTS) return protocol_failure("token object directory is too long");
  return files;
}

TokenResult<std::vector<ListedObject>> read_objects(SecureChannel& channel, ByteView directory,
                                                    std::uint8_t kind) {
  const auto files = find_lists(directory, kind);
  if (!files) return pass_on(files);
  std::vector<ListedObject> objects;
  for (const std::uint16_t file : *files) {
    const auto list = read_list(channel, file);
    if (!list) return pass_on(list);
    ByteView rest = *list;
    while (!rest.empty() && rest[0] != 0) {
      const auto element = der::take(rest);
      if (!element) return protocol_failure("token object list is malformed");
      const bool of_another_kind = element->tag != der::SEQUENCE;  // keys other than RSA
      if (of_another_kind) continue;
      auto object = read_entry(element->content);
      if (!object) return protocol_failure("token object list is malformed");
      if (objects.size() == card_facts::MOST_OBJECTS)
        return protocol_failure("token object list is too long");
      objects.push_back(std::move(*object));
    }
  }
  return objects;
}

TokenResult<Bytes> read_directory(SecureChannel& channel) {
  const auto selected = select_application(channel);
  if (!selected) return pass_on(selected);
  return read_list(channel, card_facts::DIRECTORY);
}

TokenResult<CardCertificate> read_certificate(SecureChannel& channel, const ListedObject& object) {
  const auto der = read_element(channel, object.file);
  if (!der) return pass_on(der);
  auto certificate = Certificate::parse(*der);
  if (!certificate)
    return token_failure(ViriTokenError::Kind::certificate_parsing,
                         "token object is not an X.509 certificate");
  std::string serial_number(without_leading_zeros(certificate->serial()));
  std::string subject = certificate->subject();
  std::string fingerprint = certificate->sha256_fingerprint();
  return CardCertificate{.certificate = std::move(*certificate),
                         .serial_number = std::move(serial_number),
                         .subject = std::move(subject),
                         .sha1_thumbprint = hex_upper(sha1(*der)),
                         .sha256_fingerprint = std::move(fingerprint),
                         .label = object.label,
                         .identifier = object.identifier};
}

// An entry may outlive its certificate. That must not hide the others.
bool is_lost(const ViriTokenError& error) {
  constexpr std::uint32_t NO_SUCH_FILE = 0x6A82;
  return error.kind == ViriTokenError::Kind::certificate_parsing || error.code == NO_SUCH_FILE;
}

const ListedObject* find_key(const std::vector<ListedObject>& keys, const CardCertificate& certificate) {
  const auto key = std::ranges::find(keys, certificate.identifier, &ListedObject::identifier);
  return key == keys.end() ? nullptr : &*key;
}

bool is_named_by(const CardCertificate& certificate, const std::string& id) {
  return id == certificate.sha256_fingerprint || id == certificate.sha1_thumbprint ||
         without_leading_zeros(id) == certificate.serial_number;
}

}  // namespace

TokenResult<std::string> parse_certificate_id(std::string_view text) {
  const auto invalid = [](const char* complaint) {
    return token_failure(ViriTokenError::Kind::invalid_argument, complaint);
  };
  auto id = collect_hex_digits(text);
  if (!id) return invalid("certificate ID must be hexadecimal");
  if (id->empty()) return invalid("certificate ID is empty");
  return std::move(*id);
}

TokenResult<std::vector<CardCertificate>> read_card_certificates(SecureChannel& channel) {
  const auto directory = read_directory(channel);
  if (!directory) return pass_on(directory);
  const auto objects = read_objects(channel, *directory, card_facts::CERTIFICATE_LIST);
  if (!objects) return pass_on(objects);
  const auto keys = read_objects(channel, *directory, card_facts::PRIVATE_KEY_LIST);
  if (!keys) return pass_on(keys);

  std::vector<CardCertificate> certificates;
  std::optional<ViriTokenError> last_loss;
  for (const ListedObject& object : *objects) {
    auto certificate = read_certificate(channel, object);
    if (!certificate && is_lost(certificate.error())) {
      last_loss = certificate.error();
      continue;
    }
    if (!certificate) return pass_on(certificate);
    certificate->has_private_key = find_key(*keys, *certificate) != nullptr;
    certificates.push_back(std::move(*certificate));
  }
  if (certificates.empty() && last_loss) return std::unexpected(*last_loss);
  return certificates;
}

TokenResult<std::optional<CardKeyPair>> enumerate_card_certificates(SecureChannel& channel,
                                                                    const std::string& certificate_id) {
  const auto directory = read_directory(channel);
  if (!directory) return pass_on(directory);
  const auto objects = read_objects(channel, *directory, card_facts::CERTIFICATE_LIST);
  if (!objects) return pass_on(objects);

  for (const ListedObject& object : *objects) {
    auto certificate = read_certificate(channel, object);
    if (!certificate && is_lost(certificate.error())) continue;
    if (!certificate) return pass_on(certificate);
    if (!is_named_by(*certificate, certificate_id)) continue;

    const auto key_failure = [](const char* text) {
      return token_failure(ViriTokenError::Kind::private_key_object, text);
    };
    const auto keys = read_objects(channel, *directory, card_facts::PRIVATE_KEY_LIST);
    if (!keys) return pass_on(keys);
    const ListedObject* key = find_key(*keys, *certificate);
    if (key == nullptr) return key_failure("certificate has no paired private key");
    const std::size_t modulus_size = certificate->certificate.rsa_modulus_size();
    const bool key_has_another_size = key->modulus_bits != 0 && (key->modulus_bits + 7) / 8 != modulus_size;
    if (modulus_size == 0 || key_has_another_size)
      return key_failure("private key does not fit the certificate");
    certificate->has_private_key = true;
    return CardKeyPair{std::move(*certificate), key->file};
  }
  return std::nullopt;
}

}  // namespace vezuz_izev
