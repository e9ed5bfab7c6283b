#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/result.hpp"

// What can go wrong between us and a token.
namespace vezuz_izev {

struct ViriTokenError {
  enum class Kind {
    pcsc,      // a PC/SC call failed
    usb,       // USB input or output failed
    protocol,  // the card or reader said something we cannot accept
    unsupported_token,
    not_found,  // no connected token holds the certificate asked for
    private_key_object,
    signature_verification,
    pin_tries_too_low,  // the PIN was not presented: one try is left, or none
    pin_rejected,
    invalid_argument,
    certificate_parsing,
    cryptography,
  };

  Kind kind;
  std::string text;        // what the display text is filled with
  std::string call = {};   // pcsc and usb: the call that failed
  std::uint32_t code = 0;  // pcsc: its return code; usb: errno; else the card's status word, if that was it
  std::optional<unsigned> remaining_tries = {};  // the two PIN kinds, when the token told them

  bool operator==(const ViriTokenError&) const = default;

  bool no_card_present() const;  // the reader was reached, but is empty
  bool held_by_another_program() const;
  bool card_is_silent() const;  // it is there, but does not answer

  std::string display_text() const;  // "SCardConnect failed (PC/SC=0x8010000C): No smart card inserted."
};

template <class T = void>
using TokenResult = std::expected<T, ViriTokenError>;

// `return token_failure(ViriTokenError::Kind::protocol, "...")` from any function that returns a TokenResult.
std::unexpected<ViriTokenError> token_failure(ViriTokenError::Kind kind, std::string text = {});
std::unexpected<ViriTokenError> protocol_failure(std::string text);
std::unexpected<ViriTokenError> unexpected_status(std::string_view what, std::uint16_t status);
std::unexpected<ViriTokenError> pcsc_failure(std::string_view call, long code);
std::unexpected<ViriTokenError> usb_failure(std::string_view call, int error_number);

}  // namespace vezuz_izev
