#pragma once

#include <expected>
#include <string>
#include <utility>

namespace vezuz_izev {

// A failure as every caller sees it: a lower-case snake_case code that endpoints translate, and a message for
// people.
struct ServiceError {
  std::string code;
  std::string message;

  bool operator==(const ServiceError&) const = default;
};

template <class T = void>
using Result = std::expected<T, ServiceError>;

inline ServiceError service_error(std::string code, std::string message) {
  return {std::move(code), std::move(message)};
}

// `return failure("invalid_digest", "...")` from any function that returns a Result.
inline std::unexpected<ServiceError> failure(std::string code, std::string message) {
  return std::unexpected(service_error(std::move(code), std::move(message)));
}

// Hands a failure on to the caller, whatever the two would have given: `if (!token) return pass_on(token);`.
// The error is moved out where it can be.
template <class Failed>
auto pass_on(Failed& failed) {
  return std::unexpected(std::move(failed.error()));
}

}  // namespace vezuz_izev
