#include "integrations/vnpt/replies.hpp"

#include <algorithm>

#include "foundation/json.hpp"

namespace vezuz_izev::vnpt {
namespace {

struct ErrorNumber {
  std::string_view code;
  int number;
};

constexpr int GENERAL_FAILURE = 5;

constexpr ErrorNumber ERROR_NUMBERS[] = {
    {INVALID_INPUT, 1},
    {"ambiguous_certificate", 2},
    {"certificate_unavailable", 2},
    {"invalid_certificate_serial", 2},
    {"certificate_serial_not_found", 2},
    {"certificate_selection_required", 2},
    {"pin_blocked", 3},
    {"pin_incorrect", 3},
    {"pin_retries_low", 3},
    {OPTIONS_REQUIRED, 6},
    {"token_not_found", 8},
    {"request_cancelled", 11},
    {"website_not_paired", 11},
    {"certificate_selection_rejected", 11},
};

int map_vnpt_error_code(std::string_view code) {
  const auto* known = std::ranges::find(ERROR_NUMBERS, code, &ErrorNumber::code);
  return known != std::end(ERROR_NUMBERS) ? known->number : GENERAL_FAILURE;
}

// Member by member, so that a document is moved and not copied.
JsonObject reply_object(Result<std::string> data) {
  JsonObject reply;
  reply.add("code", data ? 0 : map_vnpt_error_code(data.error().code));
  reply.add("data", data ? std::move(*data) : "");
  reply.add("error", data ? "" : std::move(data.error().message));
  return reply;
}

}  // namespace

std::string vnpt_reply(Result<std::string> data) {
  return write_json(reply_object(std::move(data)));
}

std::string advanced_item_reply(Result<std::string> data, std::string_view serial, std::string_view type) {
  JsonObject reply = reply_object(std::move(data));
  reply.add("serial", serial);
  reply.add("type", type);
  return write_json(std::move(reply));
}

}  // namespace vezuz_izev::vnpt
