#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <fstream>
#include <string>

#include "foundation/secret.hpp"

namespace vezuz_izev::testing {

// A sanitizer reserves far more memory than can be searched.
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
inline constexpr bool MEMORY_CAN_BE_SEARCHED = false;
#else
inline constexpr bool MEMORY_CAN_BE_SEARCHED = true;
#endif

// A text that this process can look for without holding it itself.
class MaskedText {
 public:
  explicit MaskedText(std::string_view text) {
    for (const char character : text) masked_.push_back(static_cast<char>(character ^ MASK));
  }

  bool occurs_in(std::string_view memory) const {
    const char first = static_cast<char>(masked_.front() ^ MASK);
    for (auto at = memory.find(first); at != memory.npos; at = memory.find(first, at + 1)) {
      std::size_t length = 0;
      while (length < masked_.size() && at + length < memory.size() &&
             static_cast<char>(memory[at + length] ^ MASK) == masked_[length])
        ++length;
      if (length == masked_.size()) return true;
    }
    return false;
  }

  // Looks through everything that this process can write to.
  bool occurs_in_this_process() const {
    if (!MEMORY_CAN_BE_SEARCHED) return false;
    std::ifstream maps("/proc/self/maps");
    const int memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
    std::string part(1 << 20, '\0');
    bool found = false;
    for (std::string line; std::getline(maps, line) && !found;) {
      std::uintptr_t begin = 0, end = 0;
      char rights[5] = {};
      if (sscanf(line.c_str(), "%lx-%lx %4s", &begin, &end, rights) != 3 || rights[1] != 'w') continue;
      for (; begin < end && !found; begin += part.size() - masked_.size()) {
        const ssize_t size =
            pread(memory, part.data(), std::min(part.size(), end - begin), static_cast<off_t>(begin));
        if (size <= 0) break;
        found = occurs_in({part.data(), static_cast<std::size_t>(size)});
      }
    }
    close(memory);
    wipe(std::span(part));
    return found;
  }

 private:
  static constexpr char MASK = 0x55;
  std::string masked_;
};

}  // namespace vezuz_izev::testing
