#pragma once

#include <cstdint>
#include <memory>

// A connection costs memory before it has said a word, so all listeners share a number of places. When none
// is left, the oldest connection of the most crowded port is closed, unless a person knows its peer: a flood
// costs other ports nothing, and whoever comes next is still heard.
namespace vezuz_izev {

constexpr std::size_t CONNECTION_PLACES = 3072;
constexpr std::size_t PLACES_FOR_TLS = 3;  // its buffers make it so many times as dear

class ByteStream;

// Given up when this is destroyed.
class ConnectionPlace {
 public:
  ConnectionPlace(const std::shared_ptr<ByteStream>& stream, std::uint16_t port, bool has_tls);
  ConnectionPlace(const ConnectionPlace&) = delete;
  ConnectionPlace& operator=(const ConnectionPlace&) = delete;
  ~ConnectionPlace();

 private:
  const std::uint16_t port_;
  std::uint64_t number_;
};

}  // namespace vezuz_izev
