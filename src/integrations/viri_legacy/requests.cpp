#include "integrations/viri_legacy/requests.hpp"

#include <fmt/format.h>

#include "foundation/result.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::viri_legacy {
namespace {

constexpr std::size_t MOST_HASHES = 256;

template <class T>
using Read = std::expected<T, std::string>;

std::unexpected<std::string> missing(std::string_view key) {
  return std::unexpected(fmt::format("missing required field {}", key));
}

std::unexpected<std::string> invalid(std::string_view key, std::string_view reason) {
  return std::unexpected(fmt::format("invalid field {}: {}", key, reason));
}

Read<std::string> read_text(const Json& request, std::string_view key) {
  const Json* value = request.find(key);
  if (value == nullptr) return missing(key);
  if (value->text() == nullptr) return invalid(key, "must be a string");
  return *value->text();
}

Read<std::vector<std::string>> read_hashes(const Json& request, std::string_view key) {
  const Json* value = request.find(key);
  if (value == nullptr) return missing(key);
  const JsonArray* list = value->array();
  if (list == nullptr) return invalid(key, "must be an array of strings");
  if (list->empty() || list->size() > MOST_HASHES)
    return invalid(key, "must contain between 1 and 256 hashes");
  std::vector<std::string> hashes;
  for (const Json& hash : *list) {
    if (hash.text() == nullptr) return invalid(key, "must contain only strings");
    hashes.push_back(*hash.text());
  }
  return hashes;
}

Read<void> check_document_type(const Json& request, std::string_view key) {
  const Json* value = request.find(key);
  if (value == nullptr) return missing(key);
  const auto type = value->integer<std::uint64_t>();
  if (!type) return invalid(key, "must be the integer 1");
  if (*type != 1) return invalid(key, "only SignHash DocumentType 1 is supported");
  return {};
}

Read<void> check_algorithm(const Json& request, std::string_view key) {
  const Json* value = request.find(key);
  if (value == nullptr) return {};
  const std::string* name = value->text();
  if (name == nullptr || (*name != "SHA256" && *name != "SHA-256"))
    return invalid(key, "must be SHA256 or SHA-256");
  return {};
}

Read<Action> parse_sign_hash_args(const Json& request) {
  auto serial = read_text(request, "CurrentSerialNumber");
  if (!serial) return pass_on(serial);
  if (trim(*serial).empty()) return std::unexpected("CurrentSerialNumber must not be empty");
  auto hashes = read_hashes(request, "HashToSigns");
  if (!hashes) return pass_on(hashes);
  if (auto known = check_document_type(request, "DocumentType"); !known) return pass_on(known);
  if (auto known = check_algorithm(request, "SignatureAlgorithmName"); !known) return pass_on(known);
  return SignHash{std::move(*serial), std::move(*hashes)};
}

Read<Action> read_action(const Json& request) {
  auto name = read_text(request, "action");
  if (!name) return pass_on(name);
  if (*name == "GetRawVersion" || *name == "GetVersionNumber") return GetVersion{};
  if (*name == "GetCertInfo" || *name == "GetCertificateInfo") return GetCertificate{};
  if (*name == "SignHash") return parse_sign_hash_args(request);
  return std::unexpected("unsupported action: " + *name);
}

std::optional<Json> read_callback(const Json& request, std::string_view key) {
  const Json* value = request.find(key);
  if (value == nullptr) return std::nullopt;
  return sort_members(*value);
}

}  // namespace

Request parse_viri_request(std::string_view text) {
  const auto request = parse_json(text);
  if (!request) return {std::unexpected("request is not valid JSON: " + request.error().with_place(text))};
  if (request->object() == nullptr) return {std::unexpected("request must be a JSON object")};
  return {read_action(*request),
          {read_callback(*request, "jsCallBackFn"), read_callback(*request, "jsObject")}};
}

}  // namespace vezuz_izev::viri_legacy
