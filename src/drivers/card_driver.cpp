#include "drivers/card_driver.hpp"

#include <fmt/format.h>
#include <winscard.h>

#include <algorithm>
#include <cerrno>

#include "drivers/tax_code.hpp"
#include "foundation/text.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

using Kind = ViriTokenError::Kind;

constexpr const char* TOKEN_GONE = "USB token không còn tồn tại hoặc đã bị rút";
constexpr const char* TOKEN_SILENT = "USB token không phản hồi; hãy rút ra rồi cắm lại";
constexpr const char* TOKEN_HELD =
    "chương trình khác đang giữ USB token; hãy đóng chương trình đó rồi thử lại";
constexpr const char* SERVICE_GONE =
    "dịch vụ thẻ thông minh (pcscd) chưa chạy; hãy cài gói pcscd hoặc chạy lệnh: sudo systemctl start "
    "pcscd.socket";

struct Meaning {
  Kind kind;
  std::uint32_t code;
  const char* message;
};

constexpr Meaning pcsc(LONG code, const char* message) {
  return {Kind::pcsc, static_cast<std::uint32_t>(code), message};
}

// Failures that a person can mend, in words for that person. A token that is pulled out while it works gives
// one of many codes, by how much of it the daemon has already missed.
constexpr Meaning MEANINGS[] = {pcsc(SCARD_E_NO_SERVICE, SERVICE_GONE),
                                pcsc(SCARD_E_SERVICE_STOPPED, SERVICE_GONE),
                                pcsc(SCARD_F_COMM_ERROR, SERVICE_GONE),  // with the daemon, not the card
                                pcsc(SCARD_E_NOT_TRANSACTED, TOKEN_GONE),
                                pcsc(SCARD_E_NO_SMARTCARD, TOKEN_GONE),
                                pcsc(SCARD_W_REMOVED_CARD, TOKEN_GONE),
                                pcsc(SCARD_E_READER_UNAVAILABLE, TOKEN_GONE),
                                pcsc(SCARD_E_UNKNOWN_READER, TOKEN_GONE),
                                pcsc(SCARD_E_INVALID_HANDLE, TOKEN_GONE),
                                pcsc(SCARD_E_INVALID_VALUE, TOKEN_GONE),
                                pcsc(SCARD_W_UNRESPONSIVE_CARD, TOKEN_SILENT),
                                pcsc(SCARD_W_UNPOWERED_CARD, TOKEN_SILENT),
                                pcsc(SCARD_E_SHARING_VIOLATION, TOKEN_HELD),
                                {Kind::usb, ENODEV, TOKEN_GONE},
                                {Kind::usb, ENOENT, TOKEN_GONE},
                                {Kind::usb, ENOMEDIUM, TOKEN_GONE},
                                {Kind::usb, ESHUTDOWN, TOKEN_GONE},
                                {Kind::usb, EPROTO, TOKEN_GONE},
                                {Kind::usb, EBUSY, TOKEN_HELD},
                                {Kind::usb, EACCES, "không có quyền mở USB token"}};

std::string unavailable_message(const ViriTokenError& error) {
  for (const Meaning& meaning : MEANINGS)
    if (meaning.kind == error.kind && meaning.code == error.code) return meaning.message;
  return error.display_text();
}

// A card may say so in place of the tries that are left.
bool pin_is_blocked(const ViriTokenError& error) {
  constexpr std::uint32_t PIN_BLOCKED = 0x6983;
  return error.remaining_tries == 0u || error.code == PIN_BLOCKED;
}

ServiceError pin_error(const ViriTokenError& error) {
  if (pin_is_blocked(error))
    return {
        "pin_blocked",
        "USB token đã bị khóa vì nhập sai mã PIN quá số lần; hãy liên hệ nơi cấp chứng thư số để mở khóa"};
  if (error.kind == Kind::pin_tries_too_low)
    return {
        "pin_retries_low",
        "USB token chỉ còn một lần thử mã PIN, nên mã PIN không được gửi tới token; hãy đăng nhập đúng một "
        "lần bằng phần mềm quản lý token, hoặc liên hệ nơi cấp chứng thư số"};
  if (error.remaining_tries)
    return {"pin_incorrect", fmt::format("mã PIN không đúng, còn {} lần thử", *error.remaining_tries)};
  return {"pin_incorrect", "mã PIN không đúng"};
}

// Some of the ports, or all in another order.
class ChosenPorts final : public TokenPorts {
 public:
  ChosenPorts(TokenPorts& ports, std::vector<std::string> names) : ports_(ports), names_(std::move(names)) {}

  TokenResult<std::vector<std::string>> list() override { return names_; }
  TokenResult<std::unique_ptr<CardConnection>> connect(const std::string& port) override {
    return ports_.connect(port);
  }
  bool is_named() const override { return ports_.is_named(); }

 private:
  TokenPorts& ports_;
  std::vector<std::string> names_;
};

// A certificate without its key, or with a key of another kind, can be shown but not signed with.
bool can_sign(const CardCertificate& card) {
  return card.has_private_key && card.certificate.rsa_modulus_size() > 0;
}

DriverCertificate driver_certificate(const std::string& name_space, const std::string& authority,
                                     const CardCertificate& card) {
  const std::string holder = card.certificate.subject_common_name().value_or(authority);
  const std::string subject = card.certificate.subject();
  return {.token_id = name_space + ":" + ascii_lower(card.sha256_fingerprint),
          .provider = authority,
          .display_name = holder,
          .label = authority + " · " + holder,
          .appearance_name = holder,
          .subject = subject,
          .serial = card.certificate.serial(),
          .fingerprint = card.sha256_fingerprint,
          .certificate_der = card.der(),
          .tax_code = extract_tax_code(subject)};
}

ServiceError refused_signature(const ViriTokenError& error) {
  return {"signing_failed", fmt::format("USB token không ký được: {}", error.display_text())};
}

ServiceError signing_error(const ViriTokenError& error) {
  const bool token_was_there_and_spoke = error.kind == Kind::protocol && !pin_is_blocked(error);
  return token_was_there_and_spoke ? refused_signature(error) : token_service_error(error);
}

std::string fingerprint_of(std::string_view token_id) {
  return ascii_upper(token_id.substr(token_id.find(':') + 1));
}

}  // namespace

ServiceError token_service_error(const ViriTokenError& error) {
  if (pin_is_blocked(error)) return pin_error(error);
  switch (error.kind) {
    case Kind::pcsc:
    case Kind::usb:
    case Kind::protocol:
    case Kind::unsupported_token:
    case Kind::certificate_parsing:
      return {"token_unavailable", unavailable_message(error)};
    case Kind::not_found:
      return {"token_not_found", TOKEN_GONE};
    case Kind::pin_tries_too_low:
    case Kind::pin_rejected:
      return pin_error(error);
    case Kind::invalid_argument:  // of all that reaches a token, only the PIN is written by people
      return {"invalid_request", "mã PIN phải có từ 4 đến 16 ký tự"};
    case Kind::private_key_object:
    case Kind::signature_verification:
    case Kind::cryptography:
      break;
  }
  return refused_signature(error);
}

const CardReadings::Reading& CardReadings::along(const CardRoad& road) {
  const auto known = readings_.find(&road);
  if (known != readings_.end()) return known->second;
  const auto ports = road.open();
  return readings_.emplace(&road, read_token_certificates(*ports, settings::TOKEN_START_KEYS)).first->second;
}

Result<std::vector<DriverCertificate>> CardDriver::list_certificates(CardReadings& readings) {
  std::vector<DriverCertificate> certificates;
  std::optional<ViriTokenError> first_error;
  bool some_road_is_open = false;
  ports_.clear();

  for (const auto& road : settings_.roads) {
    const CardReadings::Reading& reading = readings.along(*road);
    if (!reading) {
      if (!first_error) first_error = reading.error();
      continue;
    }
    some_road_is_open = true;
    for (const auto& [port, card] : *reading) {
      const std::string authority = certification_authority(card.certificate);
      if (!can_sign(card) || !settings_.takes(authority)) continue;
      auto& ports = ports_[card.sha256_fingerprint];
      ports.push_back(port);
      if (ports.size() == 1)
        certificates.push_back(driver_certificate(settings_.name_space, authority, card));
    }
  }
  if (!some_road_is_open && first_error) return std::unexpected(token_service_error(*first_error));
  return certificates;
}

// Two tokens may hold copies of one certificate and key, but each has a PIN of its own.
Result<> CardDriver::refuse_copies(const std::string& fingerprint) {
  if (ports_[fingerprint].size() < 2) return {};
  CardReadings fresh;
  const auto listed = list_certificates(fresh);
  if (!listed) return pass_on(listed);
  if (ports_[fingerprint].size() < 2) return {};
  return failure("ambiguous_token", "có nhiều USB token chứa cùng chứng thư này; hãy chỉ cắm một token");
}

template <class Value, class Operation>
TokenResult<Value> CardDriver::at_token(const std::string& fingerprint, const Operation& operation) const {
  ViriTokenError reason{.kind = Kind::not_found};
  for (const auto& road : settings_.roads) {
    const auto all_ports = road->open();
    auto names = all_ports->list();
    if (!names) {
      // The others are byways: that they are closed is no reason.
      if (road == settings_.roads.front()) reason = names.error();
      continue;
    }
    // Reading another token's certificates on the way takes as long as the signature.
    const auto last_seen = ports_.find(fingerprint);
    if (last_seen != ports_.end())
      std::ranges::partition(
          *names, [&](const std::string& name) { return std::ranges::count(last_seen->second, name) > 0; });

    ChosenPorts ports(*all_ports, std::move(*names));
    TokenResult<Value> outcome = operation(
        ports, CertificateChoice{.certificate_id = fingerprint, .start_keys = settings::TOKEN_START_KEYS});
    // After any other error the PIN may have been presented, and once is enough.
    const bool is_elsewhere = !outcome && outcome.error().kind == Kind::not_found;
    if (!is_elsewhere) return outcome;
  }
  return std::unexpected(reason);
}

Result<> CardDriver::verify_pin(std::string_view token_id, const SecretText& pin) {
  const std::string fingerprint = fingerprint_of(token_id);
  if (auto unique = refuse_copies(fingerprint); !unique) return unique;

  const auto accepted = at_token<void>(fingerprint, [&](TokenPorts& ports, const CertificateChoice& choice) {
    return verify_pin_on_token(ports, choice, pin);
  });
  if (!accepted) return std::unexpected(token_service_error(accepted.error()));
  return {};
}

template <class Digest, class Sign>
Result<std::vector<TokenSignature>> CardDriver::sign(std::string_view token_id, const char* algorithm,
                                                     const std::vector<Digest>& digests,
                                                     const SecretText& pin, const Sign& sign_on_token) {
  const std::string fingerprint = fingerprint_of(token_id);
  if (auto unique = refuse_copies(fingerprint); !unique) return pass_on(unique);

  auto cards = at_token<std::vector<CardSignature>>(
      fingerprint, [&](TokenPorts& ports, const CertificateChoice& choice) {
        return sign_on_token(ports, choice, pin, std::span<const Digest>(digests));
      });
  if (!cards) return std::unexpected(signing_error(cards.error()));

  std::vector<TokenSignature> signatures;
  for (CardSignature& card : *cards) {
    if (card.certificate.sha256_fingerprint != fingerprint)
      return failure("certificate_mismatch", "USB token changed certificate during signing");
    signatures.push_back({.signature = std::move(card.signature),
                          .signer_subject = card.certificate.certificate.subject(),
                          .signer_serial = card.certificate.certificate.serial(),
                          .signer_fingerprint = card.certificate.sha256_fingerprint,
                          .algorithm = algorithm});
  }
  return signatures;
}

Result<std::vector<TokenSignature>> CardDriver::sign_sha256_digests(std::string_view token_id,
                                                                    const std::vector<Sha256>& digests,
                                                                    const SecretText& pin) {
  return sign(token_id, "RSASSA-PKCS1-v1_5/SHA-256", digests, pin, sign_sha256_digests_on_token);
}

Result<std::vector<TokenSignature>> CardDriver::sign_sha1_digests(std::string_view token_id,
                                                                  const std::vector<Sha1>& digests,
                                                                  const SecretText& pin) {
  return sign(token_id, "RSASSA-PKCS1-v1_5/SHA-1", digests, pin, sign_sha1_digests_on_token);
}

}  // namespace vezuz_izev
