#include "viri-token/card_files.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/der.hpp"
#include "viri-token/card_facts.hpp"

namespace vezuz_izev {
namespace {

constexpr std::uint8_t SELECT = 0xA4;
constexpr std::uint8_t READ = 0xB0;
constexpr unsigned ANY_LENGTH = 0x100;

constexpr std::uint8_t FILE_DESCRIPTION = 0x6F;
constexpr std::uint8_t FILE_SIZE = 0x80;

constexpr std::uint16_t END_OF_FILE = 0x6282;
constexpr std::uint16_t OUTSIDE_FILE = 0x6B00;

TokenResult<CardAnswer> select(SecureChannel& channel, std::uint16_t file) {
  const Bytes identifier{static_cast<std::uint8_t>(file >> 8), static_cast<std::uint8_t>(file)};
  return channel.send({SELECT, 0, 0, identifier, ANY_LENGTH});
}

std::optional<std::size_t> file_size(ByteView description) {
  const auto outer = der::take(description);
  if (!outer || outer->tag != FILE_DESCRIPTION) return std::nullopt;
  ByteView rest = outer->content;
  while (const auto element = der::take(rest)) {
    if (element->tag != FILE_SIZE || element->content.empty() || element->content.size() > 4) continue;
    std::size_t size = 0;
    for (const std::uint8_t byte : element->content) size = size << 8 | byte;
    return size;
  }
  return std::nullopt;
}

TokenResult<Bytes> read_file(SecureChannel& channel, std::uint16_t file, bool (*is_complete)(ByteView)) {
  const auto selected = select(channel, file);
  if (!selected) return pass_on(selected);
  if (!selected->ok()) return unexpected_status(fmt::format("selecting file {:04X}", file), selected->status);
  const auto size = file_size(selected->data);
  if (!size) return protocol_failure(fmt::format("token did not tell the size of file {:04X}", file));

  const std::size_t end = std::min(*size, card_facts::LARGEST_OBJECT);
  Bytes contents;
  while (contents.size() < end && !is_complete(contents)) {
    const std::size_t offset = contents.size();
    const auto length = static_cast<unsigned>(std::min(end - offset, card_facts::LONGEST_READ));
    const auto part = channel.send(
        {READ, static_cast<std::uint8_t>(offset >> 8), static_cast<std::uint8_t>(offset), {}, length});
    if (!part) return pass_on(part);
    if (part->status == OUTSIDE_FILE) break;
    if (!part->ok() && part->status != END_OF_FILE)
      return unexpected_status(fmt::format("reading file {:04X}", file), part->status);
    if (part->data.size() > length) return protocol_failure("token returned more than was read");
    contents.insert(contents.end(), part->data.begin(), part->data.end());
    if (part->data.size() < length) break;
  }
  return contents;
}

bool holds_whole_list(ByteView bytes) {
  while (!bytes.empty() && bytes[0] != 0)
    if (!der::take(bytes)) return false;
  return !bytes.empty();
}

bool holds_whole_element(ByteView bytes) {
  const auto size = der::size_told_by(bytes);
  return size && *size <= bytes.size();
}

}  // namespace

TokenResult<> select_application(SecureChannel& channel) {
  constexpr std::pair<std::uint16_t, const char*> STEPS[] = {
      {card_facts::MASTER_FILE, "token master file was not found"},
      {card_facts::APPLICATION, "ePass2003 application DF was not found"},
  };
  for (const auto& [file, complaint] : STEPS) {
    const auto selected = select(channel, file);
    if (!selected) return pass_on(selected);
    if (!selected->ok()) return protocol_failure(complaint);
  }
  return {};
}

TokenResult<Bytes> read_list(SecureChannel& channel, std::uint16_t file) {
  return read_file(channel, file, holds_whole_list);
}

TokenResult<Bytes> read_element(SecureChannel& channel, std::uint16_t file) {
  auto contents = read_file(channel, file, holds_whole_element);
  if (!contents) return contents;
  ByteView rest = *contents;
  const auto element = der::take(rest);
  if (!element)
    return token_failure(ViriTokenError::Kind::certificate_parsing,
                         fmt::format("file {:04X} holds no whole object", file));
  contents->resize(element->whole.size());
  return contents;
}

}  // namespace vezuz_izev
