#pragma once

#include <deque>
#include <filesystem>
#include <functional>
#include <variant>

#include "async/async.hpp"
#include "drivers/records.hpp"

// How the signing service asks the person at the window.
namespace vezuz_izev {

struct ConfirmationChoice {
  std::string id;
  std::string label;
};

enum class ConfirmationKind : std::uint8_t {
  standard,
  pdf_signing,
  remote_pairing,
  remote_pin_save,
  remote_temporary_pin_setup,
  remote_temporary_pin_verify,
  pkcs11_signing,
  windows_app_pin,
};

struct ConfirmationRequest {
  std::string id;
  std::string title;
  std::vector<ConfirmationChoice> choices;
  std::optional<std::string> website;  // canonical origin, or the application that a PKCS#11 request names
  std::optional<std::string> executable_path;
  std::optional<std::string> token_label;
  std::optional<std::string> technical_details;  // shown under the SHA-256 heading
  std::optional<std::string> content;
  std::vector<std::string> grant_notes;  // our own words, which no content may push out of sight
  bool grants_access = false;            // a yes also lets a new website or machine in, for longer than this
  bool pin_required = false;
  std::optional<std::string> pin_follows_as;  // a yes brings a question for the PIN, of this website
  ConfirmationKind kind = ConfirmationKind::standard;
  bool asker_is_known = false;  // stands before strangers; so does all that a trusted task asks
};

struct ConfirmationAnswer {
  std::optional<SecretText> pin;
  std::optional<std::string> selected_id;
  bool approved = false;
  std::optional<bool> timestamp;  // only from a PDF dialog
};

enum class FileChooserMode : std::uint8_t { any_file = 0, xml_document = 1 };

using FileChoice = std::optional<std::filesystem::path>;  // none: the person chose no file

struct ShowWindow {};
struct ChooseFile {
  OneShot<FileChoice>::Sender reply;
  FileChooserMode mode;
};
struct DismissConfirmation {
  std::string id;
};
struct NotifyError {
  std::string text;
};
struct Confirm {
  ConfirmationRequest request;
  OneShot<ConfirmationAnswer>::Sender reply;
};

using UiCommand = std::variant<ShowWindow, ChooseFile, DismissConfirmation, NotifyError, Confirm>;

// From any thread to the window, which takes all that has come once per frame. Never holds a sender up.
class UiCommandQueue {
 public:
  // False when the window has ended; the command is then released here.
  bool send(UiCommand command);
  std::deque<UiCommand> take_all();
  void close();  // releases what still waits

  // What wakes the window. Until it is set, commands wait for the window's first frame. Once this returns,
  // the former waker is never called again. A waker must not call back into the queue.
  void set_waker(std::function<void()> wake);
  void wake();

 private:
  std::mutex mutex_;
  std::deque<UiCommand> commands_;
  bool closed_ = false;

  std::mutex waker_mutex_;
  std::function<void()> waker_;
};

// The service's only way to the window. No call waits, so destructors may use it too.
class UiBridge {
 public:
  virtual ~UiBridge() = default;

  // The receiver settles without a value when the window is gone or closed the dialog without an answer.
  // Whoever drops it no longer wants an answer.
  virtual OneShot<ConfirmationAnswer>::Receiver request_confirmation(ConfirmationRequest request) = 0;
  virtual void dismiss_confirmation(const std::string& id) = 0;
  virtual void notify_error(std::string text) = 0;

  // The desktop's file chooser. Its receiver behaves like that of a dialog.
  virtual OneShot<FileChoice>::Receiver request_file(FileChooserMode mode) = 0;
};

// The bridge to the real window.
class UiHandle final : public UiBridge {
 public:
  explicit UiHandle(std::shared_ptr<UiCommandQueue> commands) : commands_(std::move(commands)) {}

  OneShot<ConfirmationAnswer>::Receiver request_confirmation(ConfirmationRequest request) override;
  void dismiss_confirmation(const std::string& id) override;
  void notify_error(std::string text) override;
  OneShot<FileChoice>::Receiver request_file(FileChooserMode mode) override;

 private:
  std::shared_ptr<UiCommandQueue> commands_;
};

struct SigningService;

// The one wait for a local approval: ends with the caller's cancellation, the service's time limit or the
// answer, in this order of precedence. A refusal is an answer, not an error. Whoever abandons the wait closes
// the dialog.
Task<Result<ConfirmationAnswer>> await_local_confirmation(ConfirmationRequest request,
                                                          SigningService& service,
                                                          CancellationSignal& cancellation);

// What a flow answers when its client has gone: `request_cancelled`.
ServiceError website_disconnected_error();

// The PIN of an approval; nothing when it was refused or the PIN is empty.
std::optional<SecretText> take_confirmation_pin(ConfirmationAnswer answer);

}  // namespace vezuz_izev
