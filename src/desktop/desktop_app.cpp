#include "desktop/desktop_app.hpp"

#include <fmt/format.h>

#include <cstdio>

#include "desktop/approval_form.hpp"
#include "desktop/display_text.hpp"
#include "desktop/drawing.hpp"
#include "desktop/main_window.hpp"
#include "desktop/port_conflict_panel.hpp"
#include "desktop/session_bus.hpp"
#include "desktop/sharing.hpp"
#include "desktop/update_dialog.hpp"
#include "foundation/text.hpp"
#include "foundation/user_directories.hpp"
#include "signing/token_choice.hpp"

namespace vezuz_izev {
namespace {

using std::chrono::seconds;

constexpr auto HISTORY_INTERVAL = seconds(1);
constexpr auto RECONCILIATION_INTERVAL = seconds(60);
constexpr auto APPEARANCE_INTERVAL = seconds(15);
constexpr int SHOWN_REQUESTS = 100;

void reveal_main_window(DesktopApp& app, bool request_attention) {
  app.window_visible = true;
  if (app.shell.show_window(request_attention)) app.input_guard.hands_come_from_elsewhere();
}

void hide_main_window(DesktopApp& app) {
  app.window_visible = false;
  if (PendingDialog* dialog = app.approvals.current()) dialog->pin = LineEditor(LONGEST_PIN);
  app.shell.hide_window();
}

void take_tray_commands(DesktopApp& app) {
  for (const TrayCommand command : std::exchange(app.tray_commands, {})) switch (command) {
      case TrayCommand::show_window:
        reveal_main_window(app, false);
        break;
      case TrayCommand::hide_window:
        hide_main_window(app);
        break;
      case TrayCommand::quit:
        app.quitting = true;
        break;
    }
}

void detect_appearance(DesktopApp& app) {
  app.desktop_work.submit([&app]() -> Background::Completion {
    return [&app, dark = detect_dark_mode()] {
      if (std::exchange(app.system_dark, dark) != dark) apply_theme(app.is_dark());
    };
  });
}

void recheck_appearance(DesktopApp& app) {
  const auto now = app.clock();
  if (app.appearance != Appearance::automatic || now - app.theme_tick < APPEARANCE_INTERVAL) return;
  app.theme_tick = now;
  detect_appearance(app);
}

void show_notification(DesktopApp& app, std::string text) {
  // Any page can fail a thousand times a second.
  constexpr int MOST_WAITING = 8;
  if (app.waiting_notifications == MOST_WAITING) return;
  ++app.waiting_notifications;
  app.desktop_work.submit([&app, text = std::move(text)]() -> Background::Completion {
    if (const auto shown = show_error_notification(text); !shown)
      fmt::print(stderr, "could not show the operating-system error notification: {}\n",
                 shown.error().message);
    return [&app] { --app.waiting_notifications; };
  });
}

// One after the other: the window, raised for the next one, would cover the one that is open.
void open_file_chooser(DesktopApp& app) {
  std::erase_if(app.file_requests, [](const ChooseFile& request) { return request.reply.abandoned(); });
  if (app.file_chooser_open || app.file_requests.empty()) return;
  app.file_chooser_open = true;
  reveal_main_window(app, true);
  auto [reply, mode] = std::move(app.file_requests.front());
  app.file_requests.pop_front();
  app.file_choosers.submit([&app, reply = std::move(reply), mode]() mutable -> Background::Completion {
    auto file = choose_file(mode, [&reply] { return !reply.abandoned(); });
    return [&app, reply = std::move(reply), file = std::move(file)]() mutable {
      app.file_chooser_open = false;
      if (reply.send(std::move(file))) reveal_main_window(app, true);
    };
  });
}

// Tells whether somebody now waits for the person.
bool take_ui_commands(DesktopApp& app) {
  bool needs_attention = false;
  for (UiCommand& command : app.ui_commands->take_all()) {
    if (std::holds_alternative<ShowWindow>(command)) reveal_main_window(app, true);
    if (auto* request = std::get_if<ChooseFile>(&command)) app.file_requests.push_back(std::move(*request));
    if (auto* dismissal = std::get_if<DismissConfirmation>(&command))
      app.approvals.dismiss_confirmation_by_id(dismissal->id);
    if (auto* error = std::get_if<NotifyError>(&command)) show_notification(app, std::move(error->text));
    if (auto* confirm = std::get_if<Confirm>(&command))
      needs_attention |= app.approvals.accept(std::move(*confirm));
  }
  return needs_attention;
}

void read_token_status(DesktopApp& app) {
  app.monitor_status = token_monitor_status(*app.token_monitor);
  app.tokens = list_local_and_remote_tokens(*app.service);
  app.status = status_text(app.approvals.current(), app.monitor_status.phase, app.tokens.size());
  app.shell.set_status(app.status);
}

void reconcile_requests(DesktopApp& app) {
  app.store_work.submit([&app, store = app.service->store]() -> Background::Completion {
    return [&app, reconciled = store->reconcile_pkcs11_requests()] {
      app.reconciliation_error.reset();
      if (!reconciled)
        app.reconciliation_error =
            fmt::format("Không thể đối soát yêu cầu PKCS#11: {}", store_error_text(reconciled.error()));
    };
  });
}

void read_history(DesktopApp& app) {
  app.reading_history = true;
  app.store_work.submit([&app, store = app.service->store]() -> Background::Completion {
    const auto records = store->list_recent_requests(SHOWN_REQUESTS);
    std::vector<HistoryCard> cards;
    if (records) std::ranges::transform(*records, std::back_inserter(cards), history_card);
    return [&app, cards = std::move(cards), is_damaged = store->is_damaged(), file = store->file(),
            error = records ? std::string() : store_error_text(records.error())]() mutable {
      app.reading_history = false;
      app.history_error.reset();
      if (is_damaged) app.damage = damaged_state_advice(file);
      if (error.empty())
        app.history = std::move(cards);
      else
        app.history_error = fmt::format("Không đọc được trạng thái: {}", error);
    };
  });
}

void tick_every_second(DesktopApp& app) {
  const auto now = app.clock();
  if (now - app.reconcile_tick >= RECONCILIATION_INTERVAL) {
    app.reconcile_tick = now;
    reconcile_requests(app);
  }
  if (!app.window_visible || app.reading_history) return;
  if (app.history_tick && now - *app.history_tick < HISTORY_INTERVAL) return;
  app.history_tick = now;
  app.cancel_error.reset();
  read_history(app);
}

void copy_module_path(DesktopApp& app) {
  const std::filesystem::path path =
      user_data_directory().value_or(".") / "vezuz_izev/pkcs11/libradazez_usb_token_pkcs11.so";
  app.shell.copy_to_clipboard(is_utf8(path.native()) ? path.native() : displayable(path.native()));
  app.remote_status = "Đã sao chép đường dẫn module PKCS#11 để cấu hình thủ công cho phần mềm bên ngoài.";
  app.remote_reconnecting = false;
}

void carry_out(DesktopApp& app, MenuAction action) {
  if (const auto appearance = appearance_of(action)) {
    app.appearance = *appearance;
    if (app.appearance == Appearance::automatic) detect_appearance(app);
    apply_theme(app.is_dark());
  }
  if (action == MenuAction::open_pairing_form) app.pairing_form.emplace();
  if (action == MenuAction::copy_module_path) copy_module_path(app);
  if (action == MenuAction::hide_window) hide_main_window(app);
  if (action == MenuAction::quit) app.quitting = true;
}

// The row first: a dialog that is dismissed before would let its flow record another outcome.
void cancel_request(DesktopApp& app, const std::string& id) {
  app.store_work.submit([&app, id, store = app.service->store]() -> Background::Completion {
    return [&app, id, cancelled = store->cancel_pending_request(id)] {
      if (cancelled.value_or(true)) app.approvals.dismiss_confirmation_by_id(id);
      app.history_tick.reset();
      if (cancelled) return;
      app.cancel_error = fmt::format("Không thể hủy yêu cầu: {}", store_error_text(cancelled.error()));
      app.history_tick = app.clock();  // the next tick clears the line: not before it could be read
    };
  });
}

void take_decision(DesktopApp& app, PendingDialog& dialog, Decision decision) {
  redo_frame();  // the next key finds the next dialog there
  if (decision == Decision::approve && !app.input_guard.can_agree()) {
    if (dialog.request.pin_required) ask_for_pin_again(dialog);
    return;
  }
  if (decision == Decision::refuse || ImGui::IsMouseReleased(ImGuiMouseButton_Left))
    app.input_guard.note_answer();
  app.approvals.decide(decision);
}

// For what lies on top. Arrows always are.
bool is_meant(DesktopApp& app, const Keystroke& keystroke) {
  InputGuard& guard = app.input_guard;
  const PendingDialog* approval = top_layer() == Layer::approval ? app.approvals.current() : nullptr;
  const bool wants_pin = approval && approval->request.pin_required;
  const bool enters = is_key(keystroke, Key::enter), escapes = is_key(keystroke, Key::escape);
  const bool walks = is_key(keystroke, Key::next_control) || is_key(keystroke, Key::previous_control);
  // The space bar presses what Tab has found, or opens a list.
  const bool opens_list = approval && !wants_pin && !approval->request.choices.empty();
  const bool writes = std::holds_alternative<SecretText>(keystroke) ||
                      (is_key(keystroke, Key::space) && !focus_was_moved() && !opens_list);

  if (writes && wants_pin) {
    guard.note_pin_key(approval->pin.all_is_selected());
    return true;
  }
  if (writes) guard.note_line();
  // Who goes on to the next control, or leaves, has written to the end. A dialog that has just come may have
  // got in the way of that.
  const bool ends_line = (enters || ((walks || escapes) && !wants_pin)) && guard.end_line();
  // Nobody writes to a dialog that has no place for it, and an Enter belongs to the text before it.
  if (approval && !wants_pin && (writes || (enters && ends_line))) {
    guard.start_anew();
    return_focus();
    return false;
  }
  if (escapes) return guard.admit_escape() && (approval || guard.touch_counts());
  // What opens on its refusal is not left by chance.
  if (walks) return guard.touch_counts() || !approval || !grants_access(approval->request);
  if (enters && wants_pin && !focus_was_moved()) return true;  // a PIN that was cut is asked for again
  return guard.touch_counts() || !(enters || is_key(keystroke, Key::space));
}

void draw_layers(DesktopApp& app) {
  begin_layers(app.input_guard.takes_keys());
  const MainWindowActions actions = draw_main_window(app);
  if (actions.menu) carry_out(app, *actions.menu);
  if (actions.tab) app.selected_tab = *actions.tab;
  if (actions.update) open_update_dialog(app);
  if (actions.force_stop) force_stop_and_restart(app);
  if (actions.cancel_request) cancel_request(app, *actions.cancel_request);
  if (actions.disconnect_share) disconnect_share(app, *actions.disconnect_share);
  show_pairing_form(app);
  show_update_ready_dialog(app);
  PendingDialog* dialog = app.approvals.current();
  const bool list_was_open = dialog && dialog->choice_before_list;
  const Decision decision = dialog ? draw_approval_dialog(*dialog) : Decision::none;
  if (list_was_open && !dialog->choice_before_list) app.input_guard.note_answer();
  show_remote_warning(app);
  end_layers();

  const bool asks = top_layer() == Layer::approval;
  if (app.input_guard.follow(top_layer(), asks ? app.approvals.turn() : 0,
                             asks ? pin_owner(dialog->request) : std::string())) {
    return_focus();
    redo_frame();
  }
  if (decision != Decision::none) take_decision(app, *dialog, decision);
}

}  // namespace

bool DesktopApp::is_dark() const {
  return appearance == Appearance::automatic ? system_dark : appearance == Appearance::dark;
}

std::string status_text(bool approval_shown, TokenMonitorStatus::Phase phase, std::size_t certificates) {
  using Phase = TokenMonitorStatus::Phase;
  if (approval_shown) return "Chờ xác nhận ký";
  switch (phase) {
    case Phase::starting:
      return "Đang khởi động PC/SC";
    case Phase::detecting:
      return "Đang nhận diện USB Token";
    case Phase::ready:
      return certificates ? fmt::format("Đã nhận USB Token ({} chứng thư)", certificates) : "Chưa cắm token";
    case Phase::failed:
      return certificates ? fmt::format("Đã nhận token ({} chứng thư)", certificates)
                          : "Lỗi nhận diện USB Token";
  }
  return {};
}

void update_desktop_app(DesktopApp& app) {
  const std::size_t dialog = app.approvals.turn();
  const bool pin_was_begun = app.approvals.current() && app.approvals.current()->pin.length() > 0;
  for (Background* work :
       {&app.store_work, &app.desktop_work, &app.file_choosers, &app.update_check, &app.last_acts})
    work->deliver();
  take_tray_commands(app);
  read_shares(app);
  recheck_appearance(app);
  const bool needs_attention = take_ui_commands(app);
  open_file_chooser(app);
  app.approvals.drop_abandoned();
  if (app.approvals.turn() != dialog) {
    if (pin_was_begun) app.input_guard.note_line();
    // The key that waits was pressed for the dialog that was there.
    if (top_layer() == Layer::approval) return_focus();
  }
  if (needs_attention && !app.quitting) reveal_main_window(app, true);
  if (std::exchange(app.close_requested, false)) hide_main_window(app);
  read_token_status(app);
  tick_every_second(app);
  read_port_conflicts(app);
  if (app.window_visible && !app.quitting) draw_layers(app);
}

void take_keystroke(DesktopApp& app, std::optional<Keystroke> keystroke) {
  app.input_guard.note_touch();
  if (!keystroke || !app.window_visible || !is_meant(app, *keystroke)) return;
  wake_text_cursor();
  send_to_top_layer(std::move(*keystroke));
}

SteadyTime next_frame_time(const DesktopApp& app) {
  const SteadyTime wished = app.clock() + take_redraw_wish();
  if (!app.window_visible) return app.clock() + APPEARANCE_INTERVAL;
  return std::min(wished, app.input_guard.next_look().value_or(wished));
}

}  // namespace vezuz_izev
