#pragma once

#include "desktop/appearance.hpp"
#include "desktop/approval_queue.hpp"
#include "desktop/background.hpp"
#include "desktop/history_card.hpp"
#include "desktop/input_guard.hpp"
#include "desktop/pairing_form.hpp"
#include "desktop/port_conflicts.hpp"
#include "desktop/tray.hpp"
#include "signing/service.hpp"
#include "updates/updates.hpp"

namespace vezuz_izev {

// What a frame asks of the window system and the tray.
class DesktopShell {
 public:
  virtual ~DesktopShell() = default;
  virtual void show_window(bool request_attention) = 0;  // brings it to the front
  virtual void ask_for_attention(bool asks) = 0;         // from where it is, as entries in a task bar do
  virtual void hide_window() = 0;
  virtual void set_status(const std::string& status) = 0;
  virtual void copy_to_clipboard(const std::string& text) = 0;
};

enum class MainTab : std::uint8_t { tokens, shared, history };

// The whole state of the window. Only the thread that draws it touches it; others send commands.
struct DesktopApp {
  using Instant = std::chrono::steady_clock::time_point;

  std::shared_ptr<UiCommandQueue> ui_commands;
  std::shared_ptr<SigningService> service;
  std::shared_ptr<RemoteSharingState> remote_sharing;
  std::shared_ptr<TokenMonitorShared> token_monitor;
  DesktopShell& shell;
  std::string machine_name;
  bool system_dark = false;  // what the desktop preferred last

  SteadyClock clock = std::chrono::steady_clock::now;
  ApprovalQueue approvals{[this] { return clock(); }};
  InputGuard input_guard;
  Instant left_alone_since = clock();  // the question on screen
  bool question_is_forgotten = false;
  std::deque<TrayCommand> tray_commands;
  bool close_requested = false;

  bool window_visible = true;
  bool quitting = false;
  Appearance appearance = Appearance::automatic;
  MainTab selected_tab = MainTab::tokens;

  TokenMonitorStatus monitor_status;
  std::vector<TokenCertificateEntry> tokens;
  std::vector<HistoryCard> history;
  std::string status;

  std::vector<SharedMachineRow> shared_machines;
  std::optional<PairingForm> pairing_form;
  std::optional<std::string> remote_warning;
  std::optional<std::string> remote_status;
  bool remote_reconnecting = false;

  std::optional<StagedUpdate> update_ready;
  std::optional<std::string> update_notice;
  std::optional<std::string> update_error;
  bool show_update_dialog = false;
  bool opening_installer = false;

  std::optional<PortWatch> port_watch;
  PortConflicts port_conflicts;
  bool stopping_programs = false;
  std::optional<std::string> restart_error;
  std::optional<std::filesystem::path> program_to_restart;

  std::optional<std::string> history_error;
  std::optional<std::string> damage;  // of the state file: nothing can be signed, and what leads out
  std::optional<std::string> reconciliation_error;
  int waiting_notifications = 0;
  std::deque<ChooseFile> file_requests;
  bool file_chooser_open = false;
  std::optional<std::string> cancel_error;

  std::optional<Instant> history_tick;  // absent: the next frame reads the history
  Instant reconcile_tick = clock();
  Instant theme_tick = clock();
  bool reading_history = false;

  // Last, so that no result arrives when the rest is gone.
  Background store_work{[this] { ui_commands->wake(); }};
  Background desktop_work{[this] { ui_commands->wake(); }};
  Background file_choosers{[this] { ui_commands->wake(); }};
  Background update_check{[this] { ui_commands->wake(); }};
  Background last_acts{[this] { ui_commands->wake(); }};  // what ends the window when it succeeds

  bool is_dark() const;
};

// One frame: takes what has come from everywhere, does the periodic work, draws, and acts on what was
// pressed.
void update_desktop_app(DesktopApp& app);

// Hands a key to what lies on top, if it can have been meant for that; a key without a task still ends the
// rest. A frame must come between two keys.
void take_keystroke(DesktopApp& app, std::optional<Keystroke> keystroke);

bool takes_click(DesktopApp& app);  // the same for a click

// The keyboard goes to another program or comes back. What was begun here then begins anew.
void follow_keyboard(DesktopApp& app, bool is_here);

// When the next frame is due although nothing happens. Asked once after each.
SteadyTime next_frame_time(const DesktopApp& app);

std::string status_text(bool approval_shown, TokenMonitorStatus::Phase phase, std::size_t certificates);

}  // namespace vezuz_izev
