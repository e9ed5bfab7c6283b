#include "integrations/minvoice/client/login.hpp"

#include "foundation/secret_json.hpp"
#include "foundation/text.hpp"
#include "integrations/minvoice/log.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr auto RETRY_PAUSE = Milliseconds(250);

constexpr std::pair<std::string_view, std::string_view> FAILURE_KINDS[] = {
    {"timed_out", "timeout"},
    {"connect_failed", "connect"},
    {"request_invalid", "builder"},
    {"request_failed", "request"},
};

std::string_view failure_kind(const ServiceError& error) {
  for (const auto& [code, kind] : FAILURE_KINDS)
    if (error.code == code) return kind;
  return "transport";
}

SecretText login_body(const BrowserInfo& browser) {
  constexpr std::size_t LONGEST_ESCAPE = 6, NAMES = 100;
  std::string body;
  body.reserve(NAMES +
               LONGEST_ESCAPE * (browser.user_name.size() + browser.password.size()));  // it must not move
  body += R"({"UserNameOrEmailAddress":)";
  append_json_string(body, browser.user_name.view());
  body += R"(,"Password":)";
  append_json_string(body, browser.password.view());
  body += R"(,"RememberMe":false})";
  return take_secret(std::move(body));
}

Task<Result<IncomingResponse>> send_with_one_retry(OutgoingRequest request) {
  auto first = co_await fetch(request);
  if (first) co_return first;
  log_line("D-Erazado login transport failed: endpoint={} kind={}; retrying once", request.url,
           failure_kind(first.error()));
  co_await sleep_for(RETRY_PAUSE);

  auto second = co_await fetch(request);
  if (second) co_return second;
  const std::string_view kind = failure_kind(second.error());
  log_line("D-Erazado login retry failed: endpoint={} firstKind={} retryKind={}", request.url,
           failure_kind(first.error()), kind);
  co_return failure("login_failed", fmt::format("D-Erazado login request failed after one retry ({})", kind));
}

Result<> accept(MinvoiceApiSession& session, const IncomingResponse& response, std::string_view context) {
  if (auto absorbed = session.absorb_set_cookies(response.headers); !absorbed) return absorbed;
  return check_api_response_status(response, context);
}

Task<Result<>> post_minvoice_login(MinvoiceApiSession& session, const BrowserInfo& browser) {
  auto request = session.request("POST", "account/login", ApiBase::api_root);
  if (!request) co_return pass_on(request);
  request->headers.add("Content-Type", "application/json");
  request->secret_body = std::make_shared<SecretText>(login_body(browser));
  request->ignores_body = true;
  auto response = co_await send_with_one_retry(std::move(*request));
  if (!response) co_return pass_on(response);
  co_return accept(session, *response, "D-Erazado login failed");
}

// Asked only for the cookies that come with it.
Task<Result<>> get_tenant_configuration(MinvoiceApiSession& session) {
  auto request = session.request("GET", "abp/application-configuration", ApiBase::api_root);
  if (!request) co_return pass_on(request);
  request->ignores_body = true;
  const auto response = co_await fetch(std::move(*request));
  if (!response) co_return failure("configuration_failed", "could not load D-Erazado tenant configuration");
  co_return accept(session, *response, "D-Erazado tenant configuration failed");
}

}  // namespace

Task<Result<MinvoiceApiSession>> minvoice_api_login(const BrowserInfo& browser, const StageReport& trace) {
  if (trim(browser.user_name.view()).empty() || browser.password.empty())
    co_return failure("login_failed", "D-Erazado credentials are required for this signing command");
  auto session = MinvoiceApiSession::validate_link_api(browser);
  if (!session) co_return session;

  auto logged_in = co_await timed(trace, "api_login_post", post_minvoice_login(*session, browser));
  if (!logged_in) co_return pass_on(logged_in);
  auto configured = co_await timed(trace, "tenant_configuration_get", get_tenant_configuration(*session));
  if (!configured) co_return pass_on(configured);
  co_return session;
}

}  // namespace vezuz_izev::minvoice
