#pragma once

#include "desktop/drawing.hpp"
#include "desktop/focus.hpp"

namespace vezuz_izev {

struct DialogStyle {
  Layer layer;
  std::string_view title;
  float width;
  float smallest_width = 0;           // where the person may resize it
  std::optional<Shade> dimming = {};  // of everything below
};

// A window in the middle of the main one, as high as what is drawn in its lifetime. While another dialog lies
// over it, nothing in it can be pressed.
class Dialog {
 public:
  explicit Dialog(const DialogStyle& style);
  ~Dialog();
  Dialog(const Dialog&) = delete;
  Dialog& operator=(const Dialog&) = delete;

 private:
  Layer layer_;
};

// What a `FittedScroll` measured when it was last drawn, in pixels.
struct ScrollFit {
  bool fresh = true;  // it starts at the top
  float content = 0;
  float shown = 0;
  float around = 0;  // all else in the dialog

  float room() const;     // that the main window leaves for it
  void measure_around();  // after the dialog's last thing
};

// The part of a dialog that scrolls when the whole would not fit into the main window, or when it is higher
// than `most` points.
class FittedScroll {
 public:
  FittedScroll(int id, ScrollFit& fit, float most = 10'000);
  ~FittedScroll();
  FittedScroll(const FittedScroll&) = delete;
  FittedScroll& operator=(const FittedScroll&) = delete;

 private:
  ScrollFit& fit_;
  Scroll scroll_;
};

}  // namespace vezuz_izev
