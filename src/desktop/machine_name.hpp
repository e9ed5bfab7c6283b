#pragma once

#include <string>

namespace vezuz_izev {

// This machine as people and paired machines see it: "office-pc · Linux".
std::string machine_display_name();

}  // namespace vezuz_izev
