#include "desktop/approval_form.hpp"

#include <fmt/format.h>
#include <imgui_internal.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "desktop/details_card.hpp"
#include "desktop/text_field.hpp"
#include "document-signing/timestamp.hpp"

namespace vezuz_izev {
namespace {

constexpr float DEFAULT_WIDTH = 620;
constexpr float SMALLEST_WIDTH = 500;
constexpr float TWO_COLUMN_WIDTH = 1060;
constexpr float ANSWER_WIDTH = 380;  // the right one of two columns, at most
constexpr float BUTTON_HEIGHT = 48;

constexpr TextStyle NOTE{.colour = palette::DIALOG_NOTE};

enum Control { picker = 100, timestamp_box, pin_box, refuse, accept, first_choice };

Control first_focus(const PendingDialog& dialog) {
  if (dialog.takes_pin) return pin_box;
  if (dialog.request.grants_access) return refuse;
  return dialog.request.choices.empty() ? accept : picker;
}

std::string_view pin_hint(const PendingDialog& dialog) {
  if (!dialog.takes_pin) return "Website mới: bấm vào đây để nhập mã PIN";
  return hands().has_keyboard ? "Nhập từ 4 đến 16 ký tự" : "Bấm vào đây để nhập mã PIN";
}

// Takes the room of the `other` text as well, so that the buttons stay where they are when one replaces the
// other.
void steady_text(std::string_view shown, std::string_view other, const TextStyle& style) {
  const float width = ImGui::GetContentRegionAvail().x;
  const float missing = text_size(other, style, width).y - text_size(shown, style, width).y;
  text(shown, style);
  ImGui::SetCursorPosY(ImGui::GetCursorPosY() + std::max(missing, 0.0F));
}

bool choice_row(int number, const ConfirmationChoice& choice, bool selected) {
  const TextStyle style{.colour = selected ? palette::SELECTION_STROKE : palette::CONTROL_TEXT};
  const float width = ImGui::GetContentRegionAvail().x;
  const float label_width = width - pt(16);
  const Pressable row =
      pressable(first_choice + number, {width, text_size(choice.label, style, label_width).y + pt(14)}, 6);
  if (selected || row.hovered)
    ImGui::GetWindowDrawList()->AddRectFilled(
        row.corner, row.opposite, ink(selected ? palette::SELECTION : palette::CONTROL_HOVERED), pt(6));
  draw_text({row.corner.x + pt(8), (row.corner.y + row.opposite.y) / 2}, choice.label, style, label_width);
  return row.pressed;
}

// Opens on the side of the picker that has more room for it.
void choice_list(PendingDialog& dialog, const Pressable& face, bool chosen_by_key) {
  const float width = face.opposite.x - face.corner.x;
  const float highest = pt(300), gap = pt(4);
  const float room_below = ImGui::GetIO().DisplaySize.y - face.opposite.y - 2 * gap;
  const float room_above = face.corner.y - 2 * gap;
  const bool below = room_below >= std::min(highest, room_above);
  if (below)
    ImGui::SetNextWindowPos({face.corner.x, face.opposite.y + gap});
  else
    ImGui::SetNextWindowPos({face.corner.x, face.corner.y - gap}, ImGuiCond_Always, {0, 1});
  ImGui::SetNextWindowSizeConstraints({width, 0},
                                      {width, std::min(highest, below ? room_below : room_above)});
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {pt(6), pt(6)});
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {0, pt(2)});
  if (ImGui::BeginPopup("choices")) {
    enter_layer(Layer::choice_list);
    const bool show_chosen = chosen_by_key || ImGui::IsWindowAppearing();
    for (int number = 0; const ConfirmationChoice& choice : dialog.request.choices) {
      const bool selected = choice.id == dialog.selected_choice;
      const bool pressed = choice_row(number++, choice, selected);
      if (selected && show_chosen) ImGui::ScrollToItem(ImGuiScrollFlags_KeepVisibleEdgeY);
      if (!pressed) continue;
      dialog.selected_choice = choice.id;
      dialog.choice_before_list.reset();
    }
    if (!dialog.choice_before_list) ImGui::CloseCurrentPopup();  // perhaps it is that of the dialog before
    ImGui::EndPopup();
  } else {
    dialog.choice_before_list.reset();  // a click beside the list closes it, too
  }
  ImGui::PopStyleVar(2);
}

// Names of certificates may differ only at their ends, so they are shown whole.
Pressable picker_face(const PendingDialog& dialog) {
  const TextStyle style{.colour = palette::CONTROL_TEXT};
  const float width = ImGui::GetContentRegionAvail().x;
  const float label_width = width - pt(52);
  float highest = 0;
  for (const ConfirmationChoice& choice : dialog.request.choices)
    highest = std::max(highest, text_size(choice.label, style, label_width).y);
  const Pressable face = clickable(picker, {width, highest + pt(18)});
  const float middle = (face.corner.y + face.opposite.y) / 2;
  const float arrow = face.opposite.x - pt(20);
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.AddRectFilled(face.corner, face.opposite,
                       ink(face.hovered ? palette::CONTROL_HOVERED : palette::CONTROL), pt(7));
  draw_text({face.corner.x + pt(12), middle}, choice_label(dialog), style, label_width);
  canvas.AddTriangleFilled({arrow - pt(5), middle - pt(2)}, {arrow + pt(5), middle - pt(2)},
                           {arrow, middle + pt(4)}, ink(palette::CONTROL_TEXT));
  return face;
}

// True when Enter was pressed in it. While its list is open, the keys answer the list and not the request.
bool certificate_picker(PendingDialog& dialog) {
  std::optional<std::string>& before_list = dialog.choice_before_list;
  const bool by_key = waiting_keystroke().has_value();
  if (take_key(Key::down)) move_choice(dialog, 1);
  if (take_key(Key::up)) move_choice(dialog, -1);
  if (before_list && take_key(Key::escape)) dialog.selected_choice = std::exchange(before_list, std::nullopt);
  if (before_list && (take_key(Key::enter) || take_key(Key::space))) before_list.reset();

  space(8);
  text("Chứng thư số", {.face = Face::bold, .colour = palette::STRONG});
  if (const std::size_t count = dialog.request.choices.size(); count > 1) {
    const std::string hint = fmt::format("Có {} chứng thư, dùng phím mũi tên lên xuống để đổi.", count);
    next_in_row(10, text_size(hint, NOTE).x);
    text(hint, NOTE);
  }
  const Pressable face = picker_face(dialog);
  const bool focused = offer_focus(face.id) && hands().keys_count;
  if (focused) focus_ring(face.corner, face.opposite, 7);
  if (face.pressed || (focused && take_key(Key::space))) {
    before_list = dialog.selected_choice;
    ImGui::OpenPopup("choices");
  }
  choice_list(dialog, face, by_key);
  return focused && take_key(Key::enter);
}

void timestamp_option(PendingDialog& dialog) {
  space(8);
  const bool configured = timestamp_server_is_configured();
  if (!configured)
    dialog.timestamp = false;
  else
    check_box(timestamp_box, "Bổ sung dấu thời gian TSA theo chuẩn RFC 3161", dialog.timestamp,
              {.size = 16, .colour = palette::STRONG});
  steady_text(timestamp_note(configured, dialog.timestamp), timestamp_note(configured, !dialog.timestamp),
              {.colour = dialog.timestamp ? palette::TIMESTAMP_NOTE : palette::DIALOG_NOTE});
}

// True when Enter was pressed in the PIN.
bool pin_section(PendingDialog& dialog) {
  space(8);
  text(pin_label(dialog.request.kind), {.size = 17, .colour = palette::PIN_LABEL});
  const bool entered = pin_field(pin_box, dialog.pin, dialog.takes_pin, pin_hint(dialog));
  const std::string_view note = pin_note(dialog.request.kind);
  if (dialog.pin.length() > 0 && !pin_length_is_valid(dialog))
    steady_text("Mã PIN cần có từ 4 đến 16 ký tự.", note, {.colour = palette::PIN_ERROR});
  else if (dialog.pin.length() == 0 && dialog.pin_was_cut)
    steady_text("Mã PIN có thể thiếu phần đầu, hãy chờ một giây rồi nhập lại cả mã.", note,
                {.colour = palette::PIN_ERROR});
  else
    text(note, NOTE);
  return entered;
}

Decision approval_buttons(const PendingDialog& dialog) {
  const float gap = pt(10);
  const float width = std::floor((ImGui::GetContentRegionAvail().x - gap) / 2);
  const bool refused =
      button(refuse, "TỪ CHỐI", {.fill = palette::REFUSE, .height = BUTTON_HEIGHT, .width = width});
  next_in_row(10);
  const bool accepted = button(accept, accept_label(dialog.request),
                               {.fill = palette::ACCEPT,
                                .height = BUTTON_HEIGHT,
                                .width = width,
                                .enabled = can_accept(dialog),
                                .agrees = !dialog.request.pin_required});
  if (refused || take_key(Key::escape)) return Decision::refuse;
  return accepted ? Decision::approve : Decision::none;
}

void question(PendingDialog& dialog, bool with_grant = true) {
  const ApprovalHeading heading = approval_heading(dialog.request);
  text(heading.title, {.size = 22, .face = Face::bold, .colour = palette::DIALOG_HEADING});
  space(-4);
  text(heading.subtitle, {.colour = palette::DIALOG_SUBTITLE});
  space(3);
  details_card(dialog, with_grant);
}

// The buttons end no higher than `bottom` pixels.
Decision answer(PendingDialog& dialog, float bottom = 0) {
  bool entered = !dialog.request.choices.empty() && certificate_picker(dialog);
  if (dialog.request.kind == ConfirmationKind::pdf_signing) timestamp_option(dialog);
  entered |= dialog.request.pin_required && pin_section(dialog);
  space(9);
  ImGui::SetCursorPosY(std::max(ImGui::GetCursorPosY(), bottom - pt(BUTTON_HEIGHT)));
  const Decision decision = approval_buttons(dialog);
  return entered && can_accept(dialog) ? Decision::approve : decision;
}

Decision form_in_one_column(PendingDialog& dialog) {
  question(dialog);
  const Decision decision = answer(dialog);
  ScrollFit& fit = dialog.content_fit;
  fit.measure_around();
  if (layout_is_settled() && fit.room() < fit.content) {
    dialog.too_low_window = ImGui::GetIO().DisplaySize.y;
    redo_frame();
  }
  return decision;
}

// A low window has room at the sides.
Decision form_in_two_columns(PendingDialog& dialog) {
  const ImVec2 start = ImGui::GetCursorScreenPos();
  const float right = start.x + ImGui::GetContentRegionAvail().x;
  const float divide = right - std::min(pt(ANSWER_WIDTH), std::floor(0.4F * (right - start.x)));
  {
    const Column left(start.x, divide - pt(20));
    question(dialog, dialog.request.pin_required);
  }
  dialog.content_fit.measure_around();
  const float question_end = ImGui::GetItemRectMax().y;
  const float bottom = std::min(question_end, ImGui::GetIO().DisplaySize.y - pt(8));
  ImGui::SameLine();
  const Column column(divide, right);
  if (!dialog.request.pin_required) grant_notes(dialog.request);  // where there is no PIN, there is room
  return answer(dialog, bottom - ImGui::GetWindowPos().y);
}

}  // namespace

Decision draw_approval_dialog(PendingDialog& dialog) {
  const bool two_columns = dialog.too_low_window == ImGui::GetIO().DisplaySize.y;
  const Dialog window({.layer = Layer::approval,
                       .title = dialog.request.title,
                       .width = two_columns ? TWO_COLUMN_WIDTH : DEFAULT_WIDTH,
                       .smallest_width = two_columns ? 0 : SMALLEST_WIDTH,
                       .dimming = palette::DIALOG_DIMMING});
  open_focus_at(first_focus(dialog));
  return two_columns ? form_in_two_columns(dialog) : form_in_one_column(dialog);
}

}  // namespace vezuz_izev
