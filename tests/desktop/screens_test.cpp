#include "desktop/screens.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {

void PrintTo(const Area& area, std::ostream* out) {
  *out << area.size.width << "x" << area.size.height << "+" << area.x << "+" << area.y;
}

namespace {

constexpr Area LAPTOP{0, 40, {1366, 728}}, DESK{0, 40, {1920, 1040}}, DENSE{0, 80, {3840, 2080}};

TEST(WindowPlace, stays_in_sight_and_gets_its_size_back_while_screens_come_and_go) {
  const struct {
    const char* what;
    Screens screens;
    Area place;
  } changes[] = {
      {"as the person left it", {1, {DESK}}, {300, 200, {1600, 800}}},
      {"a smaller screen", {1, {LAPTOP}}, {0, 40, {1366, 728}}},
      {"the large one again", {1, {DESK}}, {0, 40, {1600, 800}}},
      {"the dense one is there, its scale is not yet", {1, {DENSE}}, {0, 80, {1600, 800}}},
      {"its scale as well", {2, {DENSE}}, {0, 80, {3200, 1600}}},
      {"the laptop before its scale", {2, {LAPTOP}}, {0, 40, {1366, 728}}},
      {"the laptop", {1, {LAPTOP}}, {0, 40, {1366, 728}}},
      {"the large one beside it", {1, {LAPTOP, {1366, 40, {1920, 1040}}}}, {0, 40, {1366, 728}}},
  };
  WindowPlace place({1, {DESK}});
  Area window = changes[0].place;
  for (const auto& [what, screens, expected] : changes) {
    window = place.follow(window, screens);
    EXPECT_EQ(window, expected) << what;
  }
  EXPECT_EQ(place.follow({1500, 300, {1000, 600}}, {1, {LAPTOP}}), (Area{366, 168, {1000, 600}}))
      << "the person sized it and carried it to a screen that is gone";
}

TEST(WindowPlace, can_be_carried_to_every_screen) {
  EXPECT_EQ(smallest_size({2, {DENSE}}), (Size{1960, 1040}));
  EXPECT_EQ(smallest_size({2, {DENSE, LAPTOP}}), LAPTOP.size);
}

}  // namespace
}  // namespace vezuz_izev
