#pragma once

#include "foundation/json.hpp"
#include "foundation/result.hpp"
#include "net/http.hpp"

// A request's body as a JSON record, for routes that have an oversized body handed over. Every failure is
// "invalid_json", and says what is wrong and where.
namespace vezuz_izev {

// The content type must be "application/json" or "application/...+json".
Result<Json> parse_json_body(const HttpRequest& request);

ServiceError json_body_error(const JsonFault& fault, std::string_view body);

// `read` is a reader as in `json_record.hpp`.
template <class Read, class Record = typename std::invoke_result_t<Read, const Json&>::value_type>
Result<Record> read_json_body(const HttpRequest& request, Read read) {
  auto value = parse_json_body(request);
  if (!value) return pass_on(value);
  auto record = read(*value);
  if (!record) return std::unexpected(json_body_error(record.error(), request.body));
  return std::move(*record);
}

}  // namespace vezuz_izev
