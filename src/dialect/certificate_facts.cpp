#include "dialect/certificate_facts.hpp"

#include <algorithm>

#include "foundation/der.hpp"
#include "foundation/encoding.hpp"

namespace vezuz_izev {
namespace {

constexpr std::string_view DAMAGED_NAME = "<X509Error: Invalid X.509 name>";

constexpr NameStyle::ShortName TAX_PORTAL_TYPES[] = {
    {COMMON_NAME_TYPE, "CN"},
    {"2.5.4.6", "C"},
    {"2.5.4.7", "L"},
    {"2.5.4.8", "ST"},
    {ORGANISATION_TYPE, "O"},
    {"2.5.4.11", "OU"},
    {"0.9.2342.19200300.100.1.25", "DC"},
    {"1.2.840.113549.1.9.1", "Email"},
    {"1.2.840.113549.1.9.2", "unstructuredName"},
    {"1.2.840.113549.1.9.3", "contentType"},
    {"1.2.840.113549.1.9.4", "messageDigest"},
    {"1.2.840.113549.1.9.5", "signingTime"},
    {"1.2.840.113549.1.9.7", "challengePassword"},
    {"1.2.840.113549.1.9.14", "extensionRequest"},
    {"1.2.840.113549.1.9.15", "smimeCapabilities"},
    {"1.2.840.113549.1.9.20", "friendlyName"},
};

constexpr NameStyle::ShortName CUSTOMS_TYPES[] = {
    {COMMON_NAME_TYPE, "CN"},
    {"2.5.4.5", "SERIALNUMBER"},
    {"2.5.4.6", "C"},
    {"2.5.4.7", "L"},
    {"2.5.4.8", "S"},
    {"2.5.4.9", "STREET"},
    {ORGANISATION_TYPE, "O"},
    {"2.5.4.11", "OU"},
    {"1.2.840.113549.1.9.1", "E"},
    {"0.9.2342.19200300.100.1.1", "UID"},
};

Bytes integer_content(ByteView magnitude) {
  const Bytes integer = der::unsigned_integer(magnitude);
  ByteView whole = integer;
  return copy_bytes(*der::take(whole, der::INTEGER));
}

}  // namespace

const NameStyle PLUG_IN_NAMES{.damaged_name = DAMAGED_NAME};
const NameStyle TAX_PORTAL_NAMES{.short_names = TAX_PORTAL_TYPES, .damaged_name = DAMAGED_NAME};
const NameStyle INVOICE_NAMES{.other_types = "{}", .damaged_name = DAMAGED_NAME};
const NameStyle CUSTOMS_NAMES{.short_names = CUSTOMS_TYPES,
                              .other_types = "{}",
                              .values = NameStyle::Values::escaped,
                              .last_name_first = true};

std::optional<Certificate> certificate_of(const SelectedCertificate& selected) {
  const auto der = decode_base64(selected.certificate_base64);
  return der ? Certificate::parse(*der) : std::nullopt;
}

Result<Certificate> chosen_certificate(const SelectedCertificate& selected) {
  auto certificate = certificate_of(selected);
  if (!certificate) return failure("invalid_certificate", "certificate is not valid X.509");
  return std::move(*certificate);
}

std::string first_common_name(const DistinguishedName& name) {
  const auto found = std::ranges::find_if(name, [](const NameAttribute& attribute) {
    return attribute.type == COMMON_NAME_TYPE && attribute.is_common_text();
  });
  return found == name.end() ? "" : std::string(as_text(found->value));
}

std::string leading_common_name(const DistinguishedName& name) {
  const auto found = std::ranges::find(name, COMMON_NAME_TYPE, &NameAttribute::type);
  return found == name.end() || !found->is_common_text() ? "" : std::string(as_text(found->value));
}

std::optional<RsaPublicKey> encoded_rsa_key(const Certificate& certificate) {
  const auto key = certificate.rsa_public_key();
  if (!key) return std::nullopt;
  return RsaPublicKey{integer_content(key->modulus), integer_content(key->exponent)};
}

std::string format_vietnam_time(UtcTime time, const char* format) {
  return format_utc(time + std::chrono::hours(7), format);
}

}  // namespace vezuz_izev
