#pragma once

#include <gtest/gtest.h>

#include <string_view>

#include "foundation/bytes.hpp"

// Independent verifiers: `EXPECT_TRUE(xmlsec_accepts(xml))` prints what the tool said when it does not. None
// of them asks who issued a certificate.
namespace vezuz_izev::testing {

// The document has this many signatures, and each verifies with the certificate that it carries; or with
// `public_key_der` (SubjectPublicKeyInfo) where that is given. Any attribute "id" in any case is an Id.
::testing::AssertionResult xmlsec_accepts(std::string_view xml, int signatures = 1,
                                          ByteView public_key_der = {});

// qpdf finds the file sound, pdfsig all signatures valid and the whole covered, and OpenSSL agrees on the
// newest.
::testing::AssertionResult pdf_verifiers_accept(ByteView pdf);
::testing::AssertionResult openssl_accepts_pdf(ByteView pdf);  // that last part alone

// `signature` is a CMS structure over `content`, which stands inside it or beside it.
enum class CmsContent { encapsulated, detached };
::testing::AssertionResult openssl_accepts_cms(ByteView signature, ByteView content, CmsContent where);

}  // namespace vezuz_izev::testing
