// The library's face: the 68 functions of PKCS#11 2.40, and their list.
#include <pthread.h>
#include <unistd.h>

#include <atomic>

#include "foundation/crypto.hpp"
#include "pkcs11-provider/pkcs11_provider.hpp"

namespace {

using vezuz_izev::pkcs11_provider::Module;

// Never destroyed: an application may still call while the process ends. A forked child is an application of
// its own, and begins with a new module: its parent's logins are not its to end, and its parent's lock may be
// held by a thread that is not there.
Module& the_module() {
  struct OwnedModule {
    const pid_t process = ::getpid();
    Module module;
  };
  static std::atomic<OwnedModule*> current;

  OwnedModule* found = current;
  if (found && found->process == ::getpid()) return found->module;
  auto fresh = std::make_unique<OwnedModule>();
  if (current.compare_exchange_strong(found, fresh.get())) return fresh.release()->module;
  return found->module;  // another thread was quicker
}

// A thread that is cancelled inside a destructor, where descriptors are closed, would end its whole program.
class PostponedCancellation {
 public:
  PostponedCancellation() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  ~PostponedCancellation() { pthread_setcancelstate(before_, nullptr); }

 private:
  int before_ = PTHREAD_CANCEL_ENABLE;
};

// No fault of ours reaches the application.
template <class Method, class... Arguments>
CK_RV call(Method method, Arguments... arguments) {
  const PostponedCancellation postponed;
  if (!vezuz_izev::keep_crypto_library_alive()) return CKR_GENERAL_ERROR;
  try {
    return (the_module().*method)(arguments...);
  } catch (...) {
    return CKR_GENERAL_ERROR;
  }
}

constexpr CK_FUNCTION_LIST FUNCTION_LIST = {
    .version = {2, 40},
    .C_Initialize = C_Initialize,
    .C_Finalize = C_Finalize,
    .C_GetInfo = C_GetInfo,
    .C_GetFunctionList = C_GetFunctionList,
    .C_GetSlotList = C_GetSlotList,
    .C_GetSlotInfo = C_GetSlotInfo,
    .C_GetTokenInfo = C_GetTokenInfo,
    .C_GetMechanismList = C_GetMechanismList,
    .C_GetMechanismInfo = C_GetMechanismInfo,
    .C_InitToken = C_InitToken,
    .C_InitPIN = C_InitPIN,
    .C_SetPIN = C_SetPIN,
    .C_OpenSession = C_OpenSession,
    .C_CloseSession = C_CloseSession,
    .C_CloseAllSessions = C_CloseAllSessions,
    .C_GetSessionInfo = C_GetSessionInfo,
    .C_GetOperationState = C_GetOperationState,
    .C_SetOperationState = C_SetOperationState,
    .C_Login = C_Login,
    .C_Logout = C_Logout,
    .C_CreateObject = C_CreateObject,
    .C_CopyObject = C_CopyObject,
    .C_DestroyObject = C_DestroyObject,
    .C_GetObjectSize = C_GetObjectSize,
    .C_GetAttributeValue = C_GetAttributeValue,
    .C_SetAttributeValue = C_SetAttributeValue,
    .C_FindObjectsInit = C_FindObjectsInit,
    .C_FindObjects = C_FindObjects,
    .C_FindObjectsFinal = C_FindObjectsFinal,
    .C_EncryptInit = C_EncryptInit,
    .C_Encrypt = C_Encrypt,
    .C_EncryptUpdate = C_EncryptUpdate,
    .C_EncryptFinal = C_EncryptFinal,
    .C_DecryptInit = C_DecryptInit,
    .C_Decrypt = C_Decrypt,
    .C_DecryptUpdate = C_DecryptUpdate,
    .C_DecryptFinal = C_DecryptFinal,
    .C_DigestInit = C_DigestInit,
    .C_Digest = C_Digest,
    .C_DigestUpdate = C_DigestUpdate,
    .C_DigestKey = C_DigestKey,
    .C_DigestFinal = C_DigestFinal,
    .C_SignInit = C_SignInit,
    .C_Sign = C_Sign,
    .C_SignUpdate = C_SignUpdate,
    .C_SignFinal = C_SignFinal,
    .C_SignRecoverInit = C_SignRecoverInit,
    .C_SignRecover = C_SignRecover,
    .C_VerifyInit = C_VerifyInit,
    .C_Verify = C_Verify,
    .C_VerifyUpdate = C_VerifyUpdate,
    .C_VerifyFinal = C_VerifyFinal,
    .C_VerifyRecoverInit = C_VerifyRecoverInit,
    .C_VerifyRecover = C_VerifyRecover,
    .C_DigestEncryptUpdate = C_DigestEncryptUpdate,
    .C_DecryptDigestUpdate = C_DecryptDigestUpdate,
    .C_SignEncryptUpdate = C_SignEncryptUpdate,
    .C_DecryptVerifyUpdate = C_DecryptVerifyUpdate,
    .C_GenerateKey = C_GenerateKey,
    .C_GenerateKeyPair = C_GenerateKeyPair,
    .C_WrapKey = C_WrapKey,
    .C_UnwrapKey = C_UnwrapKey,
    .C_DeriveKey = C_DeriveKey,
    .C_SeedRandom = C_SeedRandom,
    .C_GenerateRandom = C_GenerateRandom,
    .C_GetFunctionStatus = C_GetFunctionStatus,
    .C_CancelFunction = C_CancelFunction,
    .C_WaitForSlotEvent = C_WaitForSlotEvent,
};

}  // namespace

extern "C" {

CK_RV C_GetFunctionList(CK_FUNCTION_LIST** list) {
  if (!list) return CKR_ARGUMENTS_BAD;
  *list = const_cast<CK_FUNCTION_LIST*>(&FUNCTION_LIST);
  return CKR_OK;
}

CK_RV C_Initialize(void* arguments) {
  return call(&Module::initialize, static_cast<const CK_C_INITIALIZE_ARGS*>(arguments));
}
CK_RV C_Finalize(void* reserved) {
  return call(&Module::finalize, reserved);
}
CK_RV C_GetInfo(CK_INFO* info) {
  return call(&Module::get_info, info);
}

CK_RV C_GetSlotList(CK_BBOOL only_with_token, CK_SLOT_ID* list, CK_ULONG* count) {
  return call(&Module::get_slot_list, only_with_token, list, count);
}
CK_RV C_GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info) {
  return call(&Module::get_slot_info, slot, info);
}
CK_RV C_GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info) {
  return call(&Module::get_token_info, slot, info);
}
CK_RV C_GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
  return call(&Module::get_mechanism_list, slot, list, count);
}
CK_RV C_GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
  return call(&Module::get_mechanism_info, slot, type, info);
}

CK_RV C_OpenSession(CK_SLOT_ID slot, CK_FLAGS flags, void*, CK_NOTIFY, CK_SESSION_HANDLE* session) {
  return call(&Module::open_session, slot, flags, session);
}
CK_RV C_CloseSession(CK_SESSION_HANDLE session) {
  return call(&Module::close_session, session);
}
CK_RV C_CloseAllSessions(CK_SLOT_ID slot) {
  return call(&Module::close_all_sessions, slot);
}
CK_RV C_GetSessionInfo(CK_SESSION_HANDLE session, CK_SESSION_INFO* info) {
  return call(&Module::get_session_info, session, info);
}
CK_RV C_Login(CK_SESSION_HANDLE session, CK_USER_TYPE user, CK_UTF8CHAR* pin, CK_ULONG pin_size) {
  return call(&Module::login, session, user, pin, pin_size);
}
CK_RV C_Logout(CK_SESSION_HANDLE session) {
  return call(&Module::logout, session);
}

CK_RV C_FindObjectsInit(CK_SESSION_HANDLE session, CK_ATTRIBUTE* attributes, CK_ULONG count) {
  return call(&Module::find_objects_init, session, attributes, count);
}
CK_RV C_FindObjects(CK_SESSION_HANDLE session, CK_OBJECT_HANDLE* objects, CK_ULONG room, CK_ULONG* count) {
  return call(&Module::find_objects, session, objects, room, count);
}
CK_RV C_FindObjectsFinal(CK_SESSION_HANDLE session) {
  return call(&Module::find_objects_final, session);
}
CK_RV C_GetAttributeValue(CK_SESSION_HANDLE session, CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes,
                          CK_ULONG count) {
  return call(&Module::get_attribute_value, session, object, attributes, count);
}

CK_RV C_SignInit(CK_SESSION_HANDLE session, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
  return call(&Module::sign_init, session, mechanism, key);
}
CK_RV C_Sign(CK_SESSION_HANDLE session, CK_BYTE* data, CK_ULONG data_size, CK_BYTE* signature,
             CK_ULONG* signature_size) {
  return call(&Module::sign, session, data, data_size, signature, signature_size);
}

#define WRITE_PROTECTED(function, ...) \
  CK_RV function(__VA_ARGS__) {        \
    return CKR_TOKEN_WRITE_PROTECTED;  \
  }
#define NOT_SUPPORTED(function, ...)   \
  CK_RV function(__VA_ARGS__) {        \
    return CKR_FUNCTION_NOT_SUPPORTED; \
  }

WRITE_PROTECTED(C_InitToken, CK_SLOT_ID, CK_BYTE*, CK_ULONG, CK_BYTE*)
WRITE_PROTECTED(C_InitPIN, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG)
WRITE_PROTECTED(C_SetPIN, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG)
WRITE_PROTECTED(C_CreateObject, CK_SESSION_HANDLE, CK_ATTRIBUTE*, CK_ULONG, CK_OBJECT_HANDLE*)
WRITE_PROTECTED(C_CopyObject, CK_SESSION_HANDLE, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG, CK_OBJECT_HANDLE*)
WRITE_PROTECTED(C_DestroyObject, CK_SESSION_HANDLE, CK_OBJECT_HANDLE)
WRITE_PROTECTED(C_SetAttributeValue, CK_SESSION_HANDLE, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG)
WRITE_PROTECTED(C_GenerateKey, CK_SESSION_HANDLE, CK_MECHANISM*, CK_ATTRIBUTE*, CK_ULONG, CK_OBJECT_HANDLE*)
WRITE_PROTECTED(C_GenerateKeyPair, CK_SESSION_HANDLE, CK_MECHANISM*, CK_ATTRIBUTE*, CK_ULONG, CK_ATTRIBUTE*,
                CK_ULONG, CK_OBJECT_HANDLE*, CK_OBJECT_HANDLE*)
WRITE_PROTECTED(C_UnwrapKey, CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_BYTE*, CK_ULONG,
                CK_ATTRIBUTE*, CK_ULONG, CK_OBJECT_HANDLE*)
WRITE_PROTECTED(C_DeriveKey, CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_ATTRIBUTE*, CK_ULONG,
                CK_OBJECT_HANDLE*)

NOT_SUPPORTED(C_GetOperationState, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_SetOperationState, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_OBJECT_HANDLE, CK_OBJECT_HANDLE)
NOT_SUPPORTED(C_GetObjectSize, CK_SESSION_HANDLE, CK_OBJECT_HANDLE, CK_ULONG*)
NOT_SUPPORTED(C_EncryptInit, CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE)
NOT_SUPPORTED(C_Encrypt, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_EncryptUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_EncryptFinal, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_DecryptInit, CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE)
NOT_SUPPORTED(C_Decrypt, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_DecryptUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_DecryptFinal, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_DigestInit, CK_SESSION_HANDLE, CK_MECHANISM*)
NOT_SUPPORTED(C_Digest, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_DigestUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG)
NOT_SUPPORTED(C_DigestKey, CK_SESSION_HANDLE, CK_OBJECT_HANDLE)
NOT_SUPPORTED(C_DigestFinal, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_SignUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG)
NOT_SUPPORTED(C_SignFinal, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_SignRecoverInit, CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE)
NOT_SUPPORTED(C_SignRecover, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_VerifyInit, CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE)
NOT_SUPPORTED(C_Verify, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG)
NOT_SUPPORTED(C_VerifyUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG)
NOT_SUPPORTED(C_VerifyFinal, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG)
NOT_SUPPORTED(C_VerifyRecoverInit, CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE)
NOT_SUPPORTED(C_VerifyRecover, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_DigestEncryptUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_DecryptDigestUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_SignEncryptUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_DecryptVerifyUpdate, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG, CK_BYTE*, CK_ULONG*)
NOT_SUPPORTED(C_WrapKey, CK_SESSION_HANDLE, CK_MECHANISM*, CK_OBJECT_HANDLE, CK_OBJECT_HANDLE, CK_BYTE*,
              CK_ULONG*)
NOT_SUPPORTED(C_SeedRandom, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG)
NOT_SUPPORTED(C_GenerateRandom, CK_SESSION_HANDLE, CK_BYTE*, CK_ULONG)
NOT_SUPPORTED(C_GetFunctionStatus, CK_SESSION_HANDLE)
NOT_SUPPORTED(C_CancelFunction, CK_SESSION_HANDLE)
NOT_SUPPORTED(C_WaitForSlotEvent, CK_FLAGS, CK_SLOT_ID*, void*)

}  // extern "C"
