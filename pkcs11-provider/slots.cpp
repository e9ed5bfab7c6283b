#include <set>
#include <utility>

#include "foundation/crypto.hpp"
#include "pkcs11-provider/padded_text.hpp"
#include "pkcs11-provider/pkcs11_provider.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

constexpr CK_VERSION DEVICE_VERSION = {1, 0};
constexpr CK_FLAGS SLOT_FLAGS = CKF_REMOVABLE_DEVICE | CKF_HW_SLOT;
constexpr CK_FLAGS TOKEN_FLAGS =
    CKF_WRITE_PROTECTED | CKF_LOGIN_REQUIRED | CKF_USER_PIN_INITIALIZED | CKF_TOKEN_INITIALIZED;

// Without a list the caller asks for its length only.
CK_RV write_list(const std::set<CK_ULONG>& values, CK_ULONG* list, CK_ULONG& count) {
  const bool fits = !list || count >= values.size();
  count = values.size();
  if (!fits) return CKR_BUFFER_TOO_SMALL;
  if (list) std::ranges::copy(values, list);
  return CKR_OK;
}

bool have_same_key(const BackendToken& left, const BackendToken& right) {
  return left.key_id == right.key_id && left.certificate_der == right.certificate_der;
}

}  // namespace

CK_SLOT_ID derive_slot_id(std::string_view token_id) {
  const Sha256 digest = sha256(as_bytes(token_id));
  CK_SLOT_ID id = 0;
  for (const std::uint8_t byte : std::span(digest).first<4>()) id = id << 8 | byte;
  return id;
}

// A list that cannot be believed changes nothing.
CK_RV Module::refresh_slots() {
  auto tokens = current_backend().list_tokens();
  if (!tokens) return backend_error_to_ckr(tokens.error());

  std::map<CK_SLOT_ID, BackendToken> present;
  for (BackendToken& token : *tokens) {
    if (const auto valid = validate_token_record(token); !valid) return backend_error_to_ckr(valid.error());
    const CK_SLOT_ID id = derive_slot_id(token.token_id);
    const auto known = slots_.find(id);
    if (known != slots_.end() && known->second.token.token_id != token.token_id) return CKR_DEVICE_ERROR;
    if (!present.emplace(id, std::move(token)).second) return CKR_DEVICE_ERROR;
  }

  for (auto& [id, slot] : slots_) {
    const auto reported = present.find(id);
    slot.present = reported != present.end();
    if (!slot.login || (slot.present && have_same_key(slot.token, reported->second))) continue;
    logout_slot(slot);
    for (SessionState* session : sessions_of(id)) {
      session->find.reset();
      session->sign.reset();
    }
  }
  for (auto& [id, token] : present) {
    SlotEntry& slot = slots_[id];
    slot.token = std::move(token);
    slot.present = true;
  }
  return CKR_OK;
}

Module::Checked<SlotEntry*> Module::slot_with_token(CK_SLOT_ID slot_id) {
  const auto slot = slots_.find(slot_id);
  if (slot == slots_.end()) return std::unexpected(CKR_SLOT_ID_INVALID);
  if (!slot->second.present) return std::unexpected(CKR_TOKEN_NOT_PRESENT);
  return &slot->second;
}

CK_RV Module::get_slot_list(CK_BBOOL only_with_token, CK_SLOT_ID* list, CK_ULONG* count) {
  if (!count) return CKR_ARGUMENTS_BAD;
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();

  std::set<CK_SLOT_ID> ids;
  for (const auto& [id, slot] : slots_)
    if (slot.present || !only_with_token) ids.insert(id);
  return write_list(ids, list, *count);
}

CK_RV Module::get_slot_info(CK_SLOT_ID slot_id, CK_SLOT_INFO* info) {
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  if (!slots_.contains(slot_id)) return CKR_SLOT_ID_INVALID;
  if (!info) return CKR_ARGUMENTS_BAD;

  const SlotEntry& slot = slots_.at(slot_id);
  *info = {.flags = SLOT_FLAGS | (slot.present ? CKF_TOKEN_PRESENT : 0),
           .hardwareVersion = DEVICE_VERSION,
           .firmwareVersion = DEVICE_VERSION};
  write_padded(info->slotDescription, slot.token.slot_description);
  write_padded(info->manufacturerID, slot.token.manufacturer);
  return CKR_OK;
}

CK_RV Module::get_token_info(CK_SLOT_ID slot_id, CK_TOKEN_INFO* info) {
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  const auto slot = slot_with_token(slot_id);
  if (!slot) return slot.error();
  if (!info) return CKR_ARGUMENTS_BAD;

  const BackendToken& token = (*slot)->token;
  const auto sessions = sessions_of(slot_id);
  const auto may_write = [](const SessionState* session) { return (session->flags & CKF_RW_SESSION) != 0; };
  *info = {
      .flags = TOKEN_FLAGS | (token.protected_authentication_path ? CKF_PROTECTED_AUTHENTICATION_PATH : 0),
      .ulMaxSessionCount = MAX_SESSIONS_PER_SLOT,
      .ulSessionCount = sessions.size(),
      .ulMaxRwSessionCount = MAX_SESSIONS_PER_SLOT,
      .ulRwSessionCount = static_cast<CK_ULONG>(std::ranges::count_if(sessions, may_write)),
      .ulMaxPinLen = token.max_pin_len,
      .ulMinPinLen = token.min_pin_len,
      .ulTotalPublicMemory = CK_UNAVAILABLE_INFORMATION,
      .ulFreePublicMemory = CK_UNAVAILABLE_INFORMATION,
      .ulTotalPrivateMemory = CK_UNAVAILABLE_INFORMATION,
      .ulFreePrivateMemory = CK_UNAVAILABLE_INFORMATION,
      .hardwareVersion = DEVICE_VERSION,
      .firmwareVersion = DEVICE_VERSION};
  write_padded(info->label, token.label);
  write_padded(info->manufacturerID, token.manufacturer);
  write_padded(info->model, token.model);
  write_padded(info->serialNumber, token.serial_number);
  write_padded(info->utcTime, "");
  return CKR_OK;
}

CK_RV Module::get_mechanism_list(CK_SLOT_ID slot_id, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
  if (!count) return CKR_ARGUMENTS_BAD;
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  const auto slot = slot_with_token(slot_id);
  if (!slot) return slot.error();

  std::set<CK_MECHANISM_TYPE> types;
  for (const BackendMechanism mechanism : (*slot)->token.mechanisms)
    types.insert(std::to_underlying(mechanism));
  return write_list(types, list, *count);
}

CK_RV Module::get_mechanism_info(CK_SLOT_ID slot_id, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
  const auto lock = enter();
  if (!lock) return lock.error();
  const auto mechanism = backend_mechanism(type);
  if (!mechanism) return CKR_MECHANISM_INVALID;
  if (const CK_RV refreshed = refresh_slots(); refreshed != CKR_OK) return refreshed;
  const auto slot = slot_with_token(slot_id);
  if (!slot) return slot.error();

  const BackendToken& token = (*slot)->token;
  if (!token.offers(*mechanism)) return CKR_MECHANISM_INVALID;
  if (!info) return CKR_ARGUMENTS_BAD;
  *info = {.ulMinKeySize = token.key_bits(), .ulMaxKeySize = token.key_bits(), .flags = CKF_SIGN};
  return CKR_OK;
}

}  // namespace vezuz_izev::pkcs11_provider
