#pragma once

#include "async/async.hpp"
#include "foundation/result.hpp"

namespace vezuz_izev {

// Signs the items of one list, each with a dialog of its own. After a refused PIN the others get that error
// unasked: the page hears of it only at the end, and a mistake that is made again and again would lock the
// token.
class ItemSigning {
 public:
  template <class T>
  Task<Result<T>> sign(Task<Result<T>> item) {
    if (pin_error_) co_return std::unexpected(*pin_error_);
    auto signature = co_await std::move(item);
    if (!signature && is_about_pin(signature.error().code)) pin_error_ = signature.error();
    co_return signature;
  }

 private:
  static bool is_about_pin(std::string_view code) {
    return code == "pin_incorrect" || code == "pin_retries_low" || code == "pin_blocked";
  }

  std::optional<ServiceError> pin_error_;
};

}  // namespace vezuz_izev
