#pragma once

#include "net/byte_stream.hpp"
#include "net/websocket.hpp"

namespace vezuz_izev {

struct WebSocketUpgrade {
  WebSocketSession session;
  std::size_t message_limit;
};

// The server's side of a connection whose opening handshake was answered.
WebSocket open_accepted(std::shared_ptr<ByteStream> bytes, std::size_t message_limit);

}  // namespace vezuz_izev
