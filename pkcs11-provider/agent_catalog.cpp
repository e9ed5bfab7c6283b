#include "pkcs11-provider/agent_catalog.hpp"

#include <set>

#include "foundation/crypto.hpp"
#include "foundation/der.hpp"
#include "foundation/encoding.hpp"
#include "foundation/rsa_key.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev::pkcs11_provider {
namespace {

using namespace bridge_protocol;

std::string remote_token_label(const std::optional<std::string>& holder) {
  return holder ? "REMOTE · " + *holder : "REMOTE";
}

BackendResult<Certificate> read_certificate(const CatalogToken& token) {
  const auto bytes = decode_base64url(token.certificate_der_base64url);
  if (!bytes) return device_failure("invalid PKCS#11 certificate encoding");
  if (bytes->empty() || bytes->size() > MAX_CERTIFICATE_SIZE)
    return device_failure("invalid PKCS#11 certificate size");
  if (!equal_ignoring_ascii_case(token.certificate_fingerprint, hex_upper(sha256(*bytes))))
    return device_failure("PKCS#11 agent certificate fingerprint mismatch");

  ByteView rest = *bytes;
  const auto first = der::take(rest);
  const auto certificate = first ? Certificate::parse(first->whole) : std::nullopt;
  if (!certificate) return device_failure("invalid PKCS#11 certificate: not X.509 in DER");
  if (!rest.empty()) return device_failure("PKCS#11 agent certificate contains trailing data");
  return *certificate;
}

BackendResult<std::vector<BackendMechanism>> read_mechanisms(const CatalogToken& token) {
  std::vector<BackendMechanism> mechanisms;
  for (const std::string& name : token.mechanisms) {
    if (name != SHA256_RSA_PKCS_MECHANISM)
      return device_failure("PKCS#11 agent returned an unsupported mechanism");
    if (!mechanisms.empty()) return device_failure("PKCS#11 agent returned duplicate mechanisms");
    mechanisms.push_back(BackendMechanism::sha256_rsa_pkcs);
  }
  return mechanisms;
}

BackendResult<BackendToken> token_record(const CatalogToken& token) {
  if (!has_valid_metadata(token) || token.quota_remaining.value_or(0) < 0)
    return device_failure("PKCS#11 agent returned invalid token metadata");
  const bool is_remote = token.source == TokenSource::remote;
  if (is_remote != (token.authentication == TokenAuthentication::system_user_verification))
    return device_failure("PKCS#11 agent returned inconsistent token authentication metadata");

  const auto certificate = read_certificate(token);
  if (!certificate) return pass_on(certificate);
  const auto key = certificate->rsa_public_key();
  if (!key) return device_failure("PKCS#11 agent certificate is not RSA");
  auto mechanisms = read_mechanisms(token);
  if (!mechanisms) return pass_on(mechanisms);

  BackendToken record{.token_id = token.token_id,
                      .label = token.display_name,
                      .manufacturer = token.provider,
                      .model = is_remote ? remote_token_label(token.authentication_label) : "LOCAL",
                      .serial_number = token.certificate_serial,
                      .slot_description = token.display_name,
                      .key_label = token.display_name + " signing key",
                      .key_id = copy_bytes(sha256(certificate->der())),
                      .mechanisms = std::move(*mechanisms),
                      .min_pin_len = token.min_pin_len,
                      .max_pin_len = token.max_pin_len,
                      .protected_authentication_path = is_remote};
  take_from_certificate(record, *certificate, *key);
  if (auto valid = validate_token_record(record); !valid) return pass_on(valid);
  if (!is_usable_key(*key))
    return device_failure("invalid PKCS#11 RSA public key: modulus or exponent out of range");
  return record;
}

}  // namespace

BackendResult<std::vector<BackendToken>> catalog_to_token_records(const CatalogResponse& catalog) {
  if (catalog.protocol_version != PROTOCOL_VERSION || catalog.tokens.size() > MAX_CATALOG_TOKENS)
    return device_failure("invalid PKCS#11 agent catalog protocol or size");

  std::vector<BackendToken> records;
  std::set<std::string_view> seen;
  for (const CatalogToken& token : catalog.tokens) {
    if (!seen.insert(token.token_id).second)
      return device_failure("PKCS#11 agent returned a duplicate token ID");
    auto record = token_record(token);
    if (!record) return pass_on(record);
    records.push_back(std::move(*record));
  }
  return records;
}

}  // namespace vezuz_izev::pkcs11_provider
