#include "foundation/running_sha256.hpp"

#include <openssl/evp.h>

#include <stdexcept>

namespace vezuz_izev {
namespace {

void require(bool done) {
  if (!done) throw std::runtime_error("the cryptographic library could not take a SHA-256 digest");
}

}  // namespace

RunningSha256::RunningSha256() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
  require(context_ && EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr) == 1);
}

void RunningSha256::add(ByteView piece) {
  require(EVP_DigestUpdate(context_.get(), piece.data(), piece.size()) == 1);
}

Sha256 RunningSha256::finish() {
  Sha256 digest{};
  require(EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr) == 1);
  return digest;
}

}  // namespace vezuz_izev
