#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/bytes.hpp"
#include "foundation/certificate.hpp"

// The pieces of a signature's text on which the portals agree. Nothing stands between their tags.
namespace vezuz_izev {

inline constexpr std::string_view XMLDSIG_NS = "http://www.w3.org/2000/09/xmldsig#";
inline constexpr std::string_view C14N_10 = "http://www.w3.org/TR/2001/REC-xml-c14n-20010315";
inline constexpr std::string_view ENVELOPED_SIGNATURE =
    "http://www.w3.org/2000/09/xmldsig#enveloped-signature";
inline constexpr std::string_view RSA_SHA1 = "http://www.w3.org/2000/09/xmldsig#rsa-sha1";
inline constexpr std::string_view RSA_SHA256 = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha256";
inline constexpr std::string_view SHA1_DIGEST = "http://www.w3.org/2000/09/xmldsig#sha1";
inline constexpr std::string_view SHA256_DIGEST = "http://www.w3.org/2001/04/xmlenc#sha256";

struct SignatureSpelling {
  std::string_view prefix;         // "ds"; empty: the default namespace
  bool has_short_methods = false;  // <DigestMethod Algorithm="..." /> in place of a start and an end tag
};

// <Signature xmlns="..." Id="...">; without Id when it is empty.
std::string signature_start_tag(std::string_view id = {}, SignatureSpelling spelling = {});

struct SignedReference {
  // As an Id is written in the document, so & stays; " and < are escaped.
  std::string uri;
  std::vector<std::string_view> transforms;  // none: no Transforms element
  Bytes digest;
  std::string first_attribute;  // stands before URI, such as Type="..."
};

// What stands inside SignedInfo: Canonical XML 1.0, RSA with this digest, and the references.
std::string signed_info_content(DigestKind kind, std::initializer_list<SignedReference> references,
                                SignatureSpelling spelling = {});

// KeyInfo holds those of these that are given, in this order. Names are given as plain text.
struct SignerKey {
  struct Rsa {
    std::string modulus_base64;
    std::string exponent_base64;
  };
  struct IssuerSerial {
    std::string issuer_name;
    std::string serial_decimal;
  };

  std::optional<Rsa> rsa;
  std::optional<IssuerSerial> issuer_serial;
  std::optional<std::string> subject_name;
  std::string certificate_base64;
  std::string_view escaped = "&<>";  // in the names; some portals add the double quote
};

struct SignatureParts {
  std::string_view start_tag;
  std::string_view signed_info;  // the whole element
  std::string_view value_base64;
  SignerKey key;
  std::string_view object;  // the whole element, or nothing
};

std::string signature_element(const SignatureParts& parts, SignatureSpelling spelling = {});

}  // namespace vezuz_izev
