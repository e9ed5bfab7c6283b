#include "document-signing/timestamp.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "document-signing/pdf.hpp"
#include "foundation/encoding.hpp"
#include "tests/support/identity.hpp"
#include "tests/support/sample_pdf.hpp"
#include "tests/support/time_authority.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::HasSubstr;

class Timestamp : public ::testing::Test {
 protected:
  Bytes answer(ByteView query) const { return openssl_.answer(query); }

  TimestampAuthority authority(TimestampTransport transport) const {
    return {{.url = "https://tsa.example/", .timeout = std::chrono::seconds(5)}, std::move(transport)};
  }

  std::string error_of(TimestampTransport transport) const {
    const auto token = request_timestamp(authority(std::move(transport)), as_bytes("signature"));
    return token ? "none" : token.error().code + ": " + token.error().message;
  }

  const Workbench bench_;
  const TimeAuthority openssl_{bench_};
};

TEST_F(Timestamp, stands_in_the_signature_of_a_document) {
  const TimestampAuthority honest = authority([&](const TimestampPost& post) -> Result<TimestampReply> {
    EXPECT_EQ(post.settings.url, "https://tsa.example/");
    return TimestampReply{200, answer(post.body)};
  });
  const Identity signer = make_identity();
  Bytes signature;
  PreparedPdf pdf =
      prepare_pdf_signature(sample_pdf(), {.field_name = "Signature1", .signing_time = system_time()})
          .value();
  const auto outcome = sign_prepared_pdf(
      pdf, signer.certificate,
      [&](const Sha256& digest) -> Result<Bytes> {
        return signature = signer.sign(DigestKind::sha256, digest);
      },
      &honest);
  ASSERT_TRUE(outcome) << outcome.error().message;
  EXPECT_TRUE(pdf_is_signed_by(signer.certificate, pdf.document, sample_pdf().size()));

  bench_.write("signed.pdf", pdf.document);
  EXPECT_THAT(bench_.run("pdfsig -nocert signed.pdf").output, HasSubstr("Signature is Valid"));

  // The token ends the structure; take it out by the identifier before it and have it judged alone.
  const std::string_view text = as_text(pdf.document);
  const Bytes structure = *decode_hex(text.substr(pdf.contents_offset + 1, pdf.contents_length - 2));
  const std::string_view identifier("\x06\x0B\x2A\x86\x48\x86\xF7\x0D\x01\x09\x10\x02\x0E\x31\x82", 15);
  const std::size_t token = as_text(structure).find(identifier) + identifier.size() + 2;
  ASSERT_LT(token, structure.size());
  bench_.write("token", ByteView(structure).subspan(token));
  bench_.write("signature", signature);
  const auto verdict =
      bench_.run("openssl ts -verify -token_in -in token -data signature -CAfile authority.pem");
  EXPECT_EQ(verdict.status, 0) << verdict.output;
}

TEST_F(Timestamp, is_refused_when_the_authority_fails_or_lies) {
  const auto replying = [](Bytes body, unsigned status = 200) -> TimestampTransport {
    return [=](const TimestampPost&) -> Result<TimestampReply> { return TimestampReply{status, body}; };
  };
  const TimestampTransport slow = [](const TimestampPost&) -> Result<TimestampReply> {
    return failure("timed_out", "too slow");
  };
  Bytes honest_answer;
  EXPECT_EQ(error_of([&](const TimestampPost& post) -> Result<TimestampReply> {
              return TimestampReply{200, honest_answer = answer(post.body)};
            }),
            "none");

  EXPECT_THAT(error_of(slow),
              HasSubstr("timestamp_failed: the time-stamp authority gave no timestamp: too slow"));
  EXPECT_THAT(error_of(replying({}, 503)), HasSubstr("HTTP status 503"));
  EXPECT_THAT(error_of(replying(copy_bytes(as_bytes("<html>")))), HasSubstr("unreadable"));
  EXPECT_THAT(error_of(replying(*decode_hex("30053003020102"))), HasSubstr("refused"));
  EXPECT_THAT(error_of(replying(honest_answer)),
              HasSubstr("belongs to another request"));  // its nonce is old

  const auto with_false_signature = [&](const TimestampPost& post) -> Result<TimestampReply> {
    Bytes reply = answer(post.body);
    reply.back() ^= 1;
    return TimestampReply{200, reply};
  };
  EXPECT_THAT(error_of(with_false_signature), HasSubstr("signature is not valid"));

  openssl_.make_certificate("client", "clientAuth");
  const auto by_somebody_else = [&](const TimestampPost& post) -> Result<TimestampReply> {
    answer(post.body);
    const auto outcome = bench_.run(
        "openssl ts -reply -in reply -token_out -out token && "
        "openssl cms -verify -noverify -inform DER -in token -out content && "
        "openssl cms -sign -binary -nodetach -econtent_type 1.2.840.113549.1.9.16.1.4 -signer client.pem "
        "-inkey client.key "
        "-in content -outform DER -out token && openssl ts -reply -in token -token_in -out reply");
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    return TimestampReply{200, bench_.read("reply")};
  };
  EXPECT_THAT(error_of(by_somebody_else), HasSubstr("signature is not valid"));
}

TEST(TimestampSettings, come_from_the_environment) {
  struct Case {
    const char *url, *seconds, *username, *password, *expected;
  };
  for (const auto& [url, seconds, username, password, expected] : {
           Case{"", "", "", "", "timestamp_not_configured"},
           {"  ", "", "", "", "timestamp_not_configured"},
           {" https://tsa.example/rfc3161 ", "", "", "", "https://tsa.example/rfc3161 15"},
           {"https://tsa.example/", "120", "an", "p:w", "https://tsa.example/ 120 an p:w"},
           {"http://localhost:3000/", "1", "", "", "http://localhost:3000/ 1"},
           {"http://127.0.0.1/", "", "", "", "http://127.0.0.1/ 15"},
           {"http://[::1]/", "", "", "", "http://[::1]/ 15"},
           {"http://tsa.example/", "", "", "", "invalid_tsa_configuration"},
           {"http://127.0.0.1.tsa.example/", "", "", "", "invalid_tsa_configuration"},
           {"ftp://tsa.example/", "", "", "", "invalid_tsa_configuration"},
           {"tsa.example", "", "", "", "invalid_tsa_configuration"},
           {"https://an:pw@tsa.example/", "", "", "", "invalid_tsa_configuration"},
           {"https://tsa.example/", "0", "", "", "invalid_tsa_configuration"},
           {"https://tsa.example/", "121", "", "", "invalid_tsa_configuration"},
           {"https://tsa.example/", "5s", "", "", "invalid_tsa_configuration"},
           {"https://tsa.example/", "", "", "pw", "invalid_tsa_configuration"},
           {"https://tsa.example/", "", "a:n", "pw", "invalid_tsa_configuration"},
       }) {
    setenv("VEZUZ_IZEV_TSA_URL", url, 1);
    setenv("VEZUZ_IZEV_TSA_TIMEOUT_SECONDS", seconds, 1);
    setenv("VEZUZ_IZEV_TSA_USERNAME", username, 1);
    setenv("VEZUZ_IZEV_TSA_PASSWORD", password, 1);
    const auto settings = timestamp_settings_from_environment();
    std::string outcome =
        settings ? settings->url + ' ' + std::to_string(settings->timeout.count()) : settings.error().code;
    if (settings && !settings->username.empty())
      outcome += ' ' + settings->username + ' ' + std::string(settings->password.view());
    EXPECT_EQ(outcome, expected) << url << ' ' << seconds;
  }
}

}  // namespace
}  // namespace vezuz_izev::testing
