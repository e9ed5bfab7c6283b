#include "viri-token/error.hpp"

#include <fmt/format.h>
#include <winscard.h>

#include <cerrno>
#include <system_error>
#include <utility>

namespace vezuz_izev {

bool ViriTokenError::no_card_present() const {
  if (kind == Kind::usb) return code == ENOMEDIUM;
  return kind == Kind::pcsc && (code == static_cast<std::uint32_t>(SCARD_E_NO_SMARTCARD) ||
                                code == static_cast<std::uint32_t>(SCARD_W_REMOVED_CARD));
}

bool ViriTokenError::held_by_another_program() const {
  if (kind == Kind::usb) return code == EBUSY;
  return kind == Kind::pcsc && code == static_cast<std::uint32_t>(SCARD_E_SHARING_VIOLATION);
}

bool ViriTokenError::card_is_silent() const {
  if (kind == Kind::usb) return code == ETIMEDOUT;
  return kind == Kind::pcsc && (code == static_cast<std::uint32_t>(SCARD_W_UNPOWERED_CARD) ||
                                code == static_cast<std::uint32_t>(SCARD_W_UNRESPONSIVE_CARD));
}

std::string ViriTokenError::display_text() const {
  switch (kind) {
    case Kind::pcsc:
      return fmt::format("{} failed (PC/SC=0x{:08X}): {}", call, code, text);
    case Kind::usb:
      return fmt::format("{} failed ({}): {}", call, code, text);
    case Kind::protocol:
      return text;
    case Kind::unsupported_token:
      return "unsupported token: " + text;
    case Kind::not_found:
      return "no connected ePass2003 token contains the requested certificate";
    case Kind::private_key_object:
      return "private-key object error: " + text;
    case Kind::signature_verification:
      return "signature verification failed: " + text;
    case Kind::pin_tries_too_low:
      return fmt::format("refusing PIN authentication with {} tries remaining", remaining_tries.value_or(0));
    case Kind::pin_rejected:
      if (!remaining_tries) return "token rejected the PIN";
      return fmt::format("token rejected the PIN; {} tries remaining", *remaining_tries);
    case Kind::invalid_argument:
      return "invalid argument: " + text;
    case Kind::certificate_parsing:
      return "certificate parsing failed: " + text;
    case Kind::cryptography:
      return "cryptographic operation failed: " + text;
  }
  return text;
}

std::unexpected<ViriTokenError> token_failure(ViriTokenError::Kind kind, std::string text) {
  return std::unexpected(ViriTokenError{kind, std::move(text)});
}

std::unexpected<ViriTokenError> protocol_failure(std::string text) {
  return token_failure(ViriTokenError::Kind::protocol, std::move(text));
}

// "PIN retry query returned unexpected SW=6A88"
std::unexpected<ViriTokenError> unexpected_status(std::string_view what, std::uint16_t status) {
  return std::unexpected(ViriTokenError{.kind = ViriTokenError::Kind::protocol,
                                        .text = fmt::format("{} returned unexpected SW={:04X}", what, status),
                                        .code = status});
}

std::unexpected<ViriTokenError> pcsc_failure(std::string_view call, long code) {
  return std::unexpected(ViriTokenError{ViriTokenError::Kind::pcsc, pcsc_stringify_error(code),
                                        std::string(call), static_cast<std::uint32_t>(code)});
}

std::unexpected<ViriTokenError> usb_failure(std::string_view call, int error_number) {
  return std::unexpected(ViriTokenError{ViriTokenError::Kind::usb,
                                        std::error_code(error_number, std::generic_category()).message(),
                                        std::string(call), static_cast<std::uint32_t>(error_number)});
}

}  // namespace vezuz_izev
