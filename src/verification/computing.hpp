#pragma once

#include <openssl/err.h>

#include "async/async.hpp"

namespace vezuz_izev::verification {

// Strangers choose what is parsed and searched here, so none of it runs on the threads that serve the ports.
template <class Work, class Value = std::invoke_result_t<Work&>>
Task<Value> compute(Work work) {
  return run_blocking([work = std::move(work)] {
    ERR_clear_error();  // what failed on this thread before is no reason for what fails now
    return work();
  });
}

}  // namespace vezuz_izev::verification
