#pragma once

#include <string_view>

#include "foundation/result.hpp"

namespace vezuz_izev::efy_com_vn {

// "2024-05-02 08:30:00", read leniently: leading zeros may be missing, and any white space, or none, may
// stand before each number. The day must exist; a leap second may.
Result<> check_date_sign(std::string_view text);

}  // namespace vezuz_izev::efy_com_vn
