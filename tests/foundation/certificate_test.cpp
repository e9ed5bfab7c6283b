#include "foundation/certificate.hpp"

#include <gtest/gtest.h>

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
