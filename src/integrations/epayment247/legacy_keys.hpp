#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>

#include "foundation/certificate.hpp"
#include "foundation/result.hpp"

struct evp_pkey_st;

namespace vezuz_izev::epayment247 {

// The e-payment portal's own XML requests are signed by RSA-1024 keys in software, which no certificate
// vouches for. There is one for each identity, made when it is first needed and kept for good in a PKCS#8
// file. Safe from any thread.
class EpaymentLegacyKeyStore {
 public:
  explicit EpaymentLegacyKeyStore(std::filesystem::path directory) : directory_(std::move(directory)) {}

  // RSA PKCS#1 v1.5. Blocks. A file that holds no such key is refused and left as it is: a new key would not
  // be the one that the earlier signatures have.
  Result<Bytes> sign_with_legacy_key(const std::string& identity, DigestKind kind, ByteView digest);

 private:
  const std::filesystem::path directory_;
  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<evp_pkey_st>> keys_;
};

}  // namespace vezuz_izev::epayment247
