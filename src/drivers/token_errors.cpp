#include "drivers/token_errors.hpp"

#include <fmt/format.h>
#include <winscard.h>

#include <cerrno>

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
                                {Kind::usb, ETIMEDOUT, TOKEN_SILENT},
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

ServiceError refused_signature(const ViriTokenError& error) {
  return {"signing_failed", fmt::format("USB token không ký được: {}", error.display_text())};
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

ServiceError signing_error(const ViriTokenError& error) {
  const bool token_was_there_and_spoke = error.kind == Kind::protocol && !pin_is_blocked(error);
  return token_was_there_and_spoke ? refused_signature(error) : token_service_error(error);
}

}  // namespace vezuz_izev
