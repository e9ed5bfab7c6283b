#pragma once

#include "dialect/dialect.hpp"

namespace vezuz_izev::vnpt {

// The command's reply, "*" and the page's callback; silence for what is no command.
Task<Reply> answer(PageSession& page, std::string text);

}  // namespace vezuz_izev::vnpt
