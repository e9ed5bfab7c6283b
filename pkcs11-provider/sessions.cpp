#include "pkcs11-provider/pkcs11_provider.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

constexpr CK_ULONG LONGEST_PIN = 1024;

CK_STATE session_state(CK_FLAGS flags, bool logged_in) {
  if (flags & CKF_RW_SESSION) return logged_in ? CKS_RW_USER_FUNCTIONS : CKS_RW_PUBLIC_SESSION;
  return logged_in ? CKS_RO_USER_FUNCTIONS : CKS_RO_PUBLIC_SESSION;
}

}  // namespace

CK_RV Module::open_session(CK_SLOT_ID slot_id, CK_FLAGS flags, CK_SESSION_HANDLE* handle) {
  if (!handle) return CKR_ARGUMENTS_BAD;
  if (!(flags & CKF_SERIAL_SESSION)) return CKR_SESSION_PARALLEL_NOT_SUPPORTED;
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  if (const auto slot = slot_with_token(slot_id); !slot) return slot.error();
  if (sessions_of(slot_id).size() >= MAX_SESSIONS_PER_SLOT) return CKR_SESSION_COUNT;

  while (next_session_handle_ == CK_INVALID_HANDLE || sessions_.contains(next_session_handle_))
    ++next_session_handle_;
  sessions_.emplace(next_session_handle_, SessionState{.slot_id = slot_id, .flags = flags});
  *handle = next_session_handle_++;
  return CKR_OK;
}

CK_RV Module::close_session(CK_SESSION_HANDLE handle) {
  const auto lock = enter();
  if (!lock) return lock.error();
  const auto closed = sessions_.extract(handle);
  if (!closed) return CKR_SESSION_HANDLE_INVALID;
  const CK_SLOT_ID slot_id = closed.mapped().slot_id;
  return sessions_of(slot_id).empty() ? logout_slot(slots_.at(slot_id)) : CKR_OK;
}

CK_RV Module::close_all_sessions(CK_SLOT_ID slot_id) {
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  if (!slots_.contains(slot_id)) return CKR_SLOT_ID_INVALID;
  std::erase_if(sessions_, [slot_id](const auto& entry) { return entry.second.slot_id == slot_id; });
  return logout_slot(slots_.at(slot_id));
}

CK_RV Module::get_session_info(CK_SESSION_HANDLE handle, CK_SESSION_INFO* info) {
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  const SessionState* session = find_session(handle);
  if (!session) return CKR_SESSION_HANDLE_INVALID;
  if (!info) return CKR_ARGUMENTS_BAD;
  *info = {.slotID = session->slot_id,
           .state = session_state(session->flags, slots_.at(session->slot_id).login != nullptr),
           .flags = session->flags};
  return CKR_OK;
}

CK_RV Module::login(CK_SESSION_HANDLE handle, CK_USER_TYPE user, const CK_UTF8CHAR* pin, CK_ULONG pin_size) {
  if (user != CKU_USER) return CKR_USER_TYPE_INVALID;
  if (pin_size > LONGEST_PIN || (pin_size > 0 && !pin)) return CKR_ARGUMENTS_BAD;
  const auto lock = enter();
  if (!lock) return lock.error();
  if (!find_session(handle)) return CKR_SESSION_HANDLE_INVALID;
  if (const CK_RV refreshed = refresh_slots(); refreshed != CKR_OK) return refreshed;
  const auto found = session_with_token(handle);
  if (!found) return found.error();

  SlotEntry& slot = found->slot;
  if (!slot.token.takes_pin_of(pin_size)) return CKR_PIN_LEN_RANGE;
  if (slot.login) return CKR_USER_ALREADY_LOGGED_IN;
  auto login = current_backend().login(slot.token.token_id, SecretText::copy_of(as_text({pin, pin_size})));
  if (!login) return backend_error_to_ckr(login.error());
  slot.login = std::move(*login);
  return CKR_OK;
}

CK_RV Module::logout(CK_SESSION_HANDLE handle) {
  const auto lock = enter();
  if (!lock) return lock.error();
  const SessionState* session = find_session(handle);
  if (!session) return CKR_SESSION_HANDLE_INVALID;
  SlotEntry& slot = slots_.at(session->slot_id);
  if (!slot.login) return CKR_USER_NOT_LOGGED_IN;

  for (SessionState* neighbour : sessions_of(session->slot_id)) neighbour->sign.reset();
  return logout_slot(slot);
}

Module::Checked<Module::TokenSession> Module::session_with_token(CK_SESSION_HANDLE handle) {
  SessionState* session = find_session(handle);
  if (!session) return std::unexpected(CKR_SESSION_HANDLE_INVALID);
  const auto slot = slot_with_token(session->slot_id);
  if (!slot) return pass_on(slot);
  return TokenSession{*session, **slot};
}

SessionState* Module::find_session(CK_SESSION_HANDLE handle) {
  const auto found = sessions_.find(handle);
  return found == sessions_.end() ? nullptr : &found->second;
}

std::vector<SessionState*> Module::sessions_of(CK_SLOT_ID slot_id) {
  std::vector<SessionState*> found;
  for (auto& [handle, session] : sessions_)
    if (session.slot_id == slot_id) found.push_back(&session);
  return found;
}

CK_RV Module::logout_slot(SlotEntry& slot) {
  const auto login = std::move(slot.login);
  if (!login) return CKR_OK;
  const auto ended = login->logout();
  return ended ? CKR_OK : backend_error_to_ckr(ended.error());
}

}  // namespace vezuz_izev::pkcs11_provider
