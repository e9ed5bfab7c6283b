#include "pkcs11-provider/agent_backend.hpp"
#include "pkcs11-provider/padded_text.hpp"
#include "pkcs11-provider/pkcs11_provider.hpp"
#include "pkcs11-provider/standalone_backend.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

// An application may offer its own mutexes, all four functions or none; ours is used either way.
bool are_valid(const CK_C_INITIALIZE_ARGS& arguments) {
  const int functions = (arguments.CreateMutex != nullptr) + (arguments.DestroyMutex != nullptr) +
                        (arguments.LockMutex != nullptr) + (arguments.UnlockMutex != nullptr);
  const CK_FLAGS known = CKF_LIBRARY_CANT_CREATE_OS_THREADS | CKF_OS_LOCKING_OK;
  return !arguments.pReserved && (functions == 0 || functions == 4) && (arguments.flags & ~known) == 0;
}

}  // namespace

std::unique_ptr<TokenBackend> select_backend() {
  if (standalone_mode_is_set()) return std::make_unique<StandaloneBackend>();
  return std::make_unique<AgentBackend>();
}

CK_RV Module::initialize(const CK_C_INITIALIZE_ARGS* arguments) {
  if (arguments && !are_valid(*arguments)) return CKR_ARGUMENTS_BAD;
  const Lock lock(mutex_);
  if (initialized_) return CKR_CRYPTOKI_ALREADY_INITIALIZED;
  initialized_ = true;
  return CKR_OK;
}

CK_RV Module::finalize(const void* reserved) {
  if (reserved) return CKR_ARGUMENTS_BAD;
  const auto lock = enter();
  if (!lock) return lock.error();

  initialized_ = false;
  sessions_.clear();
  CK_RV first_failure = CKR_OK;
  for (auto& [id, slot] : std::exchange(slots_, {})) {
    const CK_RV result = logout_slot(slot);
    if (first_failure == CKR_OK) first_failure = result;
  }
  return first_failure;
}

CK_RV Module::get_info(CK_INFO* info) {
  if (const auto lock = enter(); !lock) return lock.error();
  if (!info) return CKR_ARGUMENTS_BAD;
  *info = {.cryptokiVersion = {2, 40}, .libraryVersion = {0, 1}};
  write_padded(info->manufacturerID, "Radazez USB Token Signer");
  write_padded(info->libraryDescription, "Native RSA signing provider");
  return CKR_OK;
}

Module::Checked<Module::Lock> Module::enter() {
  Lock lock(mutex_);
  if (!initialized_) return std::unexpected(CKR_CRYPTOKI_NOT_INITIALIZED);
  return lock;
}

Module::Checked<Module::Lock> Module::enter_and_refresh() {
  auto lock = enter();
  if (!lock) return lock;
  if (const CK_RV refreshed = refresh_slots(); refreshed != CKR_OK) return std::unexpected(refreshed);
  return lock;
}

TokenBackend& Module::current_backend() {
  if (!backend_) backend_ = choose_backend_();
  return *backend_;
}

}  // namespace vezuz_izev::pkcs11_provider
