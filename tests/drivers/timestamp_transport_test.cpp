#include "drivers/timestamp_transport.hpp"

#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "net/server.hpp"

namespace vezuz_izev {
namespace {

TEST(PostTimestampRequest, sends_the_query_with_credentials_and_brings_the_reply) {
  const std::string binary("\x30\x00\xFF", 3);
  const auto answer = [](HttpRequest request) -> Task<HttpResponse> {
    const std::string expected = "Basic " + base64(as_bytes("công ty:mật khẩu"));
    HttpResponse response = text_response(200, request.body + "!");
    if (request.headers.first("authorization") != expected) response.status = 401;
    if (request.headers.first("content-type") != "application/timestamp-query") response.status = 415;
    co_return response;
  };
  Runtime runtime;
  const HttpServer server(runtime.executor(), BoundSocket::open("127.0.0.1", 0).value(),
                          {.routes = {{"/tsa", Method::post, answer}}});
  TimestampSettings settings{.url = "http://127.0.0.1:" + std::to_string(server.port()) + "/tsa",
                             .timeout = std::chrono::seconds(5),
                             .username = "công ty",
                             .password = SecretText::copy_of("mật khẩu")};

  const auto reply = post_timestamp_request({settings, as_bytes(binary)});
  ASSERT_TRUE(reply) << reply.error().message;
  EXPECT_EQ(reply->status, 200);
  EXPECT_EQ(as_text(reply->body), binary + "!");

  settings.username.clear();
  EXPECT_EQ(post_timestamp_request({settings, as_bytes(binary)})->status, 401);
}

}  // namespace
}  // namespace vezuz_izev
