#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vezuz_izev::epayment247 {

// By the numbers that pages send.
enum class Function { information = 0, certificate = 1, sign_data = 2, choose_file = 3, sign_xml = 4 };

enum class ItemKind { txt, xml };

struct EpaymentDataItem {
  std::int32_t index = 0;  // the page's own name for it
  ItemKind kind = ItemKind::txt;
  std::string input;  // Base64, if the page is right
};

struct EpaymentRequest {
  Function function = Function::information;
  std::string callback;

  // Of the two functions that sign.
  std::string serial;  // blank: any
  std::string uri;     // of `sign_xml` alone
  std::string transaction_id;
  std::vector<EpaymentDataItem> items;  // at least one
};

// Nothing when the request or one of its items is unusable. The page is never told why.
std::optional<EpaymentRequest> parse_epayment247_request(std::string_view text);

}  // namespace vezuz_izev::epayment247
