#include "desktop/link_question.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

TEST(LinkQuestion, comes_back_once_and_only_from_behind_the_browser) {
  const SteadyTime came{1h};
  LinkQuestion question;
  question.follow(1, true, came);
  question.follow(1, true, came + 500ms);
  EXPECT_TRUE(question.lost_focus(came + 900ms));
  EXPECT_FALSE(question.lost_focus(came + 950ms)) << "the person wants something else";
  question.follow(2, true, came);
  EXPECT_FALSE(question.lost_focus(came + 1s)) << "nothing but the person takes so long";
  question.follow(3, true, came);
  question.follow(4, false, came);
  EXPECT_FALSE(question.lost_focus(came)) << "it was answered";
}

}  // namespace
}  // namespace vezuz_izev
