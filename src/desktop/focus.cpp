#include "desktop/focus.hpp"

#include <imgui_internal.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

#include "desktop/drawing.hpp"

namespace vezuz_izev {
namespace {

constexpr double BLINKING_SECONDS = 4;

struct LayerState {
  ImGuiWindow* window = nullptr;  // while it is drawn in this frame
  std::vector<ImGuiID> controls;
  ImGuiID focused = 0;
  bool focus_moved = false;  // from where it opened
};

std::map<Layer, LayerState> layers;
Layer top = Layer::main_window;
Hands hands_now{true, true, true};
bool scroll_to_focus = false;
std::optional<Keystroke> waiting;
double cursor_woken = 0;

LayerState* layer_being_drawn() {
  const ImGuiWindow* window = ImGui::GetCurrentWindowRead()->RootWindow;
  for (auto& [layer, state] : layers)
    if (state.window == window) return &state;
  return nullptr;
}

// The main window and its menu show none before a key asks for it.
bool always_has_focus(Layer layer) {
  return layer != Layer::main_window && layer != Layer::menu;
}

void move_focus(int steps) {
  auto& [window, controls, focused, moved] = layers[top];
  const auto count = std::ssize(controls);
  if (count == 0) return;
  auto at = std::ranges::find(controls, focused) - controls.begin();
  if (at == count && steps > 0) at = -1;
  focused = controls[static_cast<std::size_t>((at + steps + count) % count)];
  moved = scroll_to_focus = true;
}

}  // namespace

void begin_layers(Hands hands) {
  if (std::exchange(hands_now, hands).keys_count != hands.keys_count) wake_text_cursor();
  for (auto& [layer, state] : layers) {
    state.window = nullptr;
    state.controls.clear();
  }
}

void end_layers() {
  waiting.reset();
  if (std::exchange(scroll_to_focus, false)) redo_frame();
  for (auto& [layer, state] : layers) {
    if (!std::ranges::count(state.controls, state.focused))
      state.focused = always_has_focus(layer) && !state.controls.empty() ? state.controls.front() : 0;
    if (!state.window) continue;
    ImGui::BringWindowToDisplayFront(state.window);
    if (layer != Layer::choice_list) top = layer;
  }
  // One Enter too many after a dialog finds nothing to press.
  if (top != Layer::main_window && top != Layer::menu) layers[Layer::main_window].focused = 0;
}

void enter_layer(Layer layer) {
  if (ImGui::IsWindowAppearing()) layers[layer] = {};
  layers[layer].window = ImGui::GetCurrentWindowRead();
}

Layer top_layer() {
  return top;
}

bool drawing_top_layer() {
  return layer_being_drawn() == &layers[top];
}

const Hands& hands() {
  return hands_now;
}

void send_to_top_layer(Keystroke keystroke) {
  const bool arrows_walk = top != Layer::approval;
  if (is_key(keystroke, Key::next_control) || (arrows_walk && is_key(keystroke, Key::down)))
    move_focus(1);
  else if (is_key(keystroke, Key::previous_control) || (arrows_walk && is_key(keystroke, Key::up)))
    move_focus(-1);
  else
    waiting = std::move(keystroke);
}

bool take_key(Key key) {
  if (!waiting || !is_key(*waiting, key) || !drawing_top_layer()) return false;
  waiting.reset();
  redo_frame();
  return true;
}

bool offer_focus(ImGuiID control) {
  LayerState* layer = layer_being_drawn();
  if (!layer) return false;
  layer->controls.push_back(control);
  if (layer != &layers[top] || layer->focused != control) return false;
  if (scroll_to_focus) {
    ImRect surroundings(ImGui::GetItemRectMin(), ImGui::GetItemRectMax());
    surroundings.Expand({0, pt(36)});
    ImGui::ScrollToRect(ImGui::GetCurrentWindow(), surroundings,
                        ImGuiScrollFlags_KeepVisibleEdgeY | ImGuiScrollFlags_NoScrollParent);
  }
  return true;
}

void set_focus(ImGuiID control) {
  LayerState* layer = layer_being_drawn();
  if (!layer) return;
  layer->focused = control;
  layer->focus_moved = false;
}

void open_focus_at(int control) {
  LayerState* layer = layer_being_drawn();
  if (layer && !layer->focus_moved) layer->focused = ImGui::GetCurrentWindowRead()->GetID(control);
}

bool focus_was_moved() {
  return layers[top].focus_moved;
}

void return_focus() {
  layers[top].focus_moved = false;
  waiting.reset();
  ImGui::ClearActiveID();
}

const std::optional<Keystroke>& waiting_keystroke() {
  return waiting;
}

void wake_text_cursor() {
  cursor_woken = ImGui::GetTime();
}

bool text_cursor_is_lit() {
  const double awake = ImGui::GetTime() - cursor_woken;
  if (awake >= BLINKING_SECONDS) return true;
  redraw_within(std::chrono::milliseconds(501 - static_cast<int>(awake * 1000) % 500));
  return std::fmod(awake, 1.0) < 0.5;
}

}  // namespace vezuz_izev
