#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>

#include "net/connection.hpp"

namespace vezuz_izev {

class ListeningSocket {
 public:
  ListeningSocket(const asio::any_io_executor& executor, BoundSocket socket)
      : descriptor_(executor, socket.release().release()) {}

  // The next connection, which no child inherits. What keeps a connection from being
  // accepted (no descriptor left, a client that is gone already) passes; so it waits a little and goes on.
  Task<Descriptor> accept();

 private:
  asio::posix::stream_descriptor descriptor_;
};

}  // namespace vezuz_izev
