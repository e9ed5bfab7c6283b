#include "signing/confirmation.hpp"

#include "signing/service.hpp"

namespace vezuz_izev {

bool UiCommandQueue::send(UiCommand command) {
  std::lock_guard lock(mutex_);
  if (closed_) return false;
  commands_.push_back(std::move(command));
  return true;
}

std::deque<UiCommand> UiCommandQueue::take_all() {
  std::lock_guard lock(mutex_);
  return std::exchange(commands_, {});
}

void UiCommandQueue::close() {
  std::deque<UiCommand> released;
  std::lock_guard lock(mutex_);
  closed_ = true;
  released.swap(commands_);
}

void UiCommandQueue::set_waker(std::function<void()> wake) {
  std::lock_guard lock(waker_mutex_);
  waker_ = std::move(wake);
}

void UiCommandQueue::wake() {
  std::lock_guard lock(waker_mutex_);
  if (waker_) waker_();
}

OneShot<ConfirmationAnswer>::Receiver UiHandle::request_confirmation(ConfirmationRequest request) {
  auto [sender, receiver] = OneShot<ConfirmationAnswer>::make();
  if (commands_->send(Confirm{std::move(request), std::move(sender)})) commands_->wake();
  return std::move(receiver);
}

void UiHandle::dismiss_confirmation(const std::string& id) {
  commands_->send(DismissConfirmation{id});
  commands_->wake();
}

void UiHandle::notify_error(std::string text) {
  commands_->send(NotifyError{std::move(text)});
  commands_->wake();
}

OneShot<FileChoice>::Receiver UiHandle::request_file(FileChooserMode mode) {
  auto [sender, receiver] = OneShot<FileChoice>::make();
  if (commands_->send(ChooseFile{std::move(sender), mode})) commands_->wake();
  return std::move(receiver);
}

namespace {

// Closes the dialog on every way out of the wait but the one where the window has settled it.
class OpenDialog {
 public:
  OpenDialog(std::shared_ptr<UiBridge> ui, std::string id) : ui_(std::move(ui)), id_(std::move(id)) {}
  OpenDialog(const OpenDialog&) = delete;
  OpenDialog& operator=(const OpenDialog&) = delete;
  ~OpenDialog() {
    if (ui_) ui_->dismiss_confirmation(id_);
  }

  void settled() { ui_ = nullptr; }

 private:
  std::shared_ptr<UiBridge> ui_;
  std::string id_;
};

}  // namespace

Task<Result<ConfirmationAnswer>> await_local_confirmation(ConfirmationRequest request,
                                                          SigningService& service,
                                                          CancellationSignal& cancellation) {
  OpenDialog dialog(service.ui, request.id);
  if (cancellation.fired()) co_return std::unexpected(website_disconnected_error());

  const auto executor = co_await asio::this_coro::executor;
  const auto time_limit = std::chrono::steady_clock::now() + service.confirmation_timeout;
  Deadline deadline(executor, service.confirmation_timeout);
  request.asker_is_known |= is_trusted(executor);
  auto reply = service.ui->request_confirmation(std::move(request));
  const std::size_t first = co_await first_of(cancellation, deadline.passed(), reply.settled());
  if (first == 0) co_return std::unexpected(website_disconnected_error());
  // An answer that wakes this task just before the timer does is as late.
  if (first == 1 || std::chrono::steady_clock::now() >= time_limit)
    co_return failure("signing_timeout", "local signing confirmation expired before it was approved");

  dialog.settled();
  auto answer = reply.take();
  if (!answer) co_return failure("confirmation_unavailable", "native confirmation UI is not available");
  co_return std::move(*answer);
}

ServiceError website_disconnected_error() {
  return service_error("request_cancelled",
                       "website disconnected before local signing confirmation completed");
}

std::optional<SecretText> take_confirmation_pin(ConfirmationAnswer answer) {
  if (!answer.approved || !answer.pin || answer.pin->empty()) return std::nullopt;
  return std::move(answer.pin);
}

}  // namespace vezuz_izev
