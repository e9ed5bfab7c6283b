#pragma once

#include <span>
#include <string>
#include <string_view>

#include "foundation/result.hpp"

// Who asks. Origins are stored, compared and shown in one form only: "https://example.com:8443".
namespace vezuz_izev {

// The canonical form of a website's Origin; path, query and fragment are dropped.
Result<std::string> validate_origin(std::string_view origin);

// "https://*.example.com" covers https origins of strict subdomains, without a port. Any other pattern covers
// nothing.
bool origin_matches_wildcard_pattern(std::string_view pattern, std::string_view origin);

// True when one of the entries is the origin itself or a wildcard pattern that covers it.
bool origin_is_listed(std::span<const std::string_view> entries, std::string_view origin);
bool origin_is_listed(std::span<const std::string> entries, std::string_view origin);

// EPayment247's websites, and http or https on this machine on any port.
bool is_epayment247_origin(std::string_view origin);

Result<> tax_portal_origin_allowed(std::string_view origin);
Result<> viri_origin_allowed(std::string_view origin);
Result<> minvoice_origin_allowed(std::string_view origin);

}  // namespace vezuz_izev
