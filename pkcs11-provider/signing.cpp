#include <algorithm>
#include <utility>

#include "pkcs11-provider/agent_confirmation.hpp"
#include "pkcs11-provider/standalone_backend.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using Kind = BackendError::Kind;

constexpr CK_ULONG MAX_DATA_SIZE = 16 << 20;
constexpr CK_ULONG PADDING_SIZE = 11;  // the least that PKCS#1 v1.5 puts before the data

// After these the application must log in again, and a wrong PIN is not presented a second time.
constexpr Kind LOGIN_ENDING_ERRORS[] = {Kind::token_not_present, Kind::pin_incorrect, Kind::pin_locked,
                                        Kind::not_authenticated};

BackendResult<Bytes> signature_of(SlotEntry& slot, const SignOperation& operation, ByteView data) {
  auto signature = slot.login->sign(operation.mechanism, operation.key_id, data);
  if (signature && signature->size() != operation.signature_len)
    return device_failure("backend returned a signature of another length than the modulus");
  return signature;
}

// Whoever has set standalone mode wants no agent; only if he takes that back is it asked.
bool agent_must_confirm(const BackendSession& login) {
  return login.needs_confirmation() && !standalone_mode_is_set();
}

}  // namespace

CK_RV Module::sign_init(CK_SESSION_HANDLE handle, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
  if (!mechanism) return CKR_ARGUMENTS_BAD;
  if (key != PRIVATE_KEY_OBJECT_HANDLE) return CKR_KEY_HANDLE_INVALID;
  if (mechanism->pParameter || mechanism->ulParameterLen != 0) return CKR_MECHANISM_PARAM_INVALID;
  const auto wanted = backend_mechanism(mechanism->mechanism);
  if (!wanted) return CKR_MECHANISM_INVALID;
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  const auto found = session_with_token(handle);
  if (!found) return found.error();

  const auto& [session, slot] = *found;
  if (!slot.token.offers(*wanted)) return CKR_MECHANISM_INVALID;
  if (!slot.login) return CKR_USER_NOT_LOGGED_IN;
  if (session.sign) return CKR_OPERATION_ACTIVE;
  session.sign = SignOperation{.key_id = slot.token.key_id,
                               .token_label = slot.token.label,
                               .token_serial = slot.token.serial_number,
                               .signature_len = slot.token.modulus.size(),
                               .mechanism = *wanted};
  return CKR_OK;
}

CK_RV Module::sign(CK_SESSION_HANDLE handle, const CK_BYTE* data, CK_ULONG data_size, CK_BYTE* signature,
                   CK_ULONG* signature_size) {
  if (!signature_size) return CKR_ARGUMENTS_BAD;
  if (data_size > MAX_DATA_SIZE) return CKR_DATA_LEN_RANGE;
  if (!data && data_size > 0) return CKR_ARGUMENTS_BAD;
  const auto lock = enter_and_refresh();
  if (!lock) return lock.error();
  const auto found = session_with_token(handle);
  if (!found) return found.error();

  const auto& [session, slot] = *found;
  if (!slot.login) return CKR_USER_NOT_LOGGED_IN;
  if (!session.sign) return CKR_OPERATION_NOT_INITIALIZED;
  const CK_ULONG size = session.sign->signature_len;
  if (session.sign->mechanism == BackendMechanism::rsa_pkcs && data_size + PADDING_SIZE > size)
    return CKR_DATA_LEN_RANGE;
  const bool fits = !signature || *signature_size >= size;
  *signature_size = size;
  if (!fits) return CKR_BUFFER_TOO_SMALL;
  if (!signature) return CKR_OK;

  // A copy, so that what the person confirms is what is signed, whatever other threads do meanwhile.
  const Bytes message = copy_bytes({data, data_size});
  const SignOperation operation = *std::exchange(session.sign, std::nullopt);

  std::optional<SigningConfirmation> confirmation;
  if (agent_must_confirm(*slot.login)) {
    auto confirmed = confirm_signing_prepare(operation, message);
    if (!confirmed) return backend_error_to_ckr(confirmed.error());
    confirmation = std::move(*confirmed);
  }
  const auto made = signature_of(slot, operation, message);
  if (confirmation) confirm_signing_complete(*confirmation, made);

  if (!made && std::ranges::count(LOGIN_ENDING_ERRORS, made.error().kind) > 0) logout_slot(slot);
  if (!made) return backend_error_to_ckr(made.error());
  std::ranges::copy(*made, signature);
  return CKR_OK;
}

}  // namespace vezuz_izev::pkcs11_provider
