#pragma once

#include <filesystem>

#include "foundation/bytes.hpp"
#include "foundation/result.hpp"
#include "integrations/epayment247/requests.hpp"

namespace vezuz_izev::epayment247 {

// Codes of this dialect's own refusals, beside the service's. Any other code is the general failure.
inline constexpr const char* BAD_INPUT = "epayment247_bad_input";
inline constexpr const char* UNUSABLE_CERTIFICATE = "epayment247_unusable_certificate";
inline constexpr const char* SIGNING_FAILED = "epayment247_signing_failed";
inline constexpr const char* UNSUPPORTED_ITEM = "epayment247_unsupported_item";

struct EpaymentItemResult {
  std::int32_t index = 0;
  ItemKind kind = ItemKind::txt;
  Result<Bytes> data;  // the CMS structure, or the signed document
};

// An array with one entry for each item, as JSON in a string. Only a signed item names the transaction.
std::string results_list(std::vector<EpaymentItemResult> results, std::string_view transaction_id);

std::string file_record(const std::filesystem::path& path, std::string_view content);

}  // namespace vezuz_izev::epayment247
