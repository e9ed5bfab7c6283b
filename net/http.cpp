#include "net/http.hpp"

#include <algorithm>

#include "foundation/text.hpp"
#include "foundation/url.hpp"

namespace vezuz_izev {
namespace {

std::string decode_form_text(std::string_view encoded) {
  std::string text(encoded);
  std::ranges::replace(text, '+', ' ');
  return valid_utf8(percent_decode(text));
}

}  // namespace

std::optional<std::string_view> HttpHeaders::first(std::string_view name) const {
  for (const Line& line : lines_)
    if (equal_ignoring_ascii_case(line.name, name)) return line.value;
  return std::nullopt;
}

std::size_t HttpHeaders::count(std::string_view name) const {
  return std::ranges::count_if(lines_,
                               [&](const Line& line) { return equal_ignoring_ascii_case(line.name, name); });
}

std::vector<std::string_view> HttpHeaders::all(std::string_view name) const {
  std::vector<std::string_view> values;
  for (const Line& line : lines_)
    if (equal_ignoring_ascii_case(line.name, name)) values.push_back(line.value);
  return values;
}

void HttpHeaders::set(std::string_view name, std::string value) {
  std::erase_if(lines_, [&](const Line& line) { return equal_ignoring_ascii_case(line.name, name); });
  add(std::string(name), std::move(value));
}

bool is_visible_ascii(std::string_view value) {
  return std::ranges::all_of(value, [](char byte) { return byte == '\t' || (byte >= 0x20 && byte <= 0x7E); });
}

HttpResponse json_response(unsigned status, std::string json) {
  return {.status = status, .headers = {{"content-type", "application/json"}}, .body = std::move(json)};
}

HttpResponse text_response(unsigned status, std::string text) {
  return {
      .status = status, .headers = {{"content-type", "text/plain; charset=utf-8"}}, .body = std::move(text)};
}

std::vector<std::pair<std::string, std::string>> read_form(std::string_view encoded) {
  std::vector<std::pair<std::string, std::string>> pairs;
  // A query is read on a worker, where a hundred thousand names would hold up every other connection.
  constexpr int MOST_PIECES = 1000;
  for (int pieces = 0; pieces < MOST_PIECES && !encoded.empty(); ++pieces) {
    const std::string_view piece = encoded.substr(0, encoded.find('&'));
    encoded.remove_prefix(std::min(piece.size() + 1, encoded.size()));
    if (piece.empty()) continue;
    const std::size_t equals = std::min(piece.find('='), piece.size());
    pairs.emplace_back(decode_form_text(piece.substr(0, equals)),
                       decode_form_text(piece.substr(std::min(equals + 1, piece.size()))));
  }
  return pairs;
}

}  // namespace vezuz_izev
