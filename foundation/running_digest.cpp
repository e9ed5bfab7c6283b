#include "foundation/running_digest.hpp"

#include <openssl/evp.h>

#include <stdexcept>

namespace vezuz_izev {
namespace {

void require(bool done) {
  if (!done) throw std::runtime_error("the cryptographic library could not take a digest");
}

}  // namespace

template <class Digest>
RunningDigest<Digest>::RunningDigest() : context_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
  const EVP_MD* const algorithm = std::same_as<Digest, Sha1> ? EVP_sha1() : EVP_sha256();
  require(context_ && EVP_DigestInit_ex(context_.get(), algorithm, nullptr) == 1);
}

template <class Digest>
void RunningDigest<Digest>::add(ByteView piece) {
  require(EVP_DigestUpdate(context_.get(), piece.data(), piece.size()) == 1);
}

template <class Digest>
Digest RunningDigest<Digest>::finish() {
  Digest digest{};
  require(EVP_DigestFinal_ex(context_.get(), digest.data(), nullptr) == 1);
  return digest;
}

template class RunningDigest<Sha1>;
template class RunningDigest<Sha256>;

}  // namespace vezuz_izev
