#include "desktop/pairing_form.hpp"

#include <limits>

#include "desktop/text_field.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr float FIELD_HEIGHT = 36;
constexpr TextStyle LABEL{.size = 16, .face = Face::bold, .colour = palette::STRONG};
constexpr TextStyle SITE_LABEL{
    .size = 15.5F, .face = Face::bold, .colour = palette::STRONG, .row_height = 42};

enum Control { duration_field, signatures_field, sites_area, link_area, copy, submit, close, first_site };

bool number_row(int id, Icon icon, std::string_view label, LineEditor& number) {
  TextStyle style = LABEL;
  style.row_height = FIELD_HEIGHT;
  icon_line(icon, palette::LINE_ICON, label, style);
  next_in_row(12);
  return text_field(id, number, 120, FIELD_HEIGHT);
}

void site_tile(int id, const ShareableSite& site, std::set<std::string>& selected_origins) {
  bool ticked = selected_origins.contains(site.origin_pattern);
  const Card tile({.fill = palette::SITE_TILE,
                   .stroke = ticked ? palette::SITE_TILE_TICKED : palette::SITE_TILE_STROKE,
                   .margin = 10,
                   .radius = 8});
  // Left to itself, a long label would break inside its host name.
  std::string label = site.label;
  const std::size_t bracket = label.find(" (");
  if (bracket != std::string::npos &&
      text_size(label, SITE_LABEL).x > ImGui::GetContentRegionAvail().x - pt(30))
    label[bracket] = '\n';
  check_box(id, label, ticked, SITE_LABEL);
  text(site.origin_pattern, {.size = 13.5F, .face = Face::monospace, .colour = palette::SITE_PATTERN});
  if (ticked)
    selected_origins.insert(site.origin_pattern);
  else
    selected_origins.erase(site.origin_pattern);
}

void site_tiles(PairingForm& form) {
  const auto sites = shareable_sites();
  const float width = ImGui::GetContentRegionAvail().x;
  const Spacing spacing(4);
  const FittedScroll scroll(sites_area, form.sites_fit, 360);
  const std::size_t columns = width >= pt(900) ? 3 : width >= pt(620) ? 2 : 1;
  in_columns(sites.size(), columns, 8, [&](std::size_t i) {
    site_tile(first_site + static_cast<int>(i), sites[i], form.selected_origins);
  });
}

// True when Enter was pressed in a field.
bool request_inputs(PairingForm& form) {
  bool entered = false;
  in_columns(2, 2, 10, [&](std::size_t column) {
    entered |= column == 0
                   ? number_row(duration_field, Icon::clock, "Thời gian (phút)", form.duration_text)
                   : number_row(signatures_field, Icon::network, "Số lượt ký", form.max_signatures_text);
  });
  space(4);
  text(
      "Khi holder kết nối lần đầu, hệ thống sẽ yêu cầu Touch ID, Windows Hello hoặc cơ chế bảo vệ tương ứng "
      "để cấp quyền cho phiên chia sẻ. Nếu máy không có xác thực phần cứng, bạn sẽ đặt một PIN tạm và nhập "
      "lại PIN đó cho từng lần ký từ xa.",
      {.colour = palette::FORM_NOTE});
  space(8);
  text("Chọn các website hoặc giao diện ứng dụng được phép sử dụng token trong phiên này:", LABEL);
  site_tiles(form);
  if (form.request_running) {
    spinner();
    next_in_row(10);
    text("Đang tạo khóa và phiên WSS…");
  }
  return entered;
}

// True when the link is to be copied.
bool link_section(PairingForm& form) {
  text("Gửi link này qua kênh tin cậy cho máy đang giữ USB Token:");
  {
    const Card field({.fill = palette::FIELD, .stroke = palette::WINDOW_STROKE, .margin = 8, .radius = 7});
    const TextStyle letters{.size = 13.5F, .face = Face::monospace};
    const FittedScroll scroll(link_area, form.link_fit, 48);
    text(*form.link, letters);
  }
  const bool copied = button(copy, "Sao chép link",
                             {.fill = palette::ACTION_BLUE,
                              .text_size = 15.5F,
                              .height = 38,
                              .width = ImGui::GetContentRegionAvail().x});
  space(6);
  text(
      "Máy giữ token sẽ xem xét và chấp nhận yêu cầu. Khóa xác thực được bảo vệ bằng cơ chế xác thực của hệ "
      "điều hành.");
  text("Link ghép nối chỉ có hiệu lực trong 10 phút và chỉ dùng một lần.");
  return copied;
}

bool form_button(int id, std::string_view label, const Shade& fill, const Shade& letters) {
  const float label_width = text_size(label, {.size = 15.5F, .face = Face::bold}).x;
  return button(id, label,
                {.fill = fill,
                 .label = letters,
                 .text_size = 15.5F,
                 .height = 38,
                 .width = std::max(pt(150), label_width + pt(32))});
}

}  // namespace

PairingForm::PairingForm() {
  for (ShareableSite& site : shareable_sites()) selected_origins.insert(std::move(site.origin_pattern));
}

Result<ShareRequestInput> read_pairing_form(const PairingForm& form) {
  ShareRequestInput input;
  for (ShareableSite& site : shareable_sites())
    if (form.selected_origins.contains(site.origin_pattern))
      input.origins.push_back(std::move(site.origin_pattern));
  const auto minutes = parse_decimal<std::uint64_t>(trim(form.duration_text.text())).value_or(0);
  input.max_signatures = parse_decimal<std::uint32_t>(trim(form.max_signatures_text.text())).value_or(0);
  if (input.origins.empty() || minutes == 0 || input.max_signatures == 0)
    return failure("invalid_request",
                   "Chọn ít nhất một origin, đồng thời nhập thời gian và số lượt ký hợp lệ.");
  constexpr auto LONGEST = std::numeric_limits<std::uint64_t>::max();
  input.duration_seconds = minutes > LONGEST / 60 ? LONGEST : minutes * 60;
  return input;
}

PairingAction draw_pairing_form(PairingForm& form) {
  const Dialog dialog({.layer = Layer::pairing_form, .title = "Kết nối token từ xa", .width = 1040});
  text("Tạo yêu cầu ghép nối ký số từ xa", {.size = 24, .face = Face::bold, .colour = palette::REQUEST_BLUE});
  space(6);
  const bool copied = form.link && link_section(form);
  bool submitted = !form.link && request_inputs(form);
  if (form.error) {
    space(5);
    text(*form.error, {.colour = palette::ACTION_RED});
  }
  space(12);
  const bool can_submit = !form.link && !form.request_running;
  if (can_submit) {
    submitted |= form_button(submit, "Tạo link ghép nối", palette::ACTION_BLUE, palette::WHITE);
    next_in_row(18);
  }
  const bool closed = form_button(close, "Đóng", palette::QUIET_BUTTON, palette::QUIET_BUTTON_TEXT);
  (form.link ? form.link_fit : form.sites_fit).measure_around();

  if (closed || take_key(Key::escape)) return PairingAction::close;
  if (copied) return PairingAction::copy_link;
  return submitted && can_submit ? PairingAction::submit : PairingAction::none;
}

}  // namespace vezuz_izev
