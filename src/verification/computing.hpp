#pragma once

#include <openssl/err.h>

#include <stop_token>

#include "async/async.hpp"

namespace vezuz_izev::verification {

// Strangers choose what is parsed and searched here, so none of it runs on the threads that serve the ports.
// `work` must own all that it touches; its token says when nobody waits for it any more.
template <class Work, class Value = std::invoke_result_t<Work&, std::stop_token>>
Task<Value> compute(Work work) {
  struct Waiting {
    std::stop_source source;
    ~Waiting() { source.request_stop(); }
  } waiting;
  co_return co_await run_blocking([work = std::move(work), unwanted = waiting.source.get_token()] {
    Value value = work(unwanted);
    ERR_clear_error();  // the thread's next user would take them for its own
    return value;
  });
}

}  // namespace vezuz_izev::verification
