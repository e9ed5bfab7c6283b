#include <gtest/gtest.h>

#include "foundation/files.hpp"
#include "net/server.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/tls_files.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::TlsFiles;

TEST(TlsIdentities, say_what_is_wrong_with_their_files) {
  const TlsFiles files("localhost"), others("localhost");
  const std::string certificate = *read_file(files.certificate), key = *read_file(files.key);
  const std::string other_key = *read_file(others.key);
  const std::string other_kind =
      run_command({.arguments = {"openssl", "genpkey", "-algorithm", "ed25519"}})->output;
  const struct {
    std::string certificate, key, message;
  } cases[] = {
      {"", key, "failed to parse certificate"},
      {key, key, "failed to parse certificate"},
      {certificate, key.substr(0, 100), "failed to parse PEM"},
      {certificate, certificate, "The private key file contained no keys"},
      {certificate, key + other_key,
       "The private key file containsed multiple keys (it must only contain one)"},
      {certificate, "-----BEGIN PRIVATE KEY-----\nMAA=\n-----END PRIVATE KEY-----\n",
       "unknown or invalid key format"},
      {certificate, other_key, "key values mismatch"},
      {certificate, other_kind, "key values mismatch"},
  };
  for (const auto& [chain, private_key, message] : cases) {
    const auto identity = TlsIdentity::from_pem(chain, private_key);
    ASSERT_FALSE(identity) << message;
    EXPECT_EQ(identity.error().message, message);
  }
  EXPECT_TRUE(TlsIdentity::from_pem(certificate + *read_file(others.certificate), certificate + key));
  EXPECT_EQ(TlsIdentity::from_files("/no/such.pem", files.key).error().message,
            "failed to read from file `/no/such.pem`: No such file or directory");
}

Task<HttpResponse> say_hello(HttpRequest) {
  co_return text_response(200, "hello");
}

struct Secure : ::testing::Test {
  std::string client(std::string options) {
    const std::string port = std::to_string(server.port());
    Command command{
        .arguments = {"sh", "-c",
                      "printf 'GET / HTTP/1.1\\r\\nHost: localhost\\r\\nConnection: close\\r\\n\\r\\n' | "
                      "openssl s_client -ign_eof -connect 127.0.0.1:" +
                          port + " " + options + " 2>&1"},
        .time_limit = 30s};
    return run_command(command)->output;
  }

  const TlsFiles files{"localhost"};
  Runtime runtime;
  HttpServer server{runtime.executor(),
                    BoundSocket::open("127.0.0.1", 0).value(),
                    {.routes = {{"/", Method::get, say_hello}}, .handshake_limit = 3s},
                    TlsIdentity::from_files(files.certificate, files.key).value()};
};

TEST_F(Secure, speaks_tls_1_2_and_1_3_and_the_older_http) {
  for (const std::string version : {"-tls1_2", "-tls1_3"}) {
    const std::string output = client(version + " -alpn h2,http/1.1");
    EXPECT_TRUE(output.contains("ALPN protocol: http/1.1")) << output;
    EXPECT_TRUE(output.contains("\r\n\r\nhello")) << output;
    EXPECT_FALSE(output.contains("unexpected eof")) << output;
  }
  EXPECT_FALSE(client("-tls1_1 -cipher DEFAULT@SECLEVEL=0").contains("hello"));
  EXPECT_TRUE(client("-alpn h2").contains("no application protocol"));
}

TEST_F(Secure, drops_a_client_that_never_greets) {
  testing::RawClient silent(server.port());
  EXPECT_TRUE(client("").contains("hello"));
  silent.read();
  EXPECT_TRUE(silent.closed());
}

}  // namespace
}  // namespace vezuz_izev
