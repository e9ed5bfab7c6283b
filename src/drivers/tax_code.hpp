#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vezuz_izev {

// The tax code behind a marker such as "MST:" in a certificate's subject: "0101234567", "0101234567001" or
// "0101234567-001".
std::optional<std::string> extract_tax_code(std::string_view subject);

}  // namespace vezuz_izev
