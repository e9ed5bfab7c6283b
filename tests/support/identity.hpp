#pragma once

#include <memory>
#include <string>

#include "foundation/certificate.hpp"
#include "foundation/crypto.hpp"

struct evp_pkey_st;

// People and their keys, made on the spot.
namespace vezuz_izev::testing {

struct IdentityOptions {
  std::string common_name = "Công ty Cổ phần Thử Nghiệm";
  std::string organisation = "Thử Nghiệm";
  std::string tax_code = "0101234567";  // stands in the subject as UID=MST:...; empty: none
  std::string issuer_name = "FPT-CA Thử Nghiệm";
  std::string serial_hex = "5404FFEE0102030405060708";
  std::chrono::seconds valid_from = std::chrono::hours(-24);  // from now
  std::chrono::seconds valid_until = std::chrono::hours(24 * 365);
};

struct Identity {
  Certificate certificate;
  std::shared_ptr<evp_pkey_st> key;  // RSA 2048

  Bytes sign(DigestKind kind, ByteView digest) const;  // RSA PKCS#1 v1.5
  Bytes sign_padded_block(ByteView block) const;       // the raw private operation, as a card does it
};

// `key_number` picks one of the process's keys, each made when it is first asked for.
Identity make_identity(const IdentityOptions& options = {}, int key_number = 0);

}  // namespace vezuz_izev::testing
