#include "foundation/secret.hpp"

#include <openssl/crypto.h>

#include <algorithm>
#include <utility>

namespace vezuz_izev {

void wipe(std::span<std::uint8_t> bytes) {
  if (!bytes.empty()) OPENSSL_cleanse(bytes.data(), bytes.size());
}

void wipe(std::span<char> text) {
  if (!text.empty()) OPENSSL_cleanse(text.data(), text.size());
}

SecretBytes::SecretBytes(std::size_t capacity)
    : block_(std::make_unique<std::uint8_t[]>(capacity)), capacity_(capacity) {}

SecretBytes SecretBytes::copy_of(std::span<const std::uint8_t> bytes) {
  SecretBytes copy(bytes.size());
  copy.append(bytes);
  return copy;
}

SecretBytes::SecretBytes(SecretBytes&& other) noexcept
    : block_(std::move(other.block_)),
      size_(std::exchange(other.size_, 0)),
      capacity_(std::exchange(other.capacity_, 0)) {}

SecretBytes& SecretBytes::operator=(SecretBytes&& other) noexcept {
  std::swap(block_, other.block_);
  std::swap(size_, other.size_);
  std::swap(capacity_, other.capacity_);
  if (this != &other) SecretBytes(std::move(other));  // wipes what stood here before
  return *this;
}

SecretBytes::~SecretBytes() {
  wipe({block_.get(), capacity_});
}

SecretBytes SecretBytes::copy() const {
  SecretBytes copy(capacity_);
  copy.append(view());
  return copy;
}

bool SecretBytes::append(std::span<const std::uint8_t> bytes) {
  return insert(size_, bytes);
}

bool SecretBytes::insert(std::size_t position, std::span<const std::uint8_t> bytes) {
  if (position > size_ || bytes.size() > capacity_ - size_) return false;
  std::uint8_t* place = block_.get() + position;
  std::copy_backward(place, block_.get() + size_, block_.get() + size_ + bytes.size());
  std::ranges::copy(bytes, place);
  size_ += bytes.size();
  return true;
}

void SecretBytes::erase(std::size_t position, std::size_t count) {
  if (position >= size_) return;
  count = std::min(count, size_ - position);
  std::uint8_t* place = block_.get() + position;
  std::copy(place + count, block_.get() + size_, place);
  shorten(size_ - count);
}

void SecretBytes::shorten(std::size_t size) {
  if (size >= size_) return;
  wipe({block_.get() + size, size_ - size});
  size_ = size;
}

void SecretBytes::resize(std::size_t size) {
  shorten(size);
  size_ = std::min(size, capacity_);
}

SecretText SecretText::copy_of(std::string_view text) {
  SecretText copy(text.size());
  copy.append(text);
  return copy;
}

SecretText SecretText::copy() const {
  SecretText copy;
  copy.bytes_ = bytes_.copy();
  return copy;
}

bool SecretText::append(std::string_view text) {
  return insert(size(), text);
}

bool SecretText::insert(std::size_t position, std::string_view text) {
  return bytes_.insert(position, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

namespace {
bool continues_character(char byte) {
  return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}
}  // namespace

std::size_t SecretText::characters() const {
  return static_cast<std::size_t>(
      std::ranges::count_if(view(), [](char byte) { return !continues_character(byte); }));
}

}  // namespace vezuz_izev
