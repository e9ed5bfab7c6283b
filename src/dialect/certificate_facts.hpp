#pragma once

#include "foundation/certificate.hpp"
#include "signing/certificate_choice.hpp"

// The facts that plug-ins tell in their own ways. The plain ones are `Certificate`'s: the serial with its
// leading zero octet, the signature algorithm, the dates, the names and the key in DER. For other forms of
// the serial see `signing/certificate_serial.hpp`.
namespace vezuz_izev {

// Nothing when it is no X.509 certificate, which only a paired machine can bring about.
std::optional<Certificate> certificate_of(const SelectedCertificate& selected);
Result<Certificate> chosen_certificate(const SelectedCertificate& selected);  // the same, in the usual words

// For `name_text(certificate.subject_name(), style)`; the examples show one name. But for the last, a damaged
// text makes the whole name "<X509Error: Invalid X.509 name>".
extern const NameStyle PLUG_IN_NAMES;  // C=VN, ST=Hà Nội, CN=A, B, UID=MST:01, OID(1.2.3)=x
extern const NameStyle
    TAX_PORTAL_NAMES;                  // C=VN, ST=Hà Nội, CN=A, B, OID(0.9.2342.19200300.100.1.1)=MST:01, …
extern const NameStyle INVOICE_NAMES;  // C=VN, ST=Hà Nội, CN=A, B, UID=MST:01, 1.2.3=x
extern const NameStyle CUSTOMS_NAMES;  // 1.2.3=x, UID=MST:01, CN=A\, B, S=Hà Nội, C=VN

// Only the common kinds of text count as a common name. Empty when there is none.
std::string first_common_name(const DistinguishedName& name);    // passes over those of other kinds
std::string leading_common_name(const DistinguishedName& name);  // looks at the very first only

// Modulus and exponent as the certificate encodes them: with the zero octet that keeps a number positive.
std::optional<RsaPublicKey> encoded_rsa_key(const Certificate& certificate);

// strftime's letters, at UTC+07:00 wherever this machine stands.
std::string format_vietnam_time(UtcTime time, const char* format);

}  // namespace vezuz_izev
