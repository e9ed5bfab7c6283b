#pragma once

#include "foundation/json.hpp"
#include "foundation/secret.hpp"

namespace vezuz_izev {

// For a text that had to arrive in an ordinary string, which is wiped.
inline SecretText take_secret(std::string&& text) {
  SecretText secret = SecretText::copy_of(text);
  wipe(std::span(text));
  return secret;
}

// A JSON text that may hold a password. Ordinary values would leave copies of it in memory that was given
// back, so the texts stay in the source until somebody asks for one.
class SecretJson {
 public:
  static std::optional<SecretJson> parse(SecretText source);  // by the strict rules of `parse_json`

  // The value with all its texts empty. Names of members are not hidden.
  const Json& shape() const { return shape_; }

  // Of a value of the shape, or a copy of one: what a text says, and any value as it is written.
  SecretText text(const Json& value) const;
  std::string_view source(const Json& value) const {
    return source_.view().substr(value.begin, value.end - value.begin);
  }

 private:
  SecretJson(SecretText source, Json shape) : source_(std::move(source)), shape_(std::move(shape)) {}

  SecretText source_;
  Json shape_;
};

}  // namespace vezuz_izev
