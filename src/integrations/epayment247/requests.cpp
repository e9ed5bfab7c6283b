#include "integrations/epayment247/requests.hpp"

#include "foundation/json.hpp"
#include "foundation/text.hpp"

// Read by hand and not as records: here the last of a repeated name counts.
namespace vezuz_izev::epayment247 {
namespace {

// Every signed item repeats the transaction and its reference, and the software key waits for nobody: long
// ones beside many items would take minutes, and make a reply of gigabytes.
constexpr std::size_t MOST_REPEATED_BYTES = 1 << 20;

std::optional<std::string> text_of(const Json& object, std::string_view name) {
  const Json* member = object.find(name);
  return member && member->text() ? std::optional(*member->text()) : std::nullopt;
}

std::optional<std::int64_t> integer_of(const Json& object, std::string_view name) {
  const Json* member = object.find(name);
  return member ? member->integer<std::int64_t>() : std::nullopt;
}

std::optional<EpaymentDataItem> parse_epayment247_item(const Json& value) {
  const std::string type = ascii_lower(text_of(value, "type").value_or(""));
  auto input = text_of(value, "input");
  const auto index = integer_of(value, "index");
  if ((type != "txt" && type != "xml") || !input || !index) return std::nullopt;
  // The plug-in keeps the low 32 bits of an index.
  return EpaymentDataItem{static_cast<std::int32_t>(*index), type == "txt" ? ItemKind::txt : ItemKind::xml,
                          std::move(*input)};
}

// Empty when one of them is unusable.
std::vector<EpaymentDataItem> parse_epayment247_items(const Json& request) {
  const Json* data = request.find("data");
  if (!data || !data->array()) return {};
  std::vector<EpaymentDataItem> items;
  for (const Json& value : *data->array()) {
    auto item = parse_epayment247_item(value);
    if (!item) return {};
    items.push_back(std::move(*item));
  }
  return items;
}

}  // namespace

std::optional<EpaymentRequest> parse_epayment247_request(std::string_view text) {
  const auto value = parse_json(text);
  if (!value) return std::nullopt;
  const auto id = integer_of(*value, "id");
  auto callback = text_of(*value, "callback");
  if (!id || !callback || *id < 0 || *id > std::to_underlying(Function::sign_xml)) return std::nullopt;

  EpaymentRequest request{.function = static_cast<Function>(*id), .callback = std::move(*callback)};
  if (request.function != Function::sign_data && request.function != Function::sign_xml) return request;
  request.serial = text_of(*value, "serial").value_or("");
  if (request.function == Function::sign_xml) request.uri = text_of(*value, "uri").value_or("");
  request.transaction_id = text_of(*value, "transacionid").value_or("");  // so the pages spell it
  request.items = parse_epayment247_items(*value);
  if (request.items.empty()) return std::nullopt;
  const std::size_t repeated = request.transaction_id.size() + request.uri.size();
  if (repeated * request.items.size() > MOST_REPEATED_BYTES) return std::nullopt;
  return request;
}

}  // namespace vezuz_izev::epayment247
