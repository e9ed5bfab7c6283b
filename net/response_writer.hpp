#pragma once

#include "net/byte_stream.hpp"

namespace vezuz_izev {

struct ResponseForm {
  bool without_body = false;  // for HEAD: the length stays
  bool keeps_alive = true;
  unsigned version = 11;
};

Task<error_code> write_response(ByteStream& stream, const HttpResponse& response, ResponseForm form);
Task<error_code> write_continue(ByteStream& stream);  // "100 Continue"

std::string reason_phrase(unsigned status);  // empty when there is none

}  // namespace vezuz_izev
