#pragma once

#include <span>

#include "bridge-protocol/records.hpp"
#include "integrations/pkcs11/agent_key.hpp"
#include "net/http.hpp"

namespace vezuz_izev::pkcs11 {

// What a route has to say, before it is signed.
struct Reply {
  unsigned status = 200;
  std::string body;
};

template <class Record>
Reply answer(const Record& record) {
  return {200, bridge_protocol::write_record(record)};
}

struct CodeStatus {
  std::string_view code;
  unsigned status;
};

Reply refusal(unsigned status, ServiceError error);
Reply refusal(std::span<const CodeStatus> statuses, unsigned other_status, ServiceError error);

// An error of a driver or a share as the module knows it: a blocked PIN is `pin_locked` there.
ServiceError in_module_words(ServiceError error);

HttpResponse sign_bridge_response(const AgentKey& key, std::string_view nonce, Reply reply);

// For whoever has not proven that he holds the key.
HttpResponse bridge_plain_error_response(unsigned status, std::string code, std::string message);

}  // namespace vezuz_izev::pkcs11
