#include "desktop/tabs.hpp"

#include <fmt/format.h>

#include <cmath>

#include "desktop/display_text.hpp"
#include "desktop/drawing.hpp"
#include "desktop/token_card.hpp"

namespace vezuz_izev {
namespace {

constexpr float TWO_COLUMNS_FROM = 980;
constexpr float CARD_GAP = 10;
constexpr float HEADER_ROW = 26;

constexpr TextStyle HEADING{.size = 21, .face = Face::bold, .colour = palette::STRONG};
constexpr TextStyle HEADER{.face = Face::bold, .colour = palette::STRONG, .row_height = HEADER_ROW};

enum Control { scroll_area, cancel_button, technical_details };

// In the middle of the empty tab, a little above its centre.
void empty_state(Icon icon, std::string_view what, std::string_view next_step) {
  const ImVec2 room = ImGui::GetContentRegionAvail();
  const ImVec2 corner = ImGui::GetCursorScreenPos();
  const float size = pt(72);
  const float top = std::floor(std::max(room.y - size - pt(90), 0.0F) * 0.4F);
  draw_icon(*ImGui::GetWindowDrawList(), icon, {corner.x + room.x / 2, corner.y + top + size / 2}, size,
            ink(palette::EMPTY_ICON));
  ImGui::SetCursorScreenPos({corner.x, corner.y + top + size + pt(14)});
  centred_text(what, {.size = 17, .face = Face::bold, .colour = palette::STRONG});
  if (!next_step.empty()) centred_text(next_step, {.colour = palette::SLATE});
}

// Cards beside each other where there is room, else one below the other.
template <class Items, class Draw>
void card_columns(const Items& items, Draw draw) {
  const ImVec2 start = ImGui::GetCursorScreenPos();
  const float width = ImGui::GetContentRegionAvail().x;
  const std::size_t columns = width >= pt(TWO_COLUMNS_FROM) ? 2 : 1;
  const float step = std::floor((width + pt(CARD_GAP)) / static_cast<float>(columns));
  for (std::size_t column = 0; column < columns; ++column) {
    const float left = start.x + static_cast<float>(column) * step;
    ImGui::SetCursorScreenPos({left, start.y});
    const Column edges(left, left + step - pt(CARD_GAP));
    for (std::size_t i = column; i < items.size(); i += columns) draw(items[i]);
  }
}

void token_card(const TokenCertificateEntry& token, UtcTime now) {
  const Card card({.fill = token.remote ? palette::REMOTE_CARD : palette::LOCAL_CARD,
                   .stroke = token.remote ? palette::REMOTE_CARD_STROKE : palette::LOCAL_CARD_STROKE});
  icon_line(token.remote ? Icon::crosshair : Icon::usb_token,
            token.remote ? palette::TOKEN_BLUE : palette::TOKEN_GREEN, displayable_line(token.display_name),
            {.size = 17, .face = Face::bold, .colour = palette::STRONG});
  space(4);
  for (const CardLine& line : token_card_lines(token, now))
    icon_line(line.icon, palette::LINE_ICON, line.text,
              {.size = 15.5F, .face = line.bold ? Face::bold : Face::regular, .colour = line.colour});
}

void history_header(const HistoryCard& request) {
  if (request.pkcs11) {
    text("PKCS#11", {.face = Face::bold, .colour = palette::REQUEST_BLUE, .row_height = HEADER_ROW});
    next_in_row(10);
    text(fmt::format("Ứng dụng: {}", request.requester), HEADER);
  } else {
    text(request.requester, HEADER);
  }
  const auto& [sign, label, colour] = request.outcome;
  const TextStyle style{.face = Face::bold, .colour = colour, .row_height = HEADER_ROW};
  next_in_row(16, text_size(label, style).x + pt(30));
  if (sign)
    icon_line(*sign, colour, label, style);
  else
    text(label, style);
}

bool history_details(const HistoryCard& request) {
  const Card card({.fill = palette::HISTORY_CARD, .margin = 10, .radius = 8});
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, {pt(10), pt(4)});
  history_header(request);
  bool cancelled = false;
  if (request.can_cancel) {
    next_in_row(14, pt(70));
    cancelled = button(cancel_button, "Hủy",
                       {.fill = palette::ACTION_RED, .text_size = 15, .radius = 6, .height = HEADER_ROW});
    tooltip("Hủy yêu cầu đang chờ");
  }
  for (const HistoryLine& line : request.lines) {
    text(line.text);
    if (!line.whole_text.empty()) tooltip(line.whole_text);
  }
  if (!request.technical_details.empty()) {
    bool& open = *ImGui::GetStateStorage()->GetBoolRef(ImGui::GetID("technical details"));
    if (fold(technical_details, "Chi tiết kỹ thuật", open)) open = !open;
    if (open) {
      for (const std::string& detail : request.technical_details) text(detail);
      if (!request.whole_digest.empty()) text(request.whole_digest, {.size = 13.5F, .face = Face::monospace});
    }
  }
  if (request.error_line) text(*request.error_line);
  ImGui::PopStyleVar();
  return cancelled;
}

}  // namespace

void token_tab(const TokenMonitorStatus& monitor, const std::vector<TokenCertificateEntry>& tokens) {
  using Phase = TokenMonitorStatus::Phase;
  text("USB Token đang kết nối", HEADING);
  if (monitor.phase == Phase::starting || monitor.phase == Phase::detecting) {
    spinner();
    next_in_row(10);
    text("Đang tự động nhận diện USB Token…");
  } else if (monitor.phase == Phase::failed) {
    text(fmt::format("Nhận diện token cục bộ: {}", displayable(monitor.error)),
         {.colour = palette::MONITOR_WARNING});
  }
  if (tokens.empty()) {
    // After a failure the line above says what to do.
    empty_state(
        Icon::usb_token, "Chưa có token khả dụng",
        monitor.phase == Phase::failed ? "" : "Hãy cắm USB Token vào máy. Chứng thư sẽ tự hiện ở đây.");
    return;
  }
  const Scroll scroll(scroll_area);
  card_columns(tokens, [now = system_time()](const TokenCertificateEntry& token) {
    token_card(token, now);
    space(1);
  });
}

void shared_tab() {
  text("Các máy đang được chia sẻ token", HEADING);
  empty_state(Icon::network, "Chưa có kết nối chia sẻ nào đang hoạt động", {});
}

std::optional<std::string> history_tab(const std::vector<HistoryCard>& history) {
  text("Lịch sử ký", HEADING);
  if (history.empty()) {
    empty_state(Icon::clock, "Chưa có yêu cầu ký nào",
                "Khi một trang web hoặc ứng dụng xin chữ ký, yêu cầu sẽ hiện ở đây.");
    return {};
  }
  std::optional<std::string> cancelled;
  const Scroll scroll(scroll_area);
  for (const HistoryCard& request : history) {
    ImGui::PushID(request.id.data(), request.id.data() + request.id.size());
    if (history_details(request)) cancelled = request.id;
    ImGui::PopID();
  }
  return cancelled;
}

}  // namespace vezuz_izev
