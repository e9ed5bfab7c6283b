#include "foundation/certificate.hpp"

#include <gtest/gtest.h>

#include <algorithm>

#include "foundation/der.hpp"
#include "tests/support/identity.hpp"

namespace vezuz_izev {
namespace {

using testing::make_identity;

TEST(Certificate, tells_names_and_serial_as_they_stand_in_it) {
  const auto person = make_identity({.common_name = "Công ty A", .serial_hex = "C40100"});
  EXPECT_EQ(person.certificate.subject(), "C=VN, O=Thử Nghiệm, CN=Công ty A, UID=MST:0101234567");
  EXPECT_EQ(person.certificate.subject_common_name(), "Công ty A");
  EXPECT_EQ(person.certificate.serial(), "00C40100");
  EXPECT_FALSE(Certificate::parse(ByteView(person.certificate.der()).first(100)));
}

TEST(Certificate, may_be_valid_without_an_end) {
  const auto until = *parse_rfc3339("9999-12-31T12:00:00Z") - system_time();
  const auto person = make_identity({.valid_until = std::chrono::floor<std::chrono::hours>(until)});
  EXPECT_EQ(format_utc(*person.certificate.not_after(), "%d %b %Y"), "31 Dec 9999");
}

// Authorities have written names in ways that OpenSSL refuses together with their certificates.
TEST(Certificate, is_read_whatever_its_names_are_made_of) {
  const auto person = make_identity({.common_name = "CONG TY A!"});
  const Bytes usual = der::value(der::UTF8_STRING, {as_bytes("CONG TY A!")});
  struct Case {
    std::uint8_t tag;
    std::string value;
    std::string name;
  };
  for (const auto& [tag, value, name] :
       {Case{26, "CONG TY A!", "CONG TY A!"}, Case{20, "Công ty A", "Công ty A"},
        Case{12, "CONG\xFFTY A!", "CONG\uFFFDTY A!"},
        Case{30, {"\0C\x1E\xE7\xD8\x3D\xDE\x42\0!", 10}, "Củ🙂!"}}) {
    Bytes der = person.certificate.der();
    std::ranges::copy(der::value(tag, {as_bytes(value)}), std::ranges::search(der, usual).begin());
    const auto certificate = Certificate::parse(der);
    ASSERT_TRUE(certificate) << name;
    EXPECT_EQ(certificate->subject_common_name(), name);
    EXPECT_EQ(certificate->subject(), "C=VN, O=Thử Nghiệm, CN=" + name + ", UID=MST:0101234567");
    EXPECT_EQ(certificate->rsa_modulus_size(), 256);
    EXPECT_EQ(certificate->not_after(), person.certificate.not_after());
  }
}

TEST(Certificate, verifies_only_its_own_signature) {
  const auto person = make_identity();
  const Sha256 digest = sha256(as_bytes("hóa đơn"));
  Bytes signature = person.sign(DigestKind::sha256, digest);
  EXPECT_TRUE(person.certificate.verifies(DigestKind::sha256, digest, signature));
  EXPECT_FALSE(make_identity({}, 1).certificate.verifies(DigestKind::sha256, digest, signature));
  signature[5] ^= 1;
  EXPECT_FALSE(person.certificate.verifies(DigestKind::sha256, digest, signature));
}

}  // namespace
}  // namespace vezuz_izev
