#include "integrations/viri_legacy/replies.hpp"

#include <algorithm>

namespace vezuz_izev::viri_legacy {
namespace {

struct ErrorCode {
  std::string_view ours;
  std::string_view theirs;  // spelt as the pages expect it
};

constexpr ErrorCode ERROR_CODES[] = {
    {"pin_incorrect", "IncorrectPIN"},
    {"pin_retries_low", "IncorrectPIN"},
    {"invalid_digest", "InvalidSignature"},
    {"invalid_digest_count", "InvalidSignature"},
    {"invalid_signature_count", "InvalidSignature"},
    {"token_not_found", "USBNotConnect"},
    {"token_unavailable", "USBNotConnect"},
    {"backend_unavailable", "USBNotConnect"},
    {"certificate_unavailable", "NoCertificate"},
    {"certificate_selection_required", "NoCertificate"},
    {"signing_rejected", "CancelSession"},
    {"signing_timeout", "CancelSession"},
    {"request_cancelled", "CancelSession"},
    {"certificate_selection_rejected", "CancelSession"},
    {"certificate_mismatch", "SignedError"},
    {"ambiguous_token", "NotExitsSerialNumber"},
    {"ambiguous_certificate", "NotExitsSerialNumber"},
    {"invalid_certificate_serial", "NotExitsSerialNumber"},
    {"certificate_serial_not_found", "NotExitsSerialNumber"},
    {"batch_signing_unsupported", "NotSupportAlgorithm"},
};

std::string with_callbacks(JsonObject reply, const Callbacks& callbacks) {
  if (callbacks.function) reply.add("jsCallBackFn", *callbacks.function);
  if (callbacks.object) reply.add("jsObject", *callbacks.object);
  return write_json(std::move(reply));
}

}  // namespace

std::string success_reply(std::string data, const Callbacks& callbacks) {
  return with_callbacks({{"status", true}, {"data", std::move(data)}}, callbacks);
}

std::string error_reply(std::string_view code, std::string_view message, const Callbacks& callbacks) {
  return with_callbacks({{"status", false}, {"code", code}, {"message", message}}, callbacks);
}

std::string parse_error_reply(std::string_view message, const Callbacks& callbacks) {
  if (message.contains("DocumentType")) return error_reply("NotSupportDocumentType", message, callbacks);
  if (message.contains("SignatureAlgorithmName"))
    return error_reply("NotSupportAlgorithm", message, callbacks);
  return error_reply("InvalidRequest", message, callbacks);
}

std::string service_error_reply(const ServiceError& error, const Callbacks& callbacks) {
  const auto* known = std::ranges::find(ERROR_CODES, error.code, &ErrorCode::ours);
  return error_reply(known != std::end(ERROR_CODES) ? known->theirs : "Exception", error.message, callbacks);
}

}  // namespace vezuz_izev::viri_legacy
