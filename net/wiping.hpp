#pragma once

#include <algorithm>
#include <boost/asio/buffer.hpp>
#include <string>

#include "foundation/secret.hpp"

// Some pages send a password. A handler can wipe the message that it is given, but not the places that the
// message has passed through: those are the readers' to wipe.
namespace vezuz_izev {

inline void wipe_buffer(boost::asio::mutable_buffer buffer) {
  wipe(std::span(static_cast<char*>(buffer.data()), buffer.size()));
}

// As `reserve`, but the block that is outgrown keeps nothing.
inline void reserve_wiping(std::string& text, std::size_t capacity) {
  if (capacity <= text.capacity()) return;
  std::string larger;
  larger.reserve(std::max(capacity, 2 * text.capacity()));
  larger.append(text);
  wipe(std::span(text));
  text.swap(larger);
}

}  // namespace vezuz_izev
