#pragma once

#include <utility>

#include "foundation/time.hpp"

namespace vezuz_izev {

// When another program opens a share's link, the browser comes to the front, often just after the question
// that the link asks. That question is then brought to the person once more. Who turns to another program
// later is left in peace.
class LinkQuestion {
 public:
  static constexpr std::chrono::seconds BROWSER_TIME{1};

  // After each frame; `dialog` tells one question from the next.
  void follow(std::size_t dialog, bool is_about_link, SteadyTime now) {
    if (std::exchange(dialog_, dialog) == dialog) return;
    covered_until_ = is_about_link ? now + BROWSER_TIME : SteadyTime();
  }

  // True when it is to be brought back.
  bool lost_focus(SteadyTime now) { return now < std::exchange(covered_until_, {}); }

 private:
  std::size_t dialog_ = 0;
  SteadyTime covered_until_;
};

}  // namespace vezuz_izev
