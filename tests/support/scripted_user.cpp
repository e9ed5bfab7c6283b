#include "tests/support/scripted_user.hpp"

namespace vezuz_izev::testing {

ConfirmationAnswer approval(std::string_view pin) {
  ConfirmationAnswer answer{.approved = true};
  if (!pin.empty()) answer.pin = SecretText::copy_of(pin);
  return answer;
}

ConfirmationAnswer choice_of(std::string id) {
  return {.selected_id = std::move(id), .approved = true};
}

ConfirmationAnswer refusal() {
  return {};
}

ScriptedUser::ScriptedUser(std::string pin)
    : script_([pin = std::move(pin)](const ConfirmationRequest& request) {
        auto answer = approval(request.pin_required ? pin : "");
        if (!request.choices.empty()) answer.selected_id = request.choices.front().id;
        return std::optional(std::move(answer));
      }) {}

void ScriptedUser::follow(Script script) {
  std::lock_guard lock(mutex_);
  script_ = std::move(script);
}

void ScriptedUser::answer(const std::string& id, ConfirmationAnswer answer) {
  OneShot<ConfirmationAnswer>::Sender reply;
  {
    std::lock_guard lock(mutex_);
    if (auto dialog = open_.extract(id)) reply = std::move(dialog.mapped());
  }
  reply.send(std::move(answer));
}

void ScriptedUser::close_window() {
  std::map<std::string, OneShot<ConfirmationAnswer>::Sender> closing;
  std::lock_guard lock(mutex_);
  closed_ = true;
  closing.swap(open_);
}

void ScriptedUser::choose_file(FileChoice file) {
  std::lock_guard lock(mutex_);
  file_ = std::move(file);
}

std::vector<FileChooserMode> ScriptedUser::file_choosers() const {
  std::lock_guard lock(mutex_);
  return file_choosers_;
}

bool ScriptedUser::wait_for_dialogs(std::size_t count) const {
  std::unique_lock lock(mutex_);
  return asked_.wait_for(lock, std::chrono::minutes(1), [&] { return dialogs_.size() >= count; });
}

std::vector<ConfirmationRequest> ScriptedUser::dialogs() const {
  std::lock_guard lock(mutex_);
  return dialogs_;
}

std::size_t ScriptedUser::open_dialogs() const {
  std::lock_guard lock(mutex_);
  return open_.size();
}

std::vector<std::string> ScriptedUser::dismissed() const {
  std::lock_guard lock(mutex_);
  return dismissed_;
}

std::vector<std::string> ScriptedUser::errors() const {
  std::lock_guard lock(mutex_);
  return errors_;
}

OneShot<ConfirmationAnswer>::Receiver ScriptedUser::request_confirmation(ConfirmationRequest request) {
  auto [sender, receiver] = OneShot<ConfirmationAnswer>::make();
  Script script;
  {
    std::lock_guard lock(mutex_);
    dialogs_.push_back(request);
    if (closed_) return std::move(receiver);
    open_.emplace(request.id, std::move(sender));
    script = script_;
  }
  asked_.notify_all();
  if (auto reply = script(request)) answer(request.id, std::move(*reply));
  return std::move(receiver);
}

void ScriptedUser::dismiss_confirmation(const std::string& id) {
  std::lock_guard lock(mutex_);
  dismissed_.push_back(id);
  open_.erase(id);
}

void ScriptedUser::notify_error(std::string text) {
  std::lock_guard lock(mutex_);
  errors_.push_back(std::move(text));
}

OneShot<FileChoice>::Receiver ScriptedUser::request_file(FileChooserMode mode) {
  auto [sender, receiver] = OneShot<FileChoice>::make();
  std::lock_guard lock(mutex_);
  file_choosers_.push_back(mode);
  if (!closed_) sender.send(file_);
  return std::move(receiver);
}

}  // namespace vezuz_izev::testing
