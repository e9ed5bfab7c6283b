#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

namespace vezuz_izev {

// Overwrites memory in a way that the compiler may not leave out.
void wipe(std::span<std::uint8_t> bytes);
void wipe(std::span<char> text);

// A heap block of fixed size that is overwritten before it is released. It never grows, so no copy is left
// behind in memory that was given back; a move hands over the block itself and leaves the source empty.
class SecretBytes {
 public:
  SecretBytes() = default;
  explicit SecretBytes(std::size_t capacity);  // empty, room for `capacity` bytes
  static SecretBytes copy_of(std::span<const std::uint8_t> bytes);

  SecretBytes(SecretBytes&& other) noexcept;
  SecretBytes& operator=(SecretBytes&& other) noexcept;
  ~SecretBytes();

  SecretBytes copy() const;

  // False, with nothing changed, when there is no room.
  bool append(std::span<const std::uint8_t> bytes);
  bool insert(std::size_t position, std::span<const std::uint8_t> bytes);
  void erase(std::size_t position, std::size_t count);  // wipes what the rest no longer covers
  void shorten(std::size_t size);                       // wipes what is cut off
  void resize(std::size_t size);                        // within the capacity; new bytes are zero
  void clear() { shorten(0); }

  std::uint8_t* data() { return block_.get(); }
  const std::uint8_t* data() const { return block_.get(); }
  std::size_t size() const { return size_; }
  std::size_t capacity() const { return capacity_; }
  bool empty() const { return size_ == 0; }
  std::span<const std::uint8_t> view() const { return {block_.get(), size_}; }
  std::span<std::uint8_t> bytes() { return {block_.get(), size_}; }

 private:
  std::unique_ptr<std::uint8_t[]> block_;
  std::size_t size_ = 0;
  std::size_t capacity_ = 0;
};

// A PIN or another text that must not outlive its use. The largest PIN has 16 characters of up to 4 bytes.
class SecretText {
 public:
  static constexpr std::size_t PIN_CAPACITY = 64;

  SecretText() = default;
  explicit SecretText(std::size_t capacity) : bytes_(capacity) {}
  static SecretText copy_of(std::string_view text);

  SecretText copy() const;
  bool append(std::string_view text);
  bool insert(std::size_t position, std::string_view text);  // positions and counts are bytes
  void erase(std::size_t position, std::size_t count) { bytes_.erase(position, count); }
  void clear() { bytes_.clear(); }

  std::size_t size() const { return bytes_.size(); }
  std::size_t characters() const;  // UTF-8 characters
  bool empty() const { return bytes_.empty(); }
  std::string_view view() const { return {reinterpret_cast<const char*>(bytes_.data()), bytes_.size()}; }
  std::span<const std::uint8_t> as_bytes() const { return bytes_.view(); }

 private:
  SecretBytes bytes_;
};

}  // namespace vezuz_izev
