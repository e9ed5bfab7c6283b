#include "desktop/screens.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {

void PrintTo(const Area& area, std::ostream* out) {
  *out << area.size.width << "x" << area.size.height << "+" << area.x << "+" << area.y;
}

namespace {

constexpr Area LAPTOP{0, 40, {1366, 728}}, DESK{0, 40, {1920, 1040}}, DENSE{0, 80, {3840, 2080}};

// A window as the person and the desktop see it, and the time that passes for it.
struct Window {
  Area area;
  Screens screens{1, {DESK}};
  bool is_maximised = false;
  SteadyTime now{std::chrono::hours(1)};
  WindowPlace place{screens};

  Area look() {
    if (const auto better = place.follow(area, is_maximised, screens, now)) area = *better;
    return area;
  }
  Area rest() {
    look();
    for (int i = 0; i < 3; ++i) now += WindowPlace::REST, look();
    return area;
  }
};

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
  Window window{.area = changes[0].place};
  for (const auto& [what, screens, expected] : changes) {
    window.screens = screens;
    EXPECT_EQ(window.rest(), expected) << what;
  }
  window.area = {1500, 300, {1000, 600}};
  window.rest();
  window.screens = {1, {LAPTOP}};
  EXPECT_EQ(window.rest(), (Area{366, 168, {1000, 600}}))
      << "the person sized it and carried it to a screen that is gone";
}

TEST(WindowPlace, takes_no_size_for_the_persons_that_the_desktop_gave_it_around_a_change) {
  constexpr auto MOMENT = WindowPlace::REST / 5;
  const Area chosen{100, 100, {1200, 700}};
  Window window{.area = chosen};
  window.rest();
  for (const auto& [screens, size] : {std::pair(Screens{2, {DESK}}, DESK.size), {{1, {DESK}}, chosen.size}}) {
    window.area.size = {600, 350};
    window.look();
    window.now += MOMENT;
    window.screens = {1, {}};  // none has a size yet
    window.look();
    window.now += MOMENT;
    window.screens = screens;
    window.look();
    window.now += MOMENT;
    window.area.size = {1500, 900};
    EXPECT_EQ(window.rest().size, size);
  }

  window.is_maximised = true;
  window.area = DESK;
  window.rest();
  window.screens = {1, {LAPTOP}};
  EXPECT_EQ(window.rest(), DESK) << "the desktop's matter";
  window.is_maximised = false;
  EXPECT_EQ(window.rest().size, chosen.size);
}

TEST(WindowPlace, can_be_carried_to_every_screen) {
  EXPECT_EQ(smallest_size({2, {DENSE}}), (Size{1960, 1040}));
  EXPECT_EQ(smallest_size({2, {DENSE, LAPTOP}}), LAPTOP.size);
}

}  // namespace
}  // namespace vezuz_izev
