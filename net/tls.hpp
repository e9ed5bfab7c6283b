#pragma once

#include <boost/asio/ssl/context.hpp>

#include "net/connection.hpp"

namespace vezuz_izev {

struct TlsIdentity::Context : asio::ssl::context {
  using context::context;
};

struct OpensslDeleter {
  void operator()(BIGNUM* number) const { BN_free(number); }
  void operator()(BIO* bio) const { BIO_free(bio); }
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(X509* certificate) const { X509_free(certificate); }
  void operator()(X509_EXTENSION* extension) const { X509_EXTENSION_free(extension); }
};

template <class T>
using Openssl = std::unique_ptr<T, OpensslDeleter>;

std::string last_tls_reason();

// Trusts nothing but the pinned certificate.
Result<std::shared_ptr<asio::ssl::context>> pinning_context(const PinnedServer& server);

}  // namespace vezuz_izev
