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
constexpr auto FORGOTTEN_AFTER = seconds(60);  // half the time that a question has
constexpr int SHOWN_REQUESTS = 100;

void reveal_main_window(DesktopApp& app, bool request_attention) {
  app.window_visible = true;
  app.shell.show_window(request_attention);
}

// Who closes the window on a question refuses it: else the next one would be taken for it. Another question
// keeps the window open.
void close_main_window(DesktopApp& app) {
  if (app.approvals.current()) {
    if (!app.input_guard.admit_refusal()) return;
    app.approvals.finish_current_confirmation(false);
  }
  if (app.approvals.let_in()) return reveal_main_window(app, true);
  app.window_visible = false;
  app.shell.hide_window();
}

// Not at once: most look something up and come back. GNOME would tell them above the browser's tabs, where a
// click meant for a tab brings the window, under the hands of who goes on typing.
void remind_of_question(DesktopApp& app) {
  const bool is_forgotten = app.approvals.current() && !app.input_guard.has_focus() &&
                            app.clock() - app.left_alone_since >= FORGOTTEN_AFTER;
  if (std::exchange(app.question_is_forgotten, is_forgotten) != is_forgotten)
    app.shell.ask_for_attention(is_forgotten);
}

void take_tray_commands(DesktopApp& app) {
  for (const TrayCommand command : std::exchange(app.tray_commands, {})) switch (command) {
      case TrayCommand::show_window:
        reveal_main_window(app, false);
        break;
      case TrayCommand::hide_window:
        app.close_requested = true;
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

void take_ui_commands(DesktopApp& app) {
  for (UiCommand& command : app.ui_commands->take_all()) {
    if (std::holds_alternative<ShowWindow>(command)) reveal_main_window(app, true);
    if (auto* request = std::get_if<ChooseFile>(&command)) app.file_requests.push_back(std::move(*request));
    if (auto* dismissal = std::get_if<DismissConfirmation>(&command))
      app.approvals.dismiss_confirmation_by_id(dismissal->id);
    if (auto* error = std::get_if<NotifyError>(&command)) show_notification(app, std::move(error->text));
    if (auto* confirm = std::get_if<Confirm>(&command)) app.approvals.accept(std::move(*confirm));
  }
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
  if (action == MenuAction::hide_window) close_main_window(app);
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
  const bool approved = decision == Decision::approve;
  if (approved && dialog.request.pin_required && !app.input_guard.admit_pin(dialog.request))
    return ask_for_pin_again(dialog);
  app.approvals.finish_current_confirmation(approved);
}

const PendingDialog* approval_on_top(DesktopApp& app) {
  return top_layer() == Layer::approval ? app.approvals.current() : nullptr;
}

void note_touch(DesktopApp& app) {
  if (approval_on_top(app)) app.approvals.current()->is_begun = true;
}

void draw_layers(DesktopApp& app) {
  begin_layers({.has_keyboard = app.input_guard.has_focus(),
                .keys_count = app.input_guard.takes_keys(approval_on_top(app)),
                .clicks_count = app.input_guard.click_agrees(approval_on_top(app))});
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
  const Decision decision = dialog ? draw_approval_dialog(*dialog) : Decision::none;
  show_remote_warning(app);
  end_layers();

  if (app.input_guard.follow(top_layer(), app.approvals.turn(), approval_on_top(app))) {
    return_focus();
    redo_frame();
  }
  if (dialog && dialog->pin.length() > LONGEST_PIN) {
    app.input_guard.note_text();
    ask_for_pin_again(*dialog);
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
  const PendingDialog* const shown = app.approvals.current();
  const bool pin_was_begun = shown && shown->pin.length() > 0;
  for (Background* work :
       {&app.store_work, &app.desktop_work, &app.file_choosers, &app.update_check, &app.last_acts})
    work->deliver();
  take_tray_commands(app);
  read_shares(app);
  recheck_appearance(app);
  take_ui_commands(app);
  open_file_chooser(app);
  app.approvals.drop_abandoned();
  const bool calls_person = app.approvals.let_in();
  if (app.approvals.turn() != dialog) {
    app.left_alone_since = app.clock();
    if (pin_was_begun) app.input_guard.note_text();
    // The key that waits was pressed for the dialog that was there.
    if (top_layer() == Layer::approval) return_focus();
  }
  remind_of_question(app);
  if (calls_person && !app.quitting) reveal_main_window(app, true);
  if (std::exchange(app.close_requested, false)) close_main_window(app);
  read_token_status(app);
  tick_every_second(app);
  read_port_conflicts(app);
  if (app.window_visible && !app.quitting) draw_layers(app);
}

void take_keystroke(DesktopApp& app, std::optional<Keystroke> keystroke) {
  const bool counts = app.input_guard.admit_key(keystroke, approval_on_top(app));
  if (!counts || !app.window_visible) return;
  note_touch(app);
  wake_text_cursor();
  send_to_top_layer(std::move(*keystroke));
}

bool takes_click(DesktopApp& app) {
  const bool counts = app.input_guard.admit_click(approval_on_top(app));
  if (counts) note_touch(app);
  return counts;
}

void follow_keyboard(DesktopApp& app, bool is_here) {
  app.input_guard.note_focus(is_here);
  PendingDialog* dialog = app.approvals.current();
  app.left_alone_since = app.clock();
  if (is_here || !dialog) return;
  if (dialog->pin.length() > 0) ask_for_pin_again(*dialog);
  dialog->is_begun = false;
  dialog->takes_pin &= !dialog->request.grants_access;
  return_focus();
}

SteadyTime next_frame_time(const DesktopApp& app) {
  const SteadyTime wished = app.clock() + take_redraw_wish();
  const SteadyTime due = app.window_visible ? std::min(wished, app.input_guard.next_look().value_or(wished))
                                            : app.clock() + APPEARANCE_INTERVAL;
  return std::min(due, app.approvals.next_time().value_or(due));
}

}  // namespace vezuz_izev
