#include "integrations/minvoice/client/api_session.hpp"

#include <fmt/ranges.h>

#include <ranges>

#include "foundation/text.hpp"
#include "integrations/minvoice/log.hpp"
#include "settings/settings.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::string_view MINVOICE_DEFAULT_USER_AGENT = "VezuzIzev-MInvoice/1";
constexpr std::string_view TENANT_COOKIE = "__tenant";
constexpr std::string_view VERIFICATION_COOKIE = "xsrf-token";
constexpr auto CONNECT_LIMIT = std::chrono::seconds(15);
constexpr auto REQUEST_LIMIT = std::chrono::seconds(90);
constexpr std::size_t DETAIL_CHARACTERS = 1024;

// For schemes whose URLs we do not read: "file:///api/app/" and "mailto:a" have none.
bool names_host(std::string_view url) {
  const std::size_t mark = url.find("://");
  const std::string_view rest = mark == url.npos ? "" : url.substr(mark + 3);
  return !rest.empty() && !std::string_view("/\\?#").contains(rest.front());
}

bool is_allowed(const Url& url) {
  const bool is_plain = url.scheme == "https" && !url.port && url.username.empty() && url.password.empty() &&
                        !url.query && !url.fragment && url.path.ends_with("/app/");
  return is_plain && (std::ranges::count(settings::MINVOICE_API_HOSTS, url.host) != 0 ||
                      origin_is_listed(settings::MINVOICE_API_PARENT_DOMAINS, url.origin()));
}

std::string_view usable_user_agent(std::string_view given) {
  const auto breaks_header = [](unsigned char byte) { return (byte < 0x20 && byte != '\t') || byte == 0x7F; };
  given = trim(given);
  return std::ranges::any_of(given, breaks_header) ? MINVOICE_DEFAULT_USER_AGENT : given;
}

struct Cookie {
  std::string_view name;
  std::string_view value;
};

std::optional<Cookie> read_cookie(std::string_view text) {
  const std::size_t equals = text.find('=');
  if (equals == text.npos) return std::nullopt;
  return Cookie{trim(text.substr(0, equals)), trim(text.substr(equals + 1))};
}

std::optional<Cookie> find_tenant_cookie(std::string_view cookies) {
  for (const auto piece : std::views::split(cookies, ';')) {
    const auto cookie = read_cookie({piece.begin(), piece.end()});
    if (cookie && equal_ignoring_ascii_case(cookie->name, TENANT_COOKIE)) return cookie;
  }
  return std::nullopt;
}

Result<Url> build_api_url(const Url& base, std::string_view route) {
  auto url = join_url(base, route);
  if (!url) return failure("invalid_api_url", "could not construct API URL");
  if (url->origin() != base.origin())
    return failure("api_host_not_allowed", "D-Erazado API URL crossed the allowlisted origin");
  return std::move(*url);
}

}  // namespace

Result<MinvoiceApiSession> MinvoiceApiSession::validate_link_api(const BrowserInfo& browser) {
  auto url = parse_url(browser.link_api);
  if (!url) return failure("invalid_api_url", "LinkApi is not a valid URL");
  if (!url->has_web_scheme() && !names_host(browser.link_api))
    return failure("invalid_api_url", "LinkApi host is missing");
  if (!is_allowed(*url))
    return failure("api_host_not_allowed", "LinkApi must be an allowlisted D-Erazado HTTPS /app/ endpoint");
  return MinvoiceApiSession(std::move(*url), browser);
}

MinvoiceApiSession::MinvoiceApiSession(Url link_api, const BrowserInfo& browser)
    : link_api_(std::move(link_api)),
      api_root_(link_api_),
      user_agent_(usable_user_agent(browser.user_agent)) {
  api_root_.path.erase(api_root_.path.rfind("app/"));
  if (const auto tenant = find_tenant_cookie(browser.cookie.view()))
    cookies_.emplace(tenant->name, tenant->value);
}

Result<OutgoingRequest> MinvoiceApiSession::request(std::string method, std::string_view route,
                                                    ApiBase base) const {
  const auto url = build_api_url(base == ApiBase::link_api ? link_api_ : api_root_, route);
  if (!url) return pass_on(url);

  HttpHeaders headers{{"User-Agent", user_agent_}};
  std::vector<std::string> cookies;
  for (const auto& [name, value] : cookies_) cookies.push_back(fmt::format("{}={}", name, value));
  if (!cookies.empty()) headers.add("Cookie", fmt::to_string(fmt::join(cookies, "; ")));
  if (request_verification_token_) headers.add("RequestVerificationToken", *request_verification_token_);
  return OutgoingRequest{.method = std::move(method),
                         .url = url->text(),
                         .headers = std::move(headers),
                         .connect_limit = CONNECT_LIMIT,
                         .total_limit = REQUEST_LIMIT,
                         .connection = connection_};
}

Result<> MinvoiceApiSession::absorb_set_cookies(const HttpHeaders& headers) {
  for (const std::string_view header : headers.all("set-cookie")) {
    if (!is_visible_ascii(header))
      return failure("invalid_api_response", "D-Erazado returned an invalid cookie");
    const auto cookie = read_cookie(header.substr(0, header.find(';')));
    // Whose invoices are signed is the page's choice, not the server's.
    if (!cookie || cookie->name.empty() || equal_ignoring_ascii_case(cookie->name, TENANT_COOKIE)) continue;
    if (equal_ignoring_ascii_case(cookie->name, VERIFICATION_COOKIE))
      request_verification_token_ = cookie->value;
    cookies_[std::string(cookie->name)] = cookie->value;
  }
  return {};
}

Result<> check_api_response_status(const IncomingResponse& response, std::string_view context) {
  if (response.succeeded()) return {};
  const std::string detail = printable(response.body);
  return failure("api_request_failed",
                 fmt::format("{} (HTTP {}){}{}", context, response.status_text(), detail.empty() ? "" : ": ",
                             shorten(detail, DETAIL_CHARACTERS)));
}

}  // namespace vezuz_izev::minvoice
