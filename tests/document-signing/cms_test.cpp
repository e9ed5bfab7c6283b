#include "document-signing/cms.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/der.hpp"
#include "foundation/encoding.hpp"
#include "tests/support/identity.hpp"
#include "tests/support/workbench.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::HasSubstr;

class Cms : public ::testing::Test {
 protected:
  Bytes signed_by_token(const CmsSignedData& structure) const {
    return structure.build(signer_.sign(DigestKind::sha256, structure.digest_to_sign()));
  }

  const Identity signer_ = make_identity();
  const Workbench bench_;
};

TEST_F(Cms, openssl_accepts_it_around_and_beside_its_content) {
  const Bytes content = copy_bytes(as_bytes("Tờ khai\r\nthuế\n"));
  const CmsOptions with_time{.signing_time = system_time()}, with_certificate{.names_certificate_hash = true};
  bench_.write("content", content);
  bench_.write("around",
               signed_by_token(CmsSignedData::encapsulating(signer_.certificate, content, with_time)));
  bench_.write("empty", signed_by_token(CmsSignedData::encapsulating(signer_.certificate, {}, with_time)));
  bench_.write("beside", signed_by_token(CmsSignedData::detached(signer_.certificate, sha256(content),
                                                                 with_certificate)));

  const std::string verify = "openssl cms -verify -binary -noverify -inform DER -out verified -in ";
  const auto around = bench_.run(verify + "around");
  EXPECT_EQ(around.status, 0) << around.output;
  EXPECT_EQ(bench_.read("verified"), content);
  EXPECT_EQ(bench_.run(verify + "empty").status, 0);
  const auto beside = bench_.run(verify + "beside -content content");
  EXPECT_EQ(beside.status, 0) << beside.output;
  EXPECT_NE(bench_.run(verify + "beside -content around").status, 0);
}

// Portals compare these structures byte by byte.
TEST_F(Cms, has_the_agreed_layout) {
  const CmsOptions options{.signing_time = parse_rfc3339("2026-03-01T08:15:00Z")};
  const auto structure =
      CmsSignedData::encapsulating(signer_.certificate, copy_bytes(as_bytes("abc")), options);
  const std::string signature(512, '5');
  const std::string text = hex_upper(structure.build(*decode_hex(signature)));

  const std::string sha256_without_parameters = "300B0609608648016503040201";
  const std::string attributes =
      "A069301806092A864886F70D010903310B06092A864886F70D010701"      // content type
      "301C06092A864886F70D010905310F170D3236303330313038313530305A"  // signing time
      "302F06092A864886F70D01090431220420" +
      hex_upper(sha256(as_bytes("abc")));  // message digest
  const std::string version_and_content =
      "020101310D" + sha256_without_parameters + "301206092A864886F70D010701A0050403616263";
  EXPECT_THAT(text, HasSubstr(version_and_content + "A0"));
  EXPECT_THAT(text, HasSubstr(hex_upper(signer_.certificate.der())));
  EXPECT_THAT(
      text,
      HasSubstr(
          "020101" +
          hex_upper(der::sequence({signer_.certificate.issuer_der(), signer_.certificate.serial_der()})) +
          sha256_without_parameters + attributes + "300D06092A864886F70D010101050004820100" + signature));
  EXPECT_TRUE(text.ends_with(signature));
  EXPECT_EQ(structure.digest_to_sign(), sha256(*decode_hex("31" + attributes.substr(2))));
}

}  // namespace
}  // namespace vezuz_izev::testing
