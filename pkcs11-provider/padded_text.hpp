#pragma once

#include <algorithm>
#include <span>
#include <string_view>

namespace vezuz_izev::pkcs11_provider {

// Texts in the standard's records have a fixed width in bytes, spaces behind them and no terminating zero.
inline void write_padded(std::span<unsigned char> field, std::string_view text) {
  std::ranges::fill(field, ' ');
  std::ranges::copy(text.substr(0, field.size()), field.begin());
}

}  // namespace vezuz_izev::pkcs11_provider
