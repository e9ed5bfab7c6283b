#pragma once

#include <memory>

#include "foundation/crypto.hpp"

struct evp_md_ctx_st;

namespace vezuz_izev {

// The `Sha1` or `Sha256` of bytes that come piece by piece.
template <class Digest>
class RunningDigest {
 public:
  RunningDigest();

  void add(ByteView piece);
  Digest finish();

 private:
  std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context_;
};

using RunningSha256 = RunningDigest<Sha256>;

}  // namespace vezuz_izev
