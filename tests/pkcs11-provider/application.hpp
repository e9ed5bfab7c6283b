#pragma once

#include <gmock/gmock.h>

#include "pkcs11-provider/pkcs11_provider.hpp"

namespace vezuz_izev::pkcs11_provider {

// A program that has loaded the module, and the calls that such programs make.
struct Application {
  explicit Application(std::function<std::unique_ptr<TokenBackend>()> backend) : module(std::move(backend)) {
    EXPECT_EQ(module.initialize(nullptr), CKR_OK);
  }

  std::vector<CK_SLOT_ID> slots(CK_BBOOL only_with_token = CK_TRUE) {
    std::vector<CK_SLOT_ID> list(8);
    CK_ULONG count = list.size();
    EXPECT_EQ(module.get_slot_list(only_with_token, list.data(), &count), CKR_OK);
    list.resize(count);
    return list;
  }

  CK_SESSION_HANDLE open(std::string_view token_id, CK_FLAGS flags = 0) {
    CK_SESSION_HANDLE session = CK_INVALID_HANDLE;
    EXPECT_EQ(module.open_session(derive_slot_id(token_id), CKF_SERIAL_SESSION | flags, &session), CKR_OK);
    return session;
  }

  CK_RV login(CK_SESSION_HANDLE session, std::string_view pin) {
    return module.login(session, CKU_USER, as_bytes(pin).data(), pin.size());
  }

  CK_STATE state(CK_SESSION_HANDLE session) {
    CK_SESSION_INFO info{};
    EXPECT_EQ(module.get_session_info(session, &info), CKR_OK);
    return info.state;
  }

  CK_RV begin_signing(CK_SESSION_HANDLE session, CK_MECHANISM_TYPE type = CKM_SHA256_RSA_PKCS) {
    const CK_MECHANISM mechanism{.mechanism = type};
    return module.sign_init(session, &mechanism, PRIVATE_KEY_OBJECT_HANDLE);
  }

  CK_RV finish_signing(CK_SESSION_HANDLE session, std::string_view data = DATA) {
    signature.assign(512, 0);
    CK_ULONG size = signature.size();
    const CK_RV result = module.sign(session, as_bytes(data).data(), data.size(), signature.data(), &size);
    signature.resize(size);
    return result;
  }

  CK_RV sign(CK_SESSION_HANDLE session) {
    const CK_RV begun = begin_signing(session);
    return begun == CKR_OK ? finish_signing(session) : begun;
  }

  static constexpr std::string_view DATA = "hóa đơn 17";
  Module module;
  Bytes signature;  // the last one
};

}  // namespace vezuz_izev::pkcs11_provider
