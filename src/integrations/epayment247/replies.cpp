#include "integrations/epayment247/replies.hpp"

#include <algorithm>

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"

// Members are added one by one, so that a document is moved and not copied.
namespace vezuz_izev::epayment247 {
namespace {

struct ItemCode {
  std::string_view code;
  int number;
};

// Also for a wrong PIN: the plug-in has no number for it.
constexpr int GENERAL_FAILURE = 6;

constexpr ItemCode ITEM_CODES[] = {
    {BAD_INPUT, 1},
    {"invalid_digest", 1},
    {"invalid_certificate_serial", 1},
    {UNUSABLE_CERTIFICATE, 2},
    {"token_not_found", 2},
    {"certificate_serial_not_found", 2},
    {SIGNING_FAILED, 3},
    {"legacy_key_error", 3},
    {"legacy_signing_failed", 3},
    {"signing_rejected", 3},
    {"certificate_selection_rejected", 3},
    {"pin_blocked", 4},
    {"pin_required", 4},
    {"pin_not_found", 4},
    {"certificate_mismatch", 5},
    {UNSUPPORTED_ITEM, 7},
};

int map_epayment247_error(std::string_view code) {
  const auto* known = std::ranges::find(ITEM_CODES, code, &ItemCode::code);
  return known != std::end(ITEM_CODES) ? known->number : GENERAL_FAILURE;
}

JsonObject entry_of(EpaymentItemResult result, std::string_view transaction_id) {
  JsonObject entry;
  entry.add("code", result.data ? 0 : map_epayment247_error(result.data.error().code));
  entry.add("data", result.data ? base64(*result.data) : "");
  entry.add("error", result.data ? "" : result.data.error().message);
  entry.add("index", result.index);
  if (result.data) entry.add("transactionid", transaction_id);
  entry.add("type", result.kind == ItemKind::txt ? "txt" : "xml");
  return entry;
}

}  // namespace

std::string results_list(std::vector<EpaymentItemResult> results, std::string_view transaction_id) {
  JsonArray entries;
  for (EpaymentItemResult& result : results) {
    const Json entry = entry_of(std::move(result), transaction_id);
    entries.emplace_back(write_json(entry));
  }
  return write_json(std::move(entries));
}

std::string file_record(const std::filesystem::path& path, std::string_view content) {
  JsonObject record;
  record.add("base64", base64(as_bytes(content)));
  record.add("path", valid_utf8(path.native()));
  return write_json(std::move(record));
}

}  // namespace vezuz_izev::epayment247
