#pragma once

#include <map>
#include <mutex>

#include "pkcs11-provider/backend.hpp"

// The PKCS#11 2.40 module that other programs load: one slot for each token, and in it a certificate and its
// two keys. `functions.cpp` gives the methods below their C names.
//
// It starts no thread. One lock is held through every call, also while the person decides about a signature.
namespace vezuz_izev::pkcs11_provider {

// The agent's tokens; or, when VEZUZ_IZEV_PKCS11_STANDALONE is "1", a token that this process drives itself.
std::unique_ptr<TokenBackend> select_backend();

// The first four bytes of the identifier's SHA-256: the same in every program and after every restart.
CK_SLOT_ID derive_slot_id(std::string_view token_id);

inline constexpr CK_OBJECT_HANDLE CERTIFICATE_OBJECT_HANDLE = 1;
inline constexpr CK_OBJECT_HANDLE PUBLIC_KEY_OBJECT_HANDLE = 2;
inline constexpr CK_OBJECT_HANDLE PRIVATE_KEY_OBJECT_HANDLE = 3;  // only while the slot is logged in

inline constexpr CK_ULONG MAX_SESSIONS_PER_SLOT = 64;

// A slot stays when its token goes, and is never given to another token.
struct SlotEntry {
  BackendToken token;  // as it was last reported
  bool present = false;
  std::unique_ptr<BackendSession> login;  // serves every session of the slot
};

struct FindOperation {
  std::vector<CK_OBJECT_HANDLE> handles;  // those not yet handed out
};

struct SignOperation {
  Bytes key_id;
  std::string token_label;
  std::string token_serial;
  CK_ULONG signature_len = 0;
  BackendMechanism mechanism;
};

struct SessionState {
  CK_SLOT_ID slot_id = 0;
  CK_FLAGS flags = 0;
  std::optional<FindOperation> find;
  std::optional<SignOperation> sign;
};

// Arguments and results are the standard's. What can be said of the arguments alone is said first, also by a
// module that is not initialised.
class Module {
 public:
  // The backend is chosen when it is first needed, and kept through `finalize`.
  explicit Module(std::function<std::unique_ptr<TokenBackend>()> choose_backend = select_backend)
      : choose_backend_(std::move(choose_backend)) {}

  CK_RV initialize(const CK_C_INITIALIZE_ARGS* arguments);
  CK_RV finalize(const void* reserved);
  CK_RV get_info(CK_INFO* info);

  CK_RV get_slot_list(CK_BBOOL only_with_token, CK_SLOT_ID* list, CK_ULONG* count);
  CK_RV get_slot_info(CK_SLOT_ID slot_id, CK_SLOT_INFO* info);
  CK_RV get_token_info(CK_SLOT_ID slot_id, CK_TOKEN_INFO* info);
  CK_RV get_mechanism_list(CK_SLOT_ID slot_id, CK_MECHANISM_TYPE* list, CK_ULONG* count);
  CK_RV get_mechanism_info(CK_SLOT_ID slot_id, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info);

  CK_RV open_session(CK_SLOT_ID slot_id, CK_FLAGS flags, CK_SESSION_HANDLE* handle);
  CK_RV close_session(CK_SESSION_HANDLE handle);
  CK_RV close_all_sessions(CK_SLOT_ID slot_id);
  CK_RV get_session_info(CK_SESSION_HANDLE handle, CK_SESSION_INFO* info);
  CK_RV login(CK_SESSION_HANDLE handle, CK_USER_TYPE user, const CK_UTF8CHAR* pin, CK_ULONG pin_size);
  CK_RV logout(CK_SESSION_HANDLE handle);

  CK_RV find_objects_init(CK_SESSION_HANDLE handle, const CK_ATTRIBUTE* attributes, CK_ULONG count);
  CK_RV find_objects(CK_SESSION_HANDLE handle, CK_OBJECT_HANDLE* objects, CK_ULONG room, CK_ULONG* count);
  CK_RV find_objects_final(CK_SESSION_HANDLE handle);
  CK_RV get_attribute_value(CK_SESSION_HANDLE handle, CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes,
                            CK_ULONG count);

  CK_RV sign_init(CK_SESSION_HANDLE handle, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
  CK_RV sign(CK_SESSION_HANDLE handle, const CK_BYTE* data, CK_ULONG data_size, CK_BYTE* signature,
             CK_ULONG* signature_size);

 private:
  template <class T>
  using Checked = std::expected<T, CK_RV>;
  using Lock = std::unique_lock<std::mutex>;

  // The lock of an initialised module; the second has also asked the backend what is plugged in.
  Checked<Lock> enter();
  Checked<Lock> enter_and_refresh();
  CK_RV refresh_slots();
  TokenBackend& current_backend();

  struct TokenSession {
    SessionState& session;
    SlotEntry& slot;  // its token is present
  };
  Checked<SlotEntry*> slot_with_token(CK_SLOT_ID slot_id);
  Checked<TokenSession> session_with_token(CK_SESSION_HANDLE handle);
  SessionState* find_session(CK_SESSION_HANDLE handle);
  std::vector<SessionState*> sessions_of(CK_SLOT_ID slot_id);
  static CK_RV logout_slot(SlotEntry& slot);  // the login is gone, whatever this says

  std::mutex mutex_;
  std::function<std::unique_ptr<TokenBackend>()> choose_backend_;
  std::unique_ptr<TokenBackend> backend_;
  bool initialized_ = false;
  std::map<CK_SLOT_ID, SlotEntry> slots_;
  std::map<CK_SESSION_HANDLE, SessionState> sessions_;
  CK_SESSION_HANDLE next_session_handle_ =
      1;  // goes on after `finalize`, so that an old handle stays invalid
};

}  // namespace vezuz_izev::pkcs11_provider
