#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "drivers/records.hpp"

// Token families. All speak one card language; they differ in who issued the certificates, and in the roads
// that lead to their tokens.
namespace vezuz_izev {

class Certificate;
struct CardRoad;
class TokenReader;

// One certificate of a plugged-in token.
struct DriverCertificate {
  std::string token_id;  // namespace, ":" and the certificate's SHA-256 in lower-case hexadecimal
  std::string provider;
  std::string display_name;  // the certificate's common name, or the provider's
  std::string label;
  std::string subject;
  std::string serial;
  std::string fingerprint;  // 64 upper-case hexadecimal digits
  Bytes certificate_der;
  std::optional<std::string> tax_code;
};

struct TokenDriver {
  std::string name_space;
  std::function<bool(const Certificate&)> takes;  // whose certificates are its own
  bool uses_usb = false;                          // also takes the road that avoids the PC/SC daemon
};

// Finds the driver of a token identifier by the text before its first ":". Built once at start-up.
class DriverRegistry {
 public:
  explicit DriverRegistry(std::vector<std::shared_ptr<const CardRoad>> roads) : roads_(std::move(roads)) {}

  // Throws for a namespace that is there already.
  void append(TokenDriver driver);
  Result<const TokenDriver*> driver_of(std::string_view token_id) const;

  // What can be signed with, under the name that the first driver gives it that takes it.
  std::vector<DriverCertificate> certificates_in(const TokenReader& reader) const;

  const std::vector<std::shared_ptr<const CardRoad>>& roads() const { return roads_; }

 private:
  std::vector<std::shared_ptr<const CardRoad>> roads_;
  std::vector<TokenDriver> drivers_;
};

enum class TokenDriverMode : std::uint8_t { automatic, viri, fpt };

// The drivers that `--token-driver` selects; a reader name restricts the VIRI driver to that PC/SC reader.
DriverRegistry register_token_drivers(TokenDriverMode mode, const std::optional<std::string>& reader);

// "FPT-CA", "VNPT-CA" or "VIRI-CA"; of any other authority the name that it gives itself.
std::string certification_authority(const Certificate& certificate);

}  // namespace vezuz_izev
