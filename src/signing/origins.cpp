#include "signing/origins.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/text.hpp"
#include "foundation/url.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

constexpr std::string_view HTTPS = "https://";
constexpr std::string_view WILDCARD = "https://*.";

// A URL that says nothing but where a page comes from.
bool is_bare(const Url& url) {
  return url.path == "/" && !url.query && !url.fragment;
}

// Looks at the text itself: the parser drops a written default port.
bool names_a_port(std::string_view origin) {
  if (!origin.starts_with(HTTPS)) return false;
  origin.remove_prefix(HTTPS.size());
  return origin.substr(0, origin.find('/')).contains(':');
}

template <class Entry>
bool lists(std::span<const Entry> entries, std::string_view origin) {
  return std::ranges::any_of(entries, [&](std::string_view entry) {
    return entry == origin || origin_matches_wildcard_pattern(entry, origin);
  });
}

}  // namespace

Result<std::string> validate_origin(std::string_view origin) {
  const auto url = parse_url(origin);
  if (!url) return failure("invalid_origin", "website Origin is invalid");
  if (url->scheme != "http" && url->scheme != "https")
    return failure("invalid_origin", "website Origin must use HTTP or HTTPS");
  if (!url->username.empty() || !url->password.empty())
    return failure("invalid_origin", "website Origin is not allowed");
  return url->origin();
}

bool origin_matches_wildcard_pattern(std::string_view pattern, std::string_view origin) {
  if (!pattern.starts_with(WILDCARD)) return false;
  const auto url = parse_url(origin);
  if (!url || url->scheme != "https" || names_a_port(origin) || !is_bare(*url)) return false;

  const std::string domain = ascii_lower(pattern.substr(WILDCARD.size()));
  const std::string host = ascii_lower(url->host);
  return host.size() > domain.size() && host.ends_with(domain) &&
         host[host.size() - domain.size() - 1] == '.';
}

bool origin_is_listed(std::span<const std::string_view> entries, std::string_view origin) {
  return lists(entries, origin);
}

bool origin_is_listed(std::span<const std::string> entries, std::string_view origin) {
  return lists(entries, origin);
}

bool is_epayment247_origin(std::string_view origin) {
  if (origin_is_listed(settings::EPAYMENT247_ORIGINS, origin)) return true;
  const auto url = parse_url(origin);
  return url && (url->scheme == "http" || url->scheme == "https") && is_bare(*url) &&
         (url->host == "localhost" || url->host == "127.0.0.1" || url->host == "[::1]");
}

Result<> tax_portal_origin_allowed(std::string_view origin) {
  if (origin_is_listed(settings::TAX_PORTAL_ORIGINS, origin)) return {};
  return failure("origin_not_allowed", "Tax Public Service compatibility accepts only supported GDT origins");
}

Result<> minvoice_origin_allowed(std::string_view origin) {
  if (origin_is_listed(settings::MINVOICE_NET_ORIGINS, origin)) return {};
  return failure("origin_not_allowed",
                 "modern D-Erazado compatibility accepts only verified D-Erazado origins");
}

Result<> viri_origin_allowed(std::string_view origin) {
  if (origin_is_listed(settings::VIRI_ORIGINS, origin)) return {};
  return failure("origin_not_allowed", fmt::format("legacy VIRI endpoint accepts only {} or {} origins",
                                                   settings::VIRI_SUBDOMAINS.substr(HTTPS.size()),
                                                   settings::DAZODADAR_SUBDOMAINS.substr(HTTPS.size())));
}

}  // namespace vezuz_izev
