#pragma once

#include <p11-kit/pkcs11.h>

#include <expected>
#include <memory>

#include "foundation/certificate.hpp"
#include "foundation/result.hpp"
#include "foundation/secret.hpp"

// What stands between the PKCS#11 functions and a token: the agent, or PC/SC. Every call is made under the
// module's lock, so nothing behind this page has a lock of its own.
namespace vezuz_izev::pkcs11_provider {

enum class BackendMechanism : CK_MECHANISM_TYPE {
  rsa_pkcs = CKM_RSA_PKCS,
  sha256_rsa_pkcs = CKM_SHA256_RSA_PKCS,
};

std::optional<BackendMechanism> backend_mechanism(CK_MECHANISM_TYPE type);  // nothing for any other

// One certificate with its RSA key pair.
struct BackendToken {
  std::string token_id;  // the same in every process
  std::string label;
  std::string manufacturer;
  std::string model;
  std::string serial_number;
  std::string slot_description;
  std::string key_label;
  Bytes key_id;
  Bytes certificate_der;
  Bytes subject_der;
  Bytes issuer_der;
  Bytes serial_number_der;
  Bytes modulus;
  Bytes public_exponent;
  std::vector<BackendMechanism> mechanisms;
  std::uint64_t min_pin_len = 0;
  std::uint64_t max_pin_len = 0;
  bool protected_authentication_path = false;  // the user is verified elsewhere; both lengths are 0

  bool offers(BackendMechanism mechanism) const;
  bool takes_pin_of(std::size_t size) const { return min_pin_len <= size && size <= max_pin_len; }
  CK_ULONG key_bits() const { return 8 * modulus.size(); }
};

// Sets the members from `certificate_der` to `public_exponent`.
void take_from_certificate(BackendToken& token, const Certificate& certificate, RsaPublicKey key);

struct BackendError {
  enum class Kind {
    cancelled,
    token_not_present,
    pin_incorrect,
    pin_invalid,
    pin_locked,
    not_authenticated,
    mechanism_invalid,
    data_length_invalid,
    device_error,
    general_error,
  };

  Kind kind;
  std::string text = {};  // of the last two kinds; applications never see it
};

template <class T = void>
using BackendResult = std::expected<T, BackendError>;

std::unexpected<BackendError> backend_failure(BackendError::Kind kind, std::string text = {});
std::unexpected<BackendError> device_failure(std::string text);

CK_RV backend_error_to_ckr(const BackendError& error);
std::string_view wire_name(const BackendError& error);  // "pin_incorrect"

// Whether the module can stand behind the record.
BackendResult<> validate_token_record(const BackendToken& token);

// A login. The module ends it with one `logout`, whatever that answers.
class BackendSession {
 public:
  virtual ~BackendSession() = default;

  // Whether the module must see to the person's confirmation, because `sign` does not.
  virtual bool needs_confirmation() const = 0;
  virtual BackendResult<Bytes> sign(BackendMechanism mechanism, ByteView key_id, ByteView data) = 0;
  virtual BackendResult<> logout() = 0;
};

// Outlives its sessions.
class TokenBackend {
 public:
  virtual ~TokenBackend() = default;

  virtual BackendResult<std::vector<BackendToken>> list_tokens() = 0;  // may be a moment old
  virtual BackendResult<std::unique_ptr<BackendSession>> login(const std::string& token_id,
                                                               SecretText pin) = 0;
};

// Nearly every PKCS#11 function asks for the tokens, and applications call them in bursts.
class TokenListCache {
 public:
  using Read = std::function<BackendResult<std::vector<BackendToken>>()>;

  TokenListCache(std::chrono::seconds lifetime, SteadyClock clock, Read read)
      : lifetime_(lifetime), clock_(std::move(clock)), read_(std::move(read)) {}

  BackendResult<std::vector<BackendToken>> recent_list();

  // Never from memory; `token_not_present` when the token is not there now.
  BackendResult<BackendToken> fresh_token(const std::string& token_id);

 private:
  BackendResult<> refresh();

  std::chrono::seconds lifetime_;
  SteadyClock clock_;
  Read read_;
  std::vector<BackendToken> tokens_;
  std::optional<SteadyTime> read_at_;
};

}  // namespace vezuz_izev::pkcs11_provider
