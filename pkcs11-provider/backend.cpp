#include "pkcs11-provider/backend.hpp"

#include <algorithm>

#include "bridge-protocol/records.hpp"
#include "foundation/der.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using Kind = BackendError::Kind;

struct ErrorMeaning {
  Kind kind;
  CK_RV result;
  std::string_view wire_name;
};

constexpr ErrorMeaning ERROR_MEANINGS[] = {
    {Kind::cancelled, CKR_FUNCTION_REJECTED, "cancelled"},
    {Kind::token_not_present, CKR_TOKEN_NOT_PRESENT, "token_not_present"},
    {Kind::pin_incorrect, CKR_PIN_INCORRECT, "pin_incorrect"},
    {Kind::pin_invalid, CKR_PIN_INVALID, "pin_invalid"},
    {Kind::pin_locked, CKR_PIN_LOCKED, "pin_locked"},
    {Kind::not_authenticated, CKR_USER_NOT_LOGGED_IN, "not_authenticated"},
    {Kind::mechanism_invalid, CKR_MECHANISM_INVALID, "mechanism_invalid"},
    {Kind::data_length_invalid, CKR_DATA_LEN_RANGE, "data_length_invalid"},
    {Kind::device_error, CKR_DEVICE_ERROR, "device_error"},
    {Kind::general_error, CKR_GENERAL_ERROR, "general_error"},
};

const ErrorMeaning& meaning_of(const BackendError& error) {
  return *std::ranges::find(ERROR_MEANINGS, error.kind, &ErrorMeaning::kind);
}

bool has_size(ByteView bytes, std::size_t shortest, std::size_t longest) {
  return bytes.size() >= shortest && bytes.size() <= longest;
}

bool has_valid_pin_range(const BackendToken& token) {
  if (token.protected_authentication_path) return token.min_pin_len == 0 && token.max_pin_len == 0;
  return 1 <= token.min_pin_len && token.min_pin_len <= token.max_pin_len && token.max_pin_len <= 1024;
}

}  // namespace

std::optional<BackendMechanism> backend_mechanism(CK_MECHANISM_TYPE type) {
  if (type != CKM_RSA_PKCS && type != CKM_SHA256_RSA_PKCS) return std::nullopt;
  return BackendMechanism{type};
}

bool BackendToken::offers(BackendMechanism mechanism) const {
  return std::ranges::count(mechanisms, mechanism) > 0;
}

void take_from_certificate(BackendToken& token, const Certificate& certificate, RsaPublicKey key) {
  ByteView serial = certificate.serial_der();
  token.certificate_der = certificate.der();
  token.subject_der = copy_bytes(certificate.subject_der());
  token.issuer_der = copy_bytes(certificate.issuer_der());
  token.serial_number_der = der::unsigned_integer(*der::take(serial, der::INTEGER));
  token.modulus = std::move(key.modulus);
  token.public_exponent = std::move(key.exponent);
}

std::unexpected<BackendError> backend_failure(Kind kind, std::string text) {
  return std::unexpected(BackendError{kind, std::move(text)});
}

std::unexpected<BackendError> device_failure(std::string text) {
  return backend_failure(Kind::device_error, std::move(text));
}

CK_RV backend_error_to_ckr(const BackendError& error) {
  return meaning_of(error).result;
}

std::string_view wire_name(const BackendError& error) {
  return meaning_of(error).wire_name;
}

BackendResult<> validate_token_record(const BackendToken& token) {
  if (!bridge_protocol::is_printable_text(token.token_id, 1024))
    return device_failure("backend returned an invalid stable token ID");
  if (!has_size(token.modulus, 64, 1024))
    return device_failure("backend returned an unsupported RSA modulus size");
  if (!has_size(token.public_exponent, 1, 8))
    return device_failure("backend returned an invalid RSA public exponent");
  if (!has_size(token.key_id, 1, 1024)) return device_failure("backend returned an invalid PKCS#11 key ID");
  if (!has_valid_pin_range(token)) return device_failure("backend returned an invalid PIN length range");
  if (token.mechanisms.empty()) return device_failure("backend returned no RSA signing mechanism");
  return {};
}

BackendResult<std::vector<BackendToken>> TokenListCache::recent_list() {
  if (read_at_ && clock_() - *read_at_ <= lifetime_) return tokens_;
  if (auto refreshed = refresh(); !refreshed) return pass_on(refreshed);
  return tokens_;
}

BackendResult<BackendToken> TokenListCache::fresh_token(const std::string& token_id) {
  if (auto refreshed = refresh(); !refreshed) return pass_on(refreshed);
  const auto token = std::ranges::find(tokens_, token_id, &BackendToken::token_id);
  if (token == tokens_.end()) return backend_failure(Kind::token_not_present);
  return *token;
}

BackendResult<> TokenListCache::refresh() {
  auto tokens = read_();
  if (!tokens) return pass_on(tokens);
  tokens_ = std::move(*tokens);
  read_at_ = clock_();
  return {};
}

}  // namespace vezuz_izev::pkcs11_provider
