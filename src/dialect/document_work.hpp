#pragma once

#include "async/turns.hpp"

namespace vezuz_izev {

// The turn to work on a document of this many bytes; a small one needs none.
Task<std::optional<Turns::Turn>> turn_for_document(std::size_t size);

// `run_blocking` for XML that nobody has agreed to yet. At work a document takes many times its size, also
// after its page has left, so the large ones of all ports are taken one at a time.
template <class Call, class Value = std::invoke_result_t<Call&>>
Task<Value> work_on_document(std::size_t size, Call call) {
  auto turn = co_await turn_for_document(size);
  co_return co_await run_blocking(
      [turn = std::move(turn), call = std::move(call)] mutable { return call(); });
}

}  // namespace vezuz_izev
