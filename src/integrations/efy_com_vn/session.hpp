#pragma once

#include "dialect/dialect.hpp"

// Every frame gets exactly one reply.
namespace vezuz_izev::efy_com_vn {

Task<Reply> answer(PageSession& page, std::string text);

Reply refuse_binary(PageSession& page, std::string_view frame);
Reply refuse_as_busy(PageSession& page, std::string_view frame);

}  // namespace vezuz_izev::efy_com_vn
