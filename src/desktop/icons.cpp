#include "desktop/icons.hpp"

#include <cmath>
#include <initializer_list>
#include <numbers>

namespace vezuz_izev {
namespace {

// Draws in a field of 22 by 22 units with its origin in the middle, x to the right and y down.
class Pen {
 public:
  Pen(ImDrawList& canvas, ImVec2 centre, float size, ImU32 colour)
      : canvas_(canvas), centre_(centre), unit_(size / 22), colour_(colour) {}

  void line(ImVec2 from, ImVec2 to, float width = 1.8F) { stroke({from, to}, width); }
  void stroke(std::initializer_list<ImVec2> points, float width = 1.8F) {
    path(points, width, ImDrawFlags_None);
  }
  void outline(std::initializer_list<ImVec2> points, float width = 1.8F) {
    path(points, width, ImDrawFlags_Closed);
  }
  void ring(ImVec2 middle, float radius, float width = 1.8F) {
    canvas_.AddCircle(at(middle), radius * unit_, colour_, 0, width * unit_);
  }
  void dot(ImVec2 middle, float radius) { canvas_.AddCircleFilled(at(middle), radius * unit_, colour_); }
  void box(ImVec2 corner, ImVec2 opposite, float radius, float width = 1.8F) {
    canvas_.AddRect(at(corner), at(opposite), colour_, radius * unit_, 0, width * unit_);
  }
  void bar(ImVec2 corner, ImVec2 opposite) {
    canvas_.AddRectFilled(at(corner), at(opposite), colour_, unit_);
  }
  // Degrees, clockwise from the right.
  void arc(ImVec2 middle, float radius, float from, float to, float width = 1.8F) {
    constexpr float DEGREE = std::numbers::pi_v<float> / 180;
    canvas_.PathArcTo(at(middle), radius * unit_, from * DEGREE, to * DEGREE);
    canvas_.PathStroke(colour_, ImDrawFlags_None, width * unit_);
  }

 private:
  ImVec2 at(ImVec2 point) const { return {centre_.x + point.x * unit_, centre_.y + point.y * unit_}; }
  void path(std::initializer_list<ImVec2> points, float width, ImDrawFlags flags) {
    for (const ImVec2 point : points) canvas_.PathLineTo(at(point));
    canvas_.PathStroke(colour_, flags, width * unit_);
  }

  ImDrawList& canvas_;
  ImVec2 centre_;
  float unit_;
  ImU32 colour_;
};

void draw_sun(Pen& pen) {
  pen.ring({0, 0}, 4, 2);
  for (int ray = 0; ray < 8; ++ray) {
    const float angle = static_cast<float>(ray) * std::numbers::pi_v<float> / 4;
    const ImVec2 direction(std::cos(angle), std::sin(angle));
    pen.line({direction.x * 6.8F, direction.y * 6.8F}, {direction.x * 10, direction.y * 10}, 2);
  }
}

}  // namespace

void draw_icon(ImDrawList& canvas, Icon icon, ImVec2 centre, float size, ImU32 colour) {
  Pen pen(canvas, centre, size, colour);
  switch (icon) {
    case Icon::usb_token:
      pen.line({0, -6}, {0, 7});
      pen.stroke({{0, 4}, {-5, 1}, {-5, -2}});
      pen.stroke({{0, 1.5F}, {5, -1.5F}, {5, -4}});
      pen.dot({0, 7}, 2.4F);
      pen.bar({-3, -9}, {3, -6});
      break;
    case Icon::crosshair:
      pen.ring({0, 0}, 7.5F);
      pen.line({-7, 0}, {7, 0});
      pen.line({0, -7}, {0, 7});
      pen.ring({0, 0}, 3.8F, 1.2F);
      break;
    case Icon::shield:
      pen.outline({{0, -8.5F}, {7, -5.5F}, {6.2F, 3}, {0, 8.5F}, {-6.2F, 3}, {-7, -5.5F}});
      break;
    case Icon::network:
      pen.ring({-5.5F, 0}, 2.6F);
      pen.ring({5, -5}, 3.2F);
      pen.ring({5, 5.5F}, 2.6F);
      pen.line({-3, -1.2F}, {2, -3.6F});
      pen.line({-3, 1.2F}, {2.6F, 4.2F});
      break;
    case Icon::certificate:
      pen.box({-7.5F, -7}, {7.5F, 7}, 2);
      pen.line({-7.5F, -3}, {7.5F, -3});
      pen.dot({3, 3}, 2);
      break;
    case Icon::clock:
      pen.ring({0, 0}, 7);
      pen.stroke({{0, -4.5F}, {0, 0}, {4, 2.5F}});
      break;
    case Icon::locked:
      pen.box({-6.5F, -1}, {6.5F, 8}, 2);
      pen.arc({0, -2}, 4.2F, 180, 360);
      pen.line({-4.2F, -2}, {-4.2F, -1});
      pen.line({4.2F, -2}, {4.2F, -1});
      pen.dot({0, 3.5F}, 1.6F);
      break;
    case Icon::success:
      pen.ring({0, 0}, 8);
      pen.stroke({{-3.8F, 0.2F}, {-1, 3}, {4, -2.8F}}, 2.2F);
      break;
    case Icon::failure:
      pen.ring({0, 0}, 8);
      pen.line({-3, -3}, {3, 3}, 2.2F);
      pen.line({3, -3}, {-3, 3}, 2.2F);
      break;
    case Icon::warning:
      pen.outline({{0, -8}, {9, 7.5F}, {-9, 7.5F}});
      pen.line({0, -2.5F}, {0, 2.5F}, 2);
      pen.dot({0, 5}, 1.1F);
      break;
    case Icon::menu:
      for (const float row : {-6.0F, 0.0F, 6.0F}) pen.line({-9, row}, {9, row}, 2);
      break;
    case Icon::automatic:
      pen.ring({0, 0}, 8.5F, 2);
      pen.line({0, -8}, {0, 8}, 2);
      pen.dot({4, 0}, 1.8F);
      break;
    case Icon::sun:
      draw_sun(pen);
      break;
    case Icon::moon:
      pen.arc({0, 0}, 8.5F, 5, 265, 2);
      pen.arc({4.6F, -4.6F}, 6.6F, 53, 217, 2);
      break;
    case Icon::link:
      pen.ring({-4, 0}, 6, 2);
      pen.ring({4, 0}, 6, 2);
      break;
    case Icon::window:
      pen.box({-9, -7.5F}, {9, 7.5F}, 2, 2);
      pen.line({-9, -3.5F}, {9, -3.5F}, 2);
      break;
    case Icon::renew:
      pen.arc({0, 0}, 7, 10, 320, 2);
      pen.stroke({{6.5F, -9}, {6.5F, -3.5F}, {1, -3.5F}}, 2);
      break;
    case Icon::power:
      pen.arc({0, 1}, 8, -55, 235, 2);
      pen.line({0, -9}, {0, 0}, 2);
      break;
    case Icon::page:
      pen.outline({{-7, -9}, {3, -9}, {7, -5}, {7, 9}, {-7, 9}}, 2);
      for (const float row : {-2.0F, 1.5F, 5.0F}) pen.line({-3.5F, row}, {3.5F, row}, 1.6F);
      break;
  }
}

}  // namespace vezuz_izev
