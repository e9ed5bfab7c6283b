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
constexpr TextStyle CARD_NAME{.size = 17, .face = Face::bold, .colour = palette::STRONG};
constexpr TextStyle HEADER{.face = Face::bold, .colour = palette::STRONG, .row_height = HEADER_ROW};

enum Control { scroll_area, cancel_button, disconnect_button, technical_details };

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
void card_columns(std::size_t count, const std::function<void(std::size_t)>& draw) {
  const bool wide = ImGui::GetContentRegionAvail().x >= pt(TWO_COLUMNS_FROM);
  const Scroll scroll(scroll_area);
  in_columns(count, wide ? 2 : 1, CARD_GAP, draw);
}

void card_lines(const std::vector<CardLine>& lines) {
  space(4);
  for (const CardLine& line : lines)
    icon_line(line.icon, palette::LINE_ICON, line.text,
              {.size = 15.5F, .face = line.bold ? Face::bold : Face::regular, .colour = line.colour});
}

void token_card(const TokenCertificateEntry& token, UtcTime now) {
  const Card card({.fill = token.remote ? palette::REMOTE_CARD : palette::LOCAL_CARD,
                   .stroke = token.remote ? palette::REMOTE_CARD_STROKE : palette::LOCAL_CARD_STROKE});
  icon_line(token.remote ? Icon::crosshair : Icon::usb_token,
            token.remote ? palette::TOKEN_BLUE : palette::TOKEN_GREEN, displayable_line(token.display_name),
            CARD_NAME);
  card_lines(token_card_lines(token, now));
}

// True when its disconnect button was pressed.
bool remote_share_status(const SharedMachineRow& machine, UtcTime now) {
  const Card card({.fill = palette::SHARE_CARD, .stroke = palette::SHARE_CARD_STROKE});
  icon_line(Icon::crosshair, palette::SHARE_ICON, displayable_line(machine.peer_name), CARD_NAME);
  card_lines(share_card_lines(machine, now));
  space(10);
  return button(disconnect_button, "NGẮT KẾT NỐI",
                {.fill = palette::ACTION_RED, .text_size = 15.5F, .height = 40, .width = pt(220)});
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
  const Spacing spacing(4);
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
  card_columns(tokens.size(), [&, now = system_time()](std::size_t i) { token_card(tokens[i], now); });
}

std::optional<std::string> shared_tab(const std::vector<SharedMachineRow>& machines) {
  text("Các máy đang được chia sẻ token", HEADING);
  if (machines.empty()) {
    empty_state(Icon::network, "Chưa có kết nối chia sẻ nào đang hoạt động", {});
    return {};
  }
  std::optional<std::string> disconnected;
  card_columns(machines.size(), [&, now = system_time()](std::size_t i) {
    ImGui::PushID(machines[i].key.c_str());
    if (remote_share_status(machines[i], now)) disconnected = machines[i].key;
    ImGui::PopID();
  });
  return disconnected;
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
