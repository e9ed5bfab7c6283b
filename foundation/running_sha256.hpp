#pragma once

#include <memory>

#include "foundation/crypto.hpp"

struct evp_md_ctx_st;

namespace vezuz_izev {

// The SHA-256 of bytes that come piece by piece.
class RunningSha256 {
 public:
  RunningSha256();

  void add(ByteView piece);
  Sha256 finish();

 private:
  std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context_;
};

}  // namespace vezuz_izev
