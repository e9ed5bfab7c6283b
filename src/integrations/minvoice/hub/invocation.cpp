#include "integrations/minvoice/hub/invocation.hpp"

#include <algorithm>
#include <ranges>

#include "foundation/json_record.hpp"
#include "foundation/text.hpp"
#include "foundation/url.hpp"

namespace vezuz_izev::minvoice {
namespace {

// `read_form` would leave the value behind in memory that it gives back.
SecretText decode_secret_form_value(std::string_view encoded) {
  std::string spaced(encoded);
  std::ranges::replace(spaced, '+', ' ');
  SecretText value = take_secret(percent_decode(take_secret(std::move(spaced)).view()));
  return is_utf8(value.view()) ? std::move(value) : take_secret(valid_utf8(value.view()));
}

std::unexpected<ServiceError> not_an_invocation() {
  return failure("invalid_json", "SignalR message is not valid JSON");
}

JsonResult<JsonArray> read_arguments(const Json& value) {
  if (!value.array()) return std::unexpected(json_type_fault(value, "a sequence"));
  return std::move(*sort_members(value).array());
}

}  // namespace

Result<HubInvocation> parse_hub_invocation(SecretText text) {
  auto message = SecretJson::parse(std::move(text));
  if (!message) return not_an_invocation();

  const auto read_text = [&](const Json& value) { return json_text(*parse_json(message->source(value))); };
  const auto read_id = [&](const Json& value) -> JsonResult<std::string> {
    return value.text() ? read_text(value) : write_sorted_json(*parse_json(message->source(value)));
  };
  JsonRecord record(message->shape(), "InvocationWire", {.takes_arrays = true});
  std::string hub = record.required("H", read_text);
  std::string method = record.required("M", read_text);
  JsonArray arguments = record.defaulted("A", read_arguments);
  auto id = record.finish(record.optional("I", read_id));
  if (!id) return not_an_invocation();
  return HubInvocation{std::move(*message), std::move(hub), std::move(method), std::move(arguments),
                       std::move(*id)};
}

Result<HubInvocation> read_signalr_data_field(std::string_view form) {
  if (!is_utf8(form)) return failure("invalid_request", "SignalR request body is not UTF-8");
  if (form.size() > HUB_MESSAGE_LIMIT)
    return failure("request_too_large", "D-Erazado SignalR body is too large");

  for (const auto piece : std::views::split(form, '&')) {
    const std::string_view field(piece.begin(), piece.end());
    const std::string_view name = field.substr(0, field.find('='));
    if (percent_decode(name) == "data")
      return parse_hub_invocation(
          decode_secret_form_value(field.substr(std::min(name.size() + 1, field.size()))));
  }
  return failure("invalid_request", "missing SignalR data field");
}

std::string hub_ack(const std::optional<std::string>& invocation_id) {
  return invocation_id ? write_json(JsonObject{{"I", *invocation_id}}) : "{}";
}

}  // namespace vezuz_izev::minvoice
