#pragma once

#include "net/byte_stream.hpp"

namespace vezuz_izev {

// The result of one step in making a connection, or "timed_out" with the connection closed.
template <class T>
Task<Result<T>> within(Milliseconds limit, std::shared_ptr<ByteStream> stream, Task<Result<T>> step) {
  std::optional<Result<T>> result = co_await with_limit(limit, std::move(step));
  if (result) co_return std::move(*result);
  stream->close();
  co_return failure("timed_out", "time limit reached");
}

}  // namespace vezuz_izev
