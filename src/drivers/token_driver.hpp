#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "drivers/records.hpp"

// Token families: blocking, and one operation at a time. Everybody else goes through the adapter.
namespace vezuz_izev {

// One certificate of a plugged-in token.
struct DriverCertificate {
  std::string token_id;  // namespace, ":" and the certificate's SHA-256 in lower-case hexadecimal
  std::string provider;
  std::string display_name;  // the certificate's common name, or the provider's
  std::string label;
  std::string appearance_name;  // for a visible signature
  std::string subject;
  std::string serial;
  std::string fingerprint;  // 64 upper-case hexadecimal digits
  Bytes certificate_der;
  std::optional<std::string> tax_code;
};

class CardReadings;

class TokenDriver {
 public:
  virtual ~TokenDriver() = default;

  // `readings` holds what one round of listing has read so far, so that several families read each card once.
  virtual Result<std::vector<DriverCertificate>> list_certificates(CardReadings& readings) = 0;
  virtual Result<> verify_pin(std::string_view token_id, const SecretText& pin) = 0;

  // One signature for each digest, in their order; the PIN is presented once.
  virtual Result<std::vector<TokenSignature>> sign_sha256_digests(std::string_view token_id,
                                                                  const std::vector<Sha256>& digests,
                                                                  const SecretText& pin) = 0;
  virtual Result<std::vector<TokenSignature>> sign_sha1_digests(std::string_view token_id,
                                                                const std::vector<Sha1>& digests,
                                                                const SecretText& pin) = 0;
};

// Finds the driver of a token identifier by the text before its first ":". Built once at start-up.
class DriverRegistry {
 public:
  struct Entry {
    std::string name_space;
    std::unique_ptr<TokenDriver> driver;
  };

  // Throws for a namespace that is there already.
  void append(std::string name_space, std::unique_ptr<TokenDriver> driver);
  Result<TokenDriver*> driver_of(std::string_view token_id) const;
  const std::vector<Entry>& entries() const { return entries_; }

 private:
  std::vector<Entry> entries_;
};

enum class TokenDriverMode : std::uint8_t { automatic, viri, fpt };

// The drivers that `--token-driver` selects; a reader name restricts the VIRI driver to that PC/SC reader.
DriverRegistry register_token_drivers(TokenDriverMode mode, const std::optional<std::string>& reader);

}  // namespace vezuz_izev
