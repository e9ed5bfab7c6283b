#include "dialect/certificate_facts.hpp"

#include <gtest/gtest.h>

#include "foundation/der.hpp"
#include "foundation/encoding.hpp"
#include "tests/support/identity.hpp"

namespace vezuz_izev {
namespace {

NameAttribute attribute(std::string_view type, std::string_view value, std::uint8_t tag = der::UTF8_STRING) {
  return {std::string(type), tag, copy_bytes(as_bytes(value))};
}

TEST(CertificateFacts, one_name_is_written_in_four_ways) {
  DistinguishedName name{attribute("2.5.4.8", "Hà Nội"), attribute(COMMON_NAME_TYPE, "A, B"),
                         attribute("0.9.2342.19200300.100.1.1", "MST:01"), attribute("1.2.3", "x")};
  EXPECT_EQ(name_text(name, PLUG_IN_NAMES), "ST=Hà Nội, CN=A, B, UID=MST:01, OID(1.2.3)=x");
  EXPECT_EQ(name_text(name, TAX_PORTAL_NAMES),
            "ST=Hà Nội, CN=A, B, OID(0.9.2342.19200300.100.1.1)=MST:01, OID(1.2.3)=x");
  EXPECT_EQ(name_text(name, INVOICE_NAMES), "ST=Hà Nội, CN=A, B, UID=MST:01, 1.2.3=x");
  EXPECT_EQ(name_text(name, CUSTOMS_NAMES), "1.2.3=x, UID=MST:01, CN=A\\, B, S=Hà Nội");

  name = {attribute(COMMON_NAME_TYPE, "A\xFF")};
  for (const NameStyle& style : {PLUG_IN_NAMES, TAX_PORTAL_NAMES, INVOICE_NAMES})
    EXPECT_EQ(name_text(name, style), "<X509Error: Invalid X.509 name>");
  EXPECT_EQ(name_text(name, CUSTOMS_NAMES), "CN=#41FF");
}

TEST(CertificateFacts, a_common_name_of_a_rare_kind_is_passed_over_or_ends_the_search) {
  const NameAttribute usual = attribute(COMMON_NAME_TYPE, "Công ty A");
  for (const NameAttribute& rare :
       {attribute(COMMON_NAME_TYPE, {"\0B", 2}, 30), attribute(COMMON_NAME_TYPE, "\xFF")}) {
    EXPECT_EQ(first_common_name({rare, usual}), "Công ty A");
    EXPECT_EQ(leading_common_name({rare, usual}), "");
  }
  EXPECT_EQ(leading_common_name({attribute("2.5.4.6", "VN"), usual}), "Công ty A");
  EXPECT_EQ(first_common_name({}), "");
}

TEST(CertificateFacts, the_key_is_told_as_it_stands_in_the_certificate) {
  const Certificate certificate = testing::make_identity().certificate;
  const RsaPublicKey key = encoded_rsa_key(certificate).value();
  EXPECT_EQ(key.modulus.size(), 257);
  EXPECT_TRUE(as_text(certificate.public_key_der()).contains(as_text(key.modulus)));
  EXPECT_EQ(base64(key.exponent), "AQAB");
  EXPECT_EQ(certificate.signature_algorithm(), "1.2.840.113549.1.1.11");
}

}  // namespace
}  // namespace vezuz_izev
