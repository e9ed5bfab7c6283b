#include "api/cross_origin.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev::api {
namespace {

HttpResponse preflight(HttpHeaders headers) {
  HttpRequest request;
  request.method = "OPTIONS";
  request.headers = std::move(headers);
  return verify_preflight_response(request);
}

TEST(CrossOrigin, reflects_every_web_origin_in_canonical_form) {
  for (const auto& [sent, reflected] : std::initializer_list<std::pair<const char*, const char*>>{
           {"https://EXAMPLE.com:443", "https://example.com"},
           {"http://127.0.0.1:8080", "http://127.0.0.1:8080"},
           {"https://example.com/", "https://example.com"}}) {
    const auto response = preflight({{"Origin", sent}});
    EXPECT_EQ(response.status, 204u) << sent;
    EXPECT_EQ(response.headers.first("access-control-allow-origin"), reflected);
    EXPECT_EQ(response.headers.first("access-control-allow-private-network"), "true");
  }
}

TEST(CrossOrigin, refuses_without_granting_anything) {
  const auto long_origin = "https://" + std::string(505, 'a');
  for (const auto& [headers, message] : std::initializer_list<std::pair<HttpHeaders, std::string>>{
           {{}, "Origin is required for a browser preflight request"},
           {{{"Origin", "https://a.vn"}, {"Origin", "https://a.vn"}}, "exactly one Origin header is allowed"},
           {{{"Origin", "https://tên.vn"}}, "Origin must be valid ASCII"},
           {{{"Origin", "null"}}, "Origin must be an http(s) origin"},
           {{{"Origin", long_origin}}, "Origin must be an http(s) origin"},
           {{{"Origin", "NULL"}}, "Origin is not a valid absolute URL"},
           {{{"Origin", "ws://a.vn"}}, "Origin must contain only an http(s) scheme, host and optional port"},
           {{{"Origin", "https://a.vn/?"}},
            "Origin must contain only an http(s) scheme, host and optional port"},
           {{{"Origin", "https://me@a.vn"}},
            "Origin must contain only an http(s) scheme, host and optional port"}}) {
    const auto response = preflight(headers);
    EXPECT_EQ(response.status, 403u);
    EXPECT_EQ(response.body, R"({"error":{"code":"invalid_origin","message":")" + message + "\"}}");
    EXPECT_FALSE(response.headers.first("access-control-allow-origin"));
  }
}

}  // namespace
}  // namespace vezuz_izev::api
