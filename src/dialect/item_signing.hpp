#pragma once

#include "async/async.hpp"
#include "foundation/result.hpp"

namespace vezuz_izev {

// Signs the items of one list, each with a dialog of its own. After a refused PIN the others get that error
// unasked: the page hears of it only at the end, and a mistake that is made again and again would lock the
// token. So they do when one is being signed for a second click or tab: half a list is of use to neither.
class ItemSigning {
 public:
  template <class T>
  Task<Result<T>> sign(Task<Result<T>> item) {
    if (last_word_) co_return std::unexpected(*last_word_);
    auto signature = co_await std::move(item);
    if (!signature && ends_list(signature.error().code)) last_word_ = signature.error();
    co_return signature;
  }

 private:
  static bool ends_list(std::string_view code) {
    return code == "pin_incorrect" || code == "pin_retries_low" || code == "pin_blocked" ||
           code == "request_id_conflict";
  }

  std::optional<ServiceError> last_word_;
};

}  // namespace vezuz_izev
