#include "desktop/sharing.hpp"

#include <fmt/format.h>

#include "desktop/display_text.hpp"

namespace vezuz_izev {
namespace {

// The other machine chooses names and last words, and they are shown in large letters.
constexpr std::size_t LONGEST_NAME = 80;
constexpr std::size_t LONGEST_REASON = 200;

PairingForm& form_for_news(DesktopApp& app) {
  if (!app.pairing_form) app.pairing_form.emplace();
  app.pairing_form->request_running = false;
  return *app.pairing_form;
}

void apply(DesktopApp& app, const share_event::LinkReady& ready) {
  PairingForm& form = form_for_news(app);
  form.link = ready.link;
  form.error.reset();
}

void apply(DesktopApp& app, const share_event::ShareFailed& failed) {
  form_for_news(app).error = displayable_line(failed.text, LONGEST_REASON);
}

void apply(DesktopApp& app, const share_event::Connected& connected) {
  app.remote_warning.reset();
  app.remote_reconnecting = false;
  app.remote_status =
      fmt::format("Đã kết nối token từ xa: {}", displayable_line(connected.peer_name, LONGEST_NAME));
}

void apply(DesktopApp& app, const share_event::Reconnecting& reconnecting) {
  app.remote_reconnecting = true;
  app.remote_status =
      fmt::format("Đang kết nối lại với {} · lần thử {}",
                  displayable_line(reconnecting.peer_name, LONGEST_NAME), reconnecting.attempt);
}

void apply(DesktopApp& app, const share_event::Ended& ended) {
  app.remote_reconnecting = false;
  app.remote_warning = app.remote_status = displayable_line(ended.text, LONGEST_REASON);
}

void submit_pairing_form(DesktopApp& app, PairingForm& form) {
  auto input = read_pairing_form(form);
  const Result<> started =
      input ? start_share_request(app.remote_sharing, std::move(*input)) : Result<>(pass_on(input));
  form.request_running = started.has_value();
  form.error = started ? std::nullopt : std::optional(started.error().message);
}

bool share_disconnected_dialog(const std::string& reason) {
  const Dialog dialog({.layer = Layer::warning,
                       .title = "Cảnh báo kết nối từ xa",
                       .width = 520,
                       .dimming = palette::WARNING_DIMMING});
  text("KẾT NỐI CHIA SẺ ĐÃ BỊ NGẮT", {.size = 21, .face = Face::bold, .colour = palette::WARNING_HEADING});
  space(8);
  text(reason, {.colour = palette::WARNING_TEXT});
  space(14);
  return button(0, "ĐÃ HIỂU",
                {.fill = palette::ACTION_RED, .text_size = 15.5F, .height = 40, .width = pt(180)}) ||
         take_key(Key::escape);
}

}  // namespace

void read_shares(DesktopApp& app) {
  ShareBoard& board = app.remote_sharing->board;
  for (const RemoteShareEvent& event : board.take_events())
    std::visit([&app](const auto& news) { apply(app, news); }, event);
  app.shared_machines = board.shared_machines(app.service->clock());
}

void disconnect_share(DesktopApp& app, const std::string& key) {
  app.remote_reconnecting = false;
  app.remote_status = app.remote_sharing->board.request_share_disconnect(key)
                          ? "Đang yêu cầu ngắt kết nối chia sẻ…"
                          : "Không tìm thấy phiên chia sẻ để ngắt kết nối.";
}

void show_pairing_form(DesktopApp& app) {
  if (!app.pairing_form) return;
  const PairingAction action = draw_pairing_form(*app.pairing_form);
  if (action == PairingAction::submit) submit_pairing_form(app, *app.pairing_form);
  if (action == PairingAction::copy_link) app.shell.copy_to_clipboard(*app.pairing_form->link);
  if (action == PairingAction::close) app.pairing_form.reset();
}

void show_remote_warning(DesktopApp& app) {
  if (app.remote_warning && share_disconnected_dialog(*app.remote_warning)) app.remote_warning.reset();
}

}  // namespace vezuz_izev
