#pragma once

#include <set>

#include "foundation/descriptor.hpp"
#include "signing/service.hpp"
#include "updates/updates.hpp"

// The window, its dialogs and the tray: where people see what they sign.
namespace vezuz_izev {

struct RemoteSharingState;

// Connects this thread to the person's screen and session, which the window and its tray live on. The
// environment changes for that moment, so no other thread may run yet. An error says what is missing.
Result<> join_desktop_session();

struct RgbaImage {
  int width = 0;
  int height = 0;
  Bytes pixels;  // four bytes each, row by row
};

// The icon that the program carries inside. An error holds the decoder's text.
Result<RgbaImage> load_application_icon();

// A second start of the agent asks on a loopback port to have this window brought forward. Of several starts
// in the same moment one gets the port; the others get an empty descriptor.
Descriptor listen_for_further_starts();

// Body of the thread "signer-instance-activation". Returns when the window has ended, and at once without a
// listener.
void signer_instance_activation(const std::stop_token& window_ended, const Descriptor& listener,
                                const std::shared_ptr<UiCommandQueue>& commands);

struct UiStartInputs {
  std::shared_ptr<UiCommandQueue> commands;
  std::shared_ptr<SigningService> service;
  std::shared_ptr<RemoteSharingState> remote_sharing;
  RgbaImage icon;
  bool viri_driver_enabled = true;                         // for the threads that watch the tokens
  std::function<std::set<std::uint16_t>()> taken_ports;    // where given, who listens there is shown
  std::optional<StagedUpdate> staged_update;               // offered at once
  std::optional<std::filesystem::path> update_state_path;  // where given, a newer release is looked for
};

struct UiEnding {
  std::optional<std::filesystem::path> program_to_restart;  // none: the agent is to quit
};

// Opens the window and its tray, starts watching the tokens, and returns when the person quits; dialogs that
// are still open are then answered with a refusal. Call it on the thread that joined the session. An error
// means that no window could be opened; nothing was started then.
Result<UiEnding> run_native_ui(UiStartInputs inputs);

}  // namespace vezuz_izev
