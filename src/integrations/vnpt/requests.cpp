#include "integrations/vnpt/requests.hpp"

#include <algorithm>

#include "foundation/json_record.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::vnpt {
namespace {

constexpr std::size_t MOST_ARGUMENTS = 5;

// An argument that was left off reads like an empty one; so there are always enough.
using Arguments = std::vector<std::string>;

bool is_blank(std::string_view argument) {
  return trim(argument).empty();
}

bool is_true(std::string_view argument) {
  const std::string_view word = trim(argument);
  return word == "1" || word == "true" || word == "TRUE" || word == "True";
}

bool are_options(std::string_view argument) {
  return is_blank(argument) || parse_json(trim(argument)).has_value();
}

JsonResult<ListItem> read_advanced_item(const Json& value) {
  JsonRecord record(value, "AdvancedItem", {.takes_arrays = true});
  ListItem item;
  item.data = record.required("data", json_text);
  item.type = ascii_lower(trim(record.required("type", json_text)));
  record.optional("sigOptions", json_value);
  return record.finish(std::move(item));
}

// An argument that is a JSON array in a text.
template <class Item>
std::optional<std::vector<Item>> read_items(std::string_view argument,
                                            JsonResult<Item> (*read)(const Json&)) {
  const auto list = parse_json(argument);
  if (!list) return std::nullopt;
  auto items = json_list(read)(*list);
  if (!items) return std::nullopt;
  return std::move(*items);
}

template <class Plain>
std::optional<Command> without_arguments(Arguments&) {
  return Plain{};
}

std::optional<Command> certificate_object(Arguments& arguments) {
  return CertificateObject{std::move(arguments[1])};
}

std::optional<Command> hash_signature(Arguments& arguments) {
  if (is_blank(arguments[0])) return std::nullopt;
  return HashSignature{std::move(arguments[0])};
}

template <bool IS_MULTI>
std::optional<Command> pdf_signature(Arguments& arguments) {
  if (is_blank(arguments[0]) || !are_options(arguments[1])) return std::nullopt;
  return PdfSignature{std::move(arguments[0]), IS_MULTI, !is_blank(arguments[1])};
}

std::optional<Command> batch_signature(Arguments& arguments) {
  auto items = read_items(arguments[0], json_text);
  if (!items || is_blank(arguments[1]) || !are_options(arguments[4])) return std::nullopt;
  ListSignature batch{.serial = std::move(arguments[2]), .batch_type = ascii_lower(trim(arguments[1]))};
  for (std::string& item : *items) batch.items.push_back({.data = std::move(item)});
  return batch;
}

std::optional<Command> advanced_signature(Arguments& arguments) {
  auto items = read_items(arguments[0], read_advanced_item);
  if (!items) return std::nullopt;
  return ListSignature{.items = std::move(*items),
                       .serial = std::move(arguments[1]),
                       .is_advanced = true,
                       .pkcs11_requested = is_true(arguments[3])};
}

struct Function {
  std::uint32_t id;
  std::optional<Command> (*read)(Arguments& arguments);
};

constexpr Function FUNCTIONS[] = {
    {0, certificate_object},
    {2, pdf_signature<false>},
    {5, without_arguments<FileContent>},
    {7, without_arguments<Acknowledge>},
    {8, batch_signature},
    {9, hash_signature},
    {10, advanced_signature},
    {11, without_arguments<Version>},
    {12, pdf_signature<true>},
    {13, without_arguments<Acknowledge>},
    {23, without_arguments<Acknowledge>},
    {34, without_arguments<TokenReady>},
    {35, without_arguments<Acknowledge>},
    {36, without_arguments<Acknowledge>},
    {37, without_arguments<Acknowledge>},
    {39, without_arguments<SystemInfo>},
    {40, without_arguments<Acknowledge>},
    {45, without_arguments<CertificateList>},
};

struct Envelope {
  std::uint32_t function_id = 0;
  std::string callback;
  Arguments arguments;
};

JsonResult<std::string> text_or_null(const Json& value) {
  return value.is_null() ? "" : json_text(value);
}

JsonResult<Envelope> read_envelope(std::string_view text) {
  auto value = parse_json(text);
  if (!value) return pass_on(value);
  JsonRecord record(*value, "Envelope", {.takes_arrays = true});
  Envelope envelope;
  envelope.function_id = record.required("functionID", json_integer<std::uint32_t>);
  envelope.callback = record.required("funcCallback", json_text);
  envelope.arguments = record.defaulted("args", json_list(json_text));
  record.defaulted("domain", text_or_null);
  return record.finish(std::move(envelope));
}

}  // namespace

std::optional<Request> parse_vnpt_request(std::string_view text) {
  auto envelope = read_envelope(text);
  if (!envelope) return std::nullopt;
  std::string callback = is_blank(envelope->callback) ? "callbackDefault" : std::move(envelope->callback);

  const auto* function = std::ranges::find(FUNCTIONS, envelope->function_id, &Function::id);
  if (function == std::end(FUNCTIONS))
    return Request{UnsupportedFunction{envelope->function_id}, std::move(callback)};
  envelope->arguments.resize(MOST_ARGUMENTS);
  auto command = function->read(envelope->arguments);
  if (!command) return std::nullopt;
  return Request{std::move(*command), std::move(callback)};
}

}  // namespace vezuz_izev::vnpt
