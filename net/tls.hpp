#pragma once

#include <boost/asio/ssl/context.hpp>

#include "net/connection.hpp"

namespace vezuz_izev {

struct TlsIdentity::Context : asio::ssl::context {
  using context::context;
};

// Trusts nothing but the pinned certificate.
Result<std::shared_ptr<asio::ssl::context>> pinning_context(const PinnedServer& server);

}  // namespace vezuz_izev
