#pragma once

#include <condition_variable>

#include "signing/confirmation.hpp"

// The person at the window, played by a script.
namespace vezuz_izev::testing {

ConfirmationAnswer approval(std::string_view pin = {});
ConfirmationAnswer choice_of(std::string id);
ConfirmationAnswer refusal();

// Safe from any thread. Until told otherwise the person approves everything, typing `pin` where a dialog asks
// for one and taking the first choice where there are several.
class ScriptedUser final : public UiBridge {
 public:
  // Gives nothing to leave the dialog open until it is dismissed or answered later.
  using Script = std::function<std::optional<ConfirmationAnswer>(const ConfirmationRequest& request)>;

  explicit ScriptedUser(std::string pin);
  explicit ScriptedUser(Script script) : script_(std::move(script)) {}

  void follow(Script script);
  void answer(const std::string& id, ConfirmationAnswer answer);  // a dialog that was left open
  void close_window();  // open dialogs end without an answer, so do later ones

  // What every file chooser gives from now on; at first no file.
  void choose_file(FileChoice file);
  std::vector<FileChooserMode> file_choosers() const;  // all that were asked for, in order

  // Waits until that many dialogs have been asked for in all; false when they do not come in time.
  bool wait_for_dialogs(std::size_t count) const;

  std::vector<ConfirmationRequest> dialogs() const;  // all that were asked for, in order
  std::size_t open_dialogs() const;
  std::vector<std::string> dismissed() const;
  std::vector<std::string> errors() const;

  OneShot<ConfirmationAnswer>::Receiver request_confirmation(ConfirmationRequest request) override;
  void dismiss_confirmation(const std::string& id) override;
  void notify_error(std::string text) override;
  OneShot<FileChoice>::Receiver request_file(FileChooserMode mode) override;

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable asked_;
  Script script_;
  std::vector<ConfirmationRequest> dialogs_;
  std::map<std::string, OneShot<ConfirmationAnswer>::Sender> open_;
  std::vector<std::string> dismissed_;
  std::vector<std::string> errors_;
  FileChoice file_;
  std::vector<FileChooserMode> file_choosers_;
  bool closed_ = false;
};

}  // namespace vezuz_izev::testing
