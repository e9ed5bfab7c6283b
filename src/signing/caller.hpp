#pragma once

#include "signing/service.hpp"

namespace vezuz_izev {

// Who asks for a signature, and of whom.
struct Caller {
  std::shared_ptr<SigningService> service;
  std::string origin;
  std::string client_request_id;       // with the origin it is bound to one payload
  bool binds_only_while_open = false;  // a payload whose request has ended makes room for another
  std::optional<std::string> preferred_token_id;
  std::optional<std::string> description;
  std::shared_ptr<CancellationSignal> cancellation = std::make_shared<CancellationSignal>();
};

}  // namespace vezuz_izev
