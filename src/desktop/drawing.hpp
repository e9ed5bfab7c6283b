#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include "desktop/fonts.hpp"
#include "desktop/icons.hpp"
#include "desktop/palette.hpp"

struct ImDrawListSplitter;

// What the panels and dialogs are drawn with. Texts are never formats or labels, since many come from
// outside; what can be pressed has a number that is unique where it stands. Lengths are points unless
// something else is said.
namespace vezuz_izev {

void apply_theme(bool dark);
ImU32 ink(const Shade& shade);  // for the theme applied last

// Something on the screen moves: it wants to be drawn again by then.
void redraw_within(std::chrono::milliseconds time);
std::chrono::milliseconds take_redraw_wish();

// Something was laid out by a size that turned out wrong: this frame is to be done over before anybody sees
// it.
void redo_frame();
inline constexpr int MOST_FRAME_TRIES = 16;
bool layout_is_settled();  // so far in this frame
bool take_redo_wish();

struct TextStyle {
  float size = 15;
  Face face = Face::regular;
  Shade colour = palette::BODY;
  float row_height = 0;  // at least that high, with the text in the middle, for rows with taller things
};

ImVec2 text_size(std::string_view text, const TextStyle& style, float wrap_width = 0);  // pixels
void text(std::string_view text, const TextStyle& style = {});  // wraps at the right edge
void centred_text(std::string_view text, const TextStyle& style);
// At a place in pixels.
void draw_text(ImVec2 left_middle, std::string_view text, const TextStyle& style, float wrap_width = 0);
void icon_line(Icon icon, const Shade& colour, std::string_view text, const TextStyle& style);

void space(float height);
void separator();
void vertical_separator();
void spinner();
void tooltip(std::string_view text);  // while the pointer rests on the last thing

// Puts the next thing beside the last one, or on a line of its own when its `width` pixels don't fit.
void next_in_row(float gap, float width = 0);

struct ButtonStyle {
  Shade fill = palette::CONTROL;
  Shade label = palette::WHITE;
  float text_size = 17;
  float radius = 8;
  float height = 48;
  float width = 0;  // pixels; 0: as wide as the label
  bool enabled = true;
  bool agrees = false;  // takes no click, and is pale, while that may have been meant for something else
};
bool button(int id, std::string_view label, const ButtonStyle& style);

// A place of that many pixels that can be pressed. Whoever calls it draws what is seen there.
struct Pressable {
  ImGuiID id;
  ImVec2 corner, opposite;
  bool pressed, hovered, held;
};
Pressable pressable(int id, ImVec2 size, float radius);
Pressable clickable(int id, ImVec2 size);  // by the pointer only
void focus_ring(ImVec2 corner, ImVec2 opposite, float radius);
void draw_shadow(ImVec2 corner, ImVec2 opposite);  // of a window, to be drawn before it

void check_box(int id, std::string_view label, bool& checked, const TextStyle& style);

// A heading that shows or hides what comes after it. True when it was pressed.
bool fold(int id, std::string_view heading, bool open);

struct ScrollStyle {
  float height = 0;         // pixels; 0: as high as there is room
  std::optional<bool> bar;  // where it is known beforehand whether one is needed
};

// A part of the window that scrolls up and down, by the page keys too.
class Scroll {
 public:
  explicit Scroll(int id, const ScrollStyle& style = {});
  ~Scroll();
  Scroll(const Scroll&) = delete;
  Scroll& operator=(const Scroll&) = delete;
};

// In its lifetime, things stand that far below each other.
class Spacing {
 public:
  explicit Spacing(float gap);
  ~Spacing();
  Spacing(const Spacing&) = delete;
  Spacing& operator=(const Spacing&) = delete;
};

struct CardStyle {
  Shade fill;
  std::optional<Shade> stroke = {};
  float margin = 14;
  float radius = 10;
};

// A framed part of the window: as wide as there is room, as high as what is drawn in its lifetime.
class Card {
 public:
  explicit Card(const CardStyle& style);
  ~Card();
  Card(const Card&) = delete;
  Card& operator=(const Card&) = delete;

 private:
  CardStyle style_;
  ImVec2 corner_;
  float right_;
  std::unique_ptr<ImDrawListSplitter> layers_;  // the frame is drawn last but lies below
};

// What is drawn in its lifetime stands between these edges, in pixels.
class Column {
 public:
  Column(float left, float right);
  ~Column();
  Column(const Column&) = delete;
  Column& operator=(const Column&) = delete;

 private:
  float outer_right_;
};

// Deals `count` things out to equal columns, from left to right, with `gap` between neighbours.
void in_columns(std::size_t count, std::size_t columns, float gap,
                const std::function<void(std::size_t)>& draw);

}  // namespace vezuz_izev
