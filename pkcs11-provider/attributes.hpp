#pragma once

#include "pkcs11-provider/pkcs11_provider.hpp"

namespace vezuz_izev::pkcs11_provider {

enum class ObjectKind : CK_OBJECT_HANDLE {
  certificate = CERTIFICATE_OBJECT_HANDLE,
  public_key = PUBLIC_KEY_OBJECT_HANDLE,
  private_key = PRIVATE_KEY_OBJECT_HANDLE,
};

enum class AttributeError { sensitive, type_invalid };

// Objects are stored nowhere: each value is made from the token's record, as the standard encodes it.
std::expected<Bytes, AttributeError> object_attribute_value(ObjectKind kind, CK_ATTRIBUTE_TYPE type,
                                                            const BackendToken& token);

}  // namespace vezuz_izev::pkcs11_provider
