#pragma once

#include <functional>
#include <map>

#include "drivers/token_driver.hpp"
#include "viri-token/viri_token.hpp"

// The one driver behind all token families: they speak the same card language, and differ in who issued the
// certificate and in the roads that lead to the card.
namespace vezuz_izev {

// A road to the cards: the PC/SC readers, one of them, or the USB devices. Drivers that take the same road
// share the object.
struct CardRoad {
  std::function<std::unique_ptr<TokenPorts>()> open;
};

// What one round of listing has read, road by road.
class CardReadings {
 public:
  using Reading = TokenResult<std::vector<PortCertificate>>;
  const Reading& along(const CardRoad& road);

 private:
  std::map<const CardRoad*, Reading> readings_;
};

struct CardDriverSettings {
  std::string name_space;
  std::function<bool(std::string_view authority)> takes;  // which certificates are this driver's
  std::vector<std::shared_ptr<const CardRoad>> roads;     // in the order in which they are tried
};

class CardDriver final : public TokenDriver {
 public:
  explicit CardDriver(CardDriverSettings settings) : settings_(std::move(settings)) {}

  Result<std::vector<DriverCertificate>> list_certificates(CardReadings& readings) override;
  Result<> verify_pin(std::string_view token_id, const SecretText& pin) override;
  Result<std::vector<TokenSignature>> sign_sha256_digests(std::string_view token_id,
                                                          const std::vector<Sha256>& digests,
                                                          const SecretText& pin) override;
  Result<std::vector<TokenSignature>> sign_sha1_digests(std::string_view token_id,
                                                        const std::vector<Sha1>& digests,
                                                        const SecretText& pin) override;

 private:
  Result<> refuse_copies(const std::string& fingerprint);

  // Runs `operation` on the token that holds the certificate.
  template <class Value, class Operation>
  TokenResult<Value> at_token(const std::string& fingerprint, const Operation& operation) const;

  template <class Digest, class Sign>
  Result<std::vector<TokenSignature>> sign(std::string_view token_id, const char* algorithm,
                                           const std::vector<Digest>& digests, const SecretText& pin,
                                           const Sign& sign_on_token);

  CardDriverSettings settings_;
  std::map<std::string, std::vector<std::string>> ports_;  // by fingerprint: where it was last seen
};

// "FPT-CA", "VNPT-CA" or "VIRI-CA"; of any other authority the name that it gives itself.
std::string certification_authority(const Certificate& certificate);

ServiceError token_service_error(const ViriTokenError& error);

}  // namespace vezuz_izev
