#include "desktop/approval_form.hpp"

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "desktop/drawing.hpp"
#include "document-signing/timestamp.hpp"

namespace vezuz_izev {
namespace {

constexpr float DEFAULT_WIDTH = 620;
constexpr float SMALLEST_WIDTH = 500;
constexpr float TITLE_HEIGHT = 36;
constexpr float SMALLEST_DETAILS = 46;  // who asks, at least

constexpr ImGuiWindowFlags DIALOG_WINDOW = ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoMove |
                                           ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_NoSavedSettings |
                                           ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoScrollWithMouse |
                                           ImGuiWindowFlags_NoBackground;

constexpr TextStyle NOTE{.colour = palette::DIALOG_NOTE};

enum Control {
  details_area,
  details_fold,
  picker,
  first_choice,
  timestamp_box = 1'000'000,
  pin_field,
  refuse,
  accept
};

void remember(float& kept, float measured) {
  if (std::exchange(kept, measured) != measured) redo_frame();
}

// However long the text is that a page sends, it scrolls, and what is below it stays in sight.
float shown_details_height(const PendingDialog& dialog) {
  const float room = ImGui::GetIO().DisplaySize.y - pt(32) - dialog.other_height;
  return std::clamp(dialog.details_height, 1.0F, std::max(room, pt(SMALLEST_DETAILS)));
}

// The window behind is dimmed, and the dialog's own ground hides it whole.
void draw_ground(const std::string& title) {
  const ImVec2 corner = ImGui::GetWindowPos();
  const ImVec2 opposite{corner.x + ImGui::GetWindowWidth(), corner.y + ImGui::GetWindowHeight()};
  const float title_bottom = corner.y + pt(TITLE_HEIGHT);
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.PushClipRectFullScreen();
  canvas.AddRectFilled({0, 0}, ImGui::GetIO().DisplaySize, ink(palette::DIALOG_DIMMING));
  draw_shadow(corner, opposite);
  canvas.AddRectFilled(corner, opposite, ink(palette::WINDOW), pt(6));
  canvas.AddRectFilled(corner, {opposite.x, title_bottom}, ink(palette::DIALOG_TITLE_BAR), pt(6),
                       ImDrawFlags_RoundCornersTop);
  canvas.AddRect(corner, opposite, ink(palette::WINDOW_STROKE), pt(6));
  canvas.PopClipRect();
  canvas.PushClipRect({corner.x + pt(16), corner.y}, {opposite.x - pt(16), title_bottom}, true);
  draw_text({corner.x + pt(16), corner.y + pt(TITLE_HEIGHT / 2)}, title,
            {.face = Face::bold, .colour = palette::STRONG});
  canvas.PopClipRect();
  ImGui::SetCursorPosY(pt(TITLE_HEIGHT + 14));
}

void request_details_table(PendingDialog& dialog) {
  for (const DetailRow& row : request_details(dialog.request)) {
    text(row.label, {.face = Face::bold, .colour = palette::STRONG});
    if (row.whole_path.empty()) {
      text(row.text);
    } else {
      text(row.text, {.size = 13.5F, .face = Face::monospace});
      tooltip(row.whole_path);
    }
    space(4);
  }
  if (!dialog.request.technical_details) return;
  if (fold(details_fold, "Thông tin kỹ thuật (SHA-256)", dialog.details_open,
           dialog.focus == ApprovalControl::details))
    toggle_details(dialog);
  if (dialog.details_open) text(*dialog.request.technical_details, {.size = 13.5F, .face = Face::monospace});
  if (std::exchange(dialog.details_just_opened, false)) ImGui::SetScrollHereY(1);
}

void details_card(PendingDialog& dialog) {
  const Card card({.fill = palette::DETAILS_CARD, .stroke = palette::DETAILS_CARD_STROKE});
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {pt(10), pt(4)});
  {
    const float height = shown_details_height(dialog);
    const Scroll scroll(details_area, height);
    if (const int pages = std::exchange(dialog.scrolled_pages, 0))
      ImGui::SetScrollY(ImGui::GetScrollY() + 0.8F * height * static_cast<float>(pages));
    const float top = ImGui::GetCursorScreenPos().y;
    request_details_table(dialog);
    remember(dialog.details_height, ImGui::GetItemRectMax().y - top);
    const bool needs_bar = dialog.details_height > height;
    if (scroll.has_bar() != needs_bar) redo_frame();
  }
  ImGui::PopStyleVar();
}

// Names of certificates may differ only at their ends, so the open list shows them whole.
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
void choice_list(PendingDialog& dialog, const Pressable& face) {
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
    for (int number = 0; const ConfirmationChoice& choice : dialog.request.choices) {
      if (!choice_row(number++, choice, choice.id == dialog.selected_choice)) continue;
      dialog.selected_choice = choice.id;
      ImGui::CloseCurrentPopup();
    }
    ImGui::EndPopup();
  }
  ImGui::PopStyleVar(2);
}

void certificate_picker(PendingDialog& dialog) {
  space(8);
  text("Chứng thư số", {.face = Face::bold, .colour = palette::STRONG});
  const TextStyle style{.colour = palette::CONTROL_TEXT};
  const float width = ImGui::GetContentRegionAvail().x;
  const Pressable face = pressable(picker, {width, pt(38)}, 7);
  const float middle = (face.corner.y + face.opposite.y) / 2;
  const float arrow = face.opposite.x - pt(20);
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.AddRectFilled(face.corner, face.opposite,
                       ink(face.hovered ? palette::CONTROL_HOVERED : palette::CONTROL), pt(7));
  draw_text({face.corner.x + pt(12), middle}, fitted_text(choice_label(dialog), style, width - pt(52)),
            style);
  canvas.AddTriangleFilled({arrow - pt(5), middle - pt(2)}, {arrow + pt(5), middle - pt(2)},
                           {arrow, middle + pt(4)}, ink(palette::CONTROL_TEXT));
  if (face.pressed) ImGui::OpenPopup("choices");
  choice_list(dialog, face);
}

void timestamp_option(PendingDialog& dialog) {
  space(14);
  const bool configured = timestamp_server_is_configured();
  if (!configured)
    dialog.timestamp = false;
  else
    check_box(timestamp_box, "Bổ sung dấu thời gian TSA theo chuẩn RFC 3161", dialog.timestamp,
              dialog.focus == ApprovalControl::timestamp);
  text(timestamp_note(configured, dialog.timestamp),
       {.colour = dialog.timestamp ? palette::TIMESTAMP_NOTE : palette::DIALOG_NOTE});
}

// Only dots: the PIN itself never reaches what draws.
void draw_pin_field(PendingDialog& dialog) {
  constexpr float HEIGHT = 44, FIRST_DOT = 20, DOT_STEP = 15;
  const PinEditor& pin = dialog.pin;
  const Pressable field = pressable(pin_field, {ImGui::GetContentRegionAvail().x, pt(HEIGHT)}, 7);
  const float middle = (field.corner.y + field.opposite.y) / 2;
  const auto gap_before = [&](std::size_t position) {
    return field.corner.x + pt(FIRST_DOT) + pt(DOT_STEP) * (static_cast<float>(position) - 0.5F);
  };
  if (field.pressed) {
    const float position = std::round((ImGui::GetIO().MousePos.x - gap_before(0)) / pt(DOT_STEP));
    dialog.pin.place_cursor(static_cast<std::size_t>(std::max(position, 0.0F)));
    dialog.focus = ApprovalControl::pin;
  }

  const bool focused = dialog.focus == ApprovalControl::pin;
  ImDrawList& canvas = *ImGui::GetWindowDrawList();
  canvas.AddRectFilled(field.corner, field.opposite, ink(palette::FIELD), pt(7));
  canvas.AddRect(field.corner, field.opposite,
                 ink(focused ? palette::SELECTION_STROKE : palette::WINDOW_STROKE), pt(7), 0,
                 focused ? pt(2) : 1);
  if (pin.length() == 0)
    draw_text({field.corner.x + pt(18), middle}, "Nhập từ 4 đến 16 ký tự",
              {.size = 17, .colour = palette::DIALOG_NOTE});
  if (pin.selection_start() != pin.selection_end())
    canvas.AddRectFilled({gap_before(pin.selection_start()), middle - pt(12)},
                         {gap_before(pin.selection_end()), middle + pt(12)}, ink(palette::SELECTION));
  for (std::size_t i = 0; i < pin.length(); ++i)
    canvas.AddCircleFilled({gap_before(i) + pt(DOT_STEP) / 2, middle}, pt(4.5F), ink(palette::STRONG));
  if (focused && std::fmod(ImGui::GetTime(), 1.0) < 0.5)
    canvas.AddRectFilled({gap_before(pin.cursor()) - 1, middle - pt(12)},
                         {gap_before(pin.cursor()) + 1, middle + pt(12)}, ink(palette::SELECTION_STROKE));
  if (focused) redraw_within(std::chrono::milliseconds(500));
}

void pin_section(PendingDialog& dialog) {
  space(14);
  text(pin_label(dialog.request.kind), {.size = 17, .colour = palette::PIN_LABEL});
  draw_pin_field(dialog);
  if (dialog.pin.length() > 0 && !pin_length_is_valid(dialog))
    text("Mã PIN cần có từ 4 đến 16 ký tự.", {.colour = palette::PIN_ERROR});
  else
    text(pin_note(dialog.request.kind), NOTE);
}

Decision approval_buttons(const PendingDialog& dialog) {
  space(18);
  const float gap = pt(10);
  const float width = std::floor((ImGui::GetContentRegionAvail().x - gap) / 2);
  const bool refused =
      button(refuse, "TỪ CHỐI",
             {.fill = palette::REFUSE, .width = width, .focused = dialog.focus == ApprovalControl::refuse});
  next_in_row(10);
  const bool accepted = button(accept, accept_label(dialog.request),
                               {.fill = palette::ACCEPT,
                                .width = width,
                                .enabled = can_accept(dialog),
                                .focused = dialog.focus == ApprovalControl::accept});
  if (refused) return Decision::refuse;
  return accepted ? Decision::approve : Decision::none;
}

Decision signing_form(PendingDialog& dialog) {
  const ApprovalHeading heading = approval_heading(dialog.request);
  text(heading.title, {.size = 22, .face = Face::bold, .colour = palette::DIALOG_HEADING});
  text(heading.subtitle, {.colour = palette::DIALOG_SUBTITLE});
  space(5);
  details_card(dialog);
  for (const std::string& note : dialog.request.grant_notes) text(note);
  if (!dialog.request.choices.empty()) certificate_picker(dialog);
  if (dialog.request.kind == ConfirmationKind::pdf_signing) timestamp_option(dialog);
  if (dialog.request.pin_required) pin_section(dialog);
  return approval_buttons(dialog);
}

}  // namespace

Decision draw_approval_dialog(PendingDialog& dialog) {
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  const float widest = display.x - pt(32);
  const float details_height = shown_details_height(dialog);
  const float height = dialog.other_height + details_height;
  // In the middle; where a window is too low for the whole dialog, its lower end with the buttons counts.
  const float middle = std::min(display.y / 2, display.y - height / 2);
  ImGui::SetNextWindowPos({display.x / 2, middle}, ImGuiCond_Always, {0.5F, 0.5F});
  ImGui::SetNextWindowSize({std::min(pt(DEFAULT_WIDTH), widest), height}, ImGuiCond_Appearing);
  ImGui::SetNextWindowSizeConstraints({std::min(pt(SMALLEST_WIDTH), widest), height}, {widest, height});
  ImGui::Begin("approval", nullptr, DIALOG_WINDOW);
  draw_ground(dialog.request.title);
  const Decision decision = signing_form(dialog);
  const float bottom = ImGui::GetItemRectMax().y - ImGui::GetWindowPos().y + pt(18);
  remember(dialog.other_height, bottom - details_height);
  ImGui::End();
  return decision;
}

}  // namespace vezuz_izev
