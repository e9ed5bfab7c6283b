#include "integrations/minvoice/jobs/requests.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/encoding.hpp"
#include "foundation/json_record.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr JsonRecordRules OBJECT_OR_ARRAY{.takes_arrays = true};

// Reads the values of one message.
class Reader {
 public:
  explicit Reader(const SecretJson& message) : message_(message) {}

  JsonResult<CommandEnvelope> envelope(const Json& value) const {
    JsonRecord record(value, "CommandEnvelope", OBJECT_OR_ARRAY);
    return record.finish(CommandEnvelope{
        .browser_info = record.required("BrowserInfo", by(&Reader::browser_info)),
        .plug_command = record.required("PlugCommand", by(&Reader::plug_command)),
    });
  }

  JsonResult<Payload> payload(const Json& value) const {
    JsonRecord record(value, "Payload", OBJECT_OR_ARRAY);
    return record.finish(Payload{
        .mst = record.optional({"mst", "MST"}, by(&Reader::text)),
        .username = record.optional({"username", "UserName", "USERNAME"}, by(&Reader::text)),
        .account = record.optional({"account", "Account", "ACCOUNT"}, by(&Reader::text)),
    });
  }

 private:
  template <class T>
  using Read = JsonResult<T> (Reader::*)(const Json&) const;

  template <class T>
  std::function<JsonResult<T>(const Json&)> by(Read<T> read) const {
    return std::bind_front(read, this);
  }

  JsonResult<BrowserInfo> browser_info(const Json& value) const {
    JsonRecord record(value, "BrowserInfo", OBJECT_OR_ARRAY);
    return record.finish(BrowserInfo{
        .cookie = record.defaulted("Cookie", by(&Reader::secret)),
        .user_agent = record.defaulted("UserAgent", by(&Reader::text)),
        .link_api = record.required("LinkApi", by(&Reader::text)),
        .user_name = record.defaulted("UserName", by(&Reader::secret)),
        .password = record.defaulted("Pass", by(&Reader::secret)),
    });
  }

  // As an array it may end after any member, so none of them is `optional`.
  JsonResult<PlugCommand> plug_command(const Json& value) const {
    JsonRecord record(value, "PlugCommand", OBJECT_OR_ARRAY);
    return record.finish(PlugCommand{
        .command_name = record.required("CommandName", by(&Reader::text)),
        .invoice_ids = record.defaulted("InvoiceIdArray", json_list(by(&Reader::text))),
        .id = record.defaulted("Id", by(&Reader::text_or_null)),
        .serial_number = record.defaulted("SerialNumber", by(&Reader::text_or_null)),
        .tax_code = record.defaulted({"TaxCode", "taxCode"}, by(&Reader::text_or_null)),
    });
  }

  JsonResult<SecretText> secret(const Json& value) const {
    if (!value.text()) return std::unexpected(json_type_fault(value, "a string"));
    return message_.text(value);
  }

  JsonResult<std::string> text(const Json& value) const {
    auto found = secret(value);
    if (!found) return pass_on(found);
    return std::string(found->view());
  }

  JsonResult<std::optional<std::string>> text_or_null(const Json& value) const {
    if (value.is_null()) return std::nullopt;
    return text(value);
  }

  const SecretJson& message_;
};

template <class Record>
std::optional<Record> decode(JsonResult<Record> (Reader::*read)(const Json&) const, const SecretJson& message,
                             const Json& argument) {
  const auto inner = argument.text() ? SecretJson::parse(message.text(argument)) : std::nullopt;
  auto record = inner ? (Reader(*inner).*read)(inner->shape()) : (Reader(message).*read)(argument);
  if (!record) return std::nullopt;
  return std::move(*record);
}

bool is_plain_identifier(std::string_view id) {
  const auto is_plain = [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || std::string_view("-._").contains(c);
  };
  return !id.empty() && id.size() <= 64 && std::ranges::all_of(id, is_plain);
}

}  // namespace

std::optional<CommandEnvelope> decode_command_envelope(const SecretJson& message, const Json& argument) {
  return decode(&Reader::envelope, message, argument);
}

std::optional<Payload> decode_payload(const SecretJson& message, const Json& argument) {
  return decode(&Reader::payload, message, argument);
}

Result<> check_browser_info_size(const BrowserInfo& browser) {
  if (browser.cookie.size() <= 65536 && browser.user_agent.size() <= 1024 &&
      browser.link_api.size() <= 2048 && browser.user_name.size() <= 512 && browser.password.size() <= 4096)
    return {};
  return failure("invalid_request", "D-Erazado browser information exceeds the supported size");
}

std::string build_client_request_id(std::string_view prefix, const HubCall& call) {
  const auto& id = call.invocation.invocation_id;
  if (id && is_plain_identifier(*id)) return fmt::format("{}:{}:{}", prefix, call.numbering, *id);
  return fmt::format("{}:{}", prefix, new_uuid());
}

std::string addressed_name(const HubCall& call) {
  return call.invocation.hub + "." + call.invocation.method;
}

}  // namespace vezuz_izev::minvoice
