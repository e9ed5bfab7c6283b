#include "pkcs11-provider/attributes.hpp"

#include <algorithm>
#include <utility>

namespace vezuz_izev::pkcs11_provider {
namespace {

Bytes native_number(CK_ULONG number) {
  return copy_bytes({reinterpret_cast<const std::uint8_t*>(&number), sizeof number});
}

using Value = Bytes (*)(const BackendToken& token);

constexpr Value YES = [](const BackendToken&) { return Bytes{CK_TRUE}; };
constexpr Value NO = [](const BackendToken&) { return Bytes{CK_FALSE}; };
constexpr Value SENSITIVE = nullptr;

template <CK_ULONG NUMBER>
Bytes number(const BackendToken&) {
  return native_number(NUMBER);
}

template <auto MEMBER>
Bytes member(const BackendToken& token) {
  return Bytes((token.*MEMBER).begin(), (token.*MEMBER).end());
}

Bytes modulus_bits(const BackendToken& token) {
  return native_number(token.key_bits());
}

Bytes mechanisms(const BackendToken& token) {
  Bytes list;
  for (const BackendMechanism mechanism : token.mechanisms)
    append_bytes(list, native_number(std::to_underlying(mechanism)));
  return list;
}

constexpr unsigned bit_of(ObjectKind kind) {
  return 1U << std::to_underlying(kind);
}

constexpr unsigned CERTIFICATE = bit_of(ObjectKind::certificate);
constexpr unsigned PUBLIC_KEY = bit_of(ObjectKind::public_key);
constexpr unsigned PRIVATE_KEY = bit_of(ObjectKind::private_key);
constexpr unsigned KEYS = PUBLIC_KEY | PRIVATE_KEY;
constexpr unsigned ALL = CERTIFICATE | KEYS;

struct Attribute {
  unsigned objects;
  CK_ATTRIBUTE_TYPE type;
  Value value;
};

constexpr Attribute ATTRIBUTES[] = {
    {ALL, CKA_TOKEN, YES},
    {ALL, CKA_MODIFIABLE, NO},
    {ALL, CKA_COPYABLE, NO},
    {ALL, CKA_DESTROYABLE, NO},
    {ALL, CKA_SUBJECT, member<&BackendToken::subject_der>},
    {ALL, CKA_ID, member<&BackendToken::key_id>},

    {CERTIFICATE, CKA_CLASS, number<CKO_CERTIFICATE>},
    {CERTIFICATE, CKA_LABEL, member<&BackendToken::label>},
    {CERTIFICATE, CKA_PRIVATE, NO},
    {CERTIFICATE, CKA_VALUE, member<&BackendToken::certificate_der>},
    {CERTIFICATE, CKA_CERTIFICATE_TYPE, number<CKC_X_509>},
    {CERTIFICATE, CKA_ISSUER, member<&BackendToken::issuer_der>},
    {CERTIFICATE, CKA_SERIAL_NUMBER, member<&BackendToken::serial_number_der>},
    {CERTIFICATE, CKA_TRUSTED, NO},
    {CERTIFICATE, CKA_CERTIFICATE_CATEGORY, number<0>},  // unspecified

    {KEYS, CKA_LABEL, member<&BackendToken::key_label>},
    {KEYS, CKA_KEY_TYPE, number<CKK_RSA>},
    {KEYS, CKA_DERIVE, NO},
    {KEYS, CKA_LOCAL, NO},
    {KEYS, CKA_MODULUS, member<&BackendToken::modulus>},
    {KEYS, CKA_MODULUS_BITS, modulus_bits},
    {KEYS, CKA_PUBLIC_EXPONENT, member<&BackendToken::public_exponent>},
    {KEYS, CKA_ALLOWED_MECHANISMS, mechanisms},

    {PUBLIC_KEY, CKA_CLASS, number<CKO_PUBLIC_KEY>},
    {PUBLIC_KEY, CKA_PRIVATE, NO},
    {PUBLIC_KEY, CKA_VERIFY, YES},
    {PUBLIC_KEY, CKA_VERIFY_RECOVER, NO},
    {PUBLIC_KEY, CKA_ENCRYPT, NO},
    {PUBLIC_KEY, CKA_WRAP, NO},

    {PRIVATE_KEY, CKA_CLASS, number<CKO_PRIVATE_KEY>},
    {PRIVATE_KEY, CKA_PRIVATE, YES},
    {PRIVATE_KEY, CKA_SIGN, YES},
    {PRIVATE_KEY, CKA_SIGN_RECOVER, NO},
    {PRIVATE_KEY, CKA_DECRYPT, NO},
    {PRIVATE_KEY, CKA_UNWRAP, NO},
    {PRIVATE_KEY, CKA_SENSITIVE, YES},
    {PRIVATE_KEY, CKA_ALWAYS_SENSITIVE, YES},
    {PRIVATE_KEY, CKA_EXTRACTABLE, NO},
    {PRIVATE_KEY, CKA_NEVER_EXTRACTABLE, YES},
    {PRIVATE_KEY, CKA_ALWAYS_AUTHENTICATE, NO},
    {PRIVATE_KEY, CKA_VALUE, SENSITIVE},
    {PRIVATE_KEY, CKA_PRIVATE_EXPONENT, SENSITIVE},
    {PRIVATE_KEY, CKA_PRIME_1, SENSITIVE},
    {PRIVATE_KEY, CKA_PRIME_2, SENSITIVE},
    {PRIVATE_KEY, CKA_EXPONENT_1, SENSITIVE},
    {PRIVATE_KEY, CKA_EXPONENT_2, SENSITIVE},
    {PRIVATE_KEY, CKA_COEFFICIENT, SENSITIVE},
};

}  // namespace

std::expected<Bytes, AttributeError> object_attribute_value(ObjectKind kind, CK_ATTRIBUTE_TYPE type,
                                                            const BackendToken& token) {
  const auto attribute = std::ranges::find_if(
      ATTRIBUTES, [&](const Attribute& row) { return row.type == type && (row.objects & bit_of(kind)); });
  if (attribute == std::end(ATTRIBUTES)) return std::unexpected(AttributeError::type_invalid);
  if (attribute->value == SENSITIVE) return std::unexpected(AttributeError::sensitive);
  return attribute->value(token);
}

}  // namespace vezuz_izev::pkcs11_provider
