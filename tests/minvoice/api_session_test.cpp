#include "integrations/minvoice/client/api_session.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev::minvoice {
namespace {

constexpr const char* LINK = "https://a.d-erazado-net.example/api/app/";

std::string url_or_code(const char* link, const char* route) {
  const auto session = MinvoiceApiSession::validate_link_api({.link_api = link});
  if (!session) return session.error().code;
  const auto request = session->request("GET", route, ApiBase::api_root);
  return request ? request->url : request.error().code;
}

TEST(ApiSession, reaches_only_the_services_own_hosts) {
  EXPECT_EQ(url_or_code(LINK, "x"), "https://a.d-erazado-net.example/api/x");
  EXPECT_EQ(url_or_code("HTTPS://API.D-Erazado-com-vn.example:443/app/", "x"),
            "https://api.d-erazado-com-vn.example/x");
  EXPECT_EQ(url_or_code(LINK, "//evil.example/x"), "api_host_not_allowed");
  for (const char* link : {"", "/app/", "mailto:a", "file:///api/app/"})
    EXPECT_EQ(url_or_code(link, "x"), "invalid_api_url") << link;
  for (const char* link :
       {"http://a.d-erazado-net.example/app/", "ftp://a.d-erazado-net.example/app/",
        "https://d-erazado-net.example/app/", "https://ad-erazado-net.example/app/",
        "https://a.d-erazado-net.example.evil.example/app/", "https://127.0.0.1/app/",
        "https://evil.example\\@a.d-erazado-net.example/app/", "https://u@a.d-erazado-net.example/app/",
        "https://a.d-erazado-net.example:8443/app/", "https://a.d-erazado-net.example/app",
        "https://a.d-erazado-net.example/app/?", "https://a.d-erazado-net.example/app/#"})
    EXPECT_EQ(url_or_code(link, "x"), "api_host_not_allowed") << link;
}

TEST(ApiSession, takes_the_tenant_from_the_page_and_all_other_cookies_from_the_server) {
  auto session = MinvoiceApiSession::validate_link_api(
                     {.cookie = SecretText::copy_of("a=1; b; __TENANT = t1 ;__tenant=t2"),
                      .user_agent = "two\nlines",
                      .link_api = LINK})
                     .value();
  HttpHeaders answer;
  for (const char* cookie :
       {"__tenant=other", "z=1", "no value; x=1", "=1", "z = ", "Xsrf-Token=a=b; Path=/"})
    answer.add("Set-Cookie", cookie);
  ASSERT_TRUE(session.absorb_set_cookies(answer));

  const HttpHeaders headers = session.request("GET", "x")->headers;
  EXPECT_EQ(headers.first("cookie"), "Xsrf-Token=a=b; __TENANT=t1; z=");
  EXPECT_EQ(headers.first("RequestVerificationToken"), "a=b");
  EXPECT_EQ(headers.first("user-agent"), "VezuzIzev-MInvoice/1");
}

}  // namespace
}  // namespace vezuz_izev::minvoice
