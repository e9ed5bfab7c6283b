#pragma once

#include <memory>
#include <string>
#include <vector>

#include "foundation/bytes.hpp"

struct evp_pkey_st;

// Certificates that issue each other, made on the spot.
namespace vezuz_izev::testing {

using PrivateKey = std::shared_ptr<evp_pkey_st>;

PrivateKey rsa_key(unsigned bits);

struct Profile {
  std::string name;                     // the subject is "C=VN, CN=" and this
  std::vector<std::string> extensions;  // as in OpenSSL's configuration: "keyUsage=critical,nonRepudiation"
  std::string serial_hex;               // else the next free one
  std::string valid_from = "20200101000000Z";
  std::string valid_until = "99991231235959Z";
  std::uint8_t name_tag = 12;  // of the name's kind of string
  std::string digest = "SHA256";
  PrivateKey key;  // else a new one, on P-256
};

Profile authority(std::string name, std::vector<std::string> more_extensions = {});

struct Issued {
  static Issued root(const Profile& profile);
  Issued issue(const Profile& profile) const;

  std::string base64() const;
  std::string pem() const;
  std::string key_pem() const;

  Bytes der;
  Bytes subject;
  std::string serial_hex;
  PrivateKey key;
};

}  // namespace vezuz_izev::testing
