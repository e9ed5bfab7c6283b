#pragma once

#include "foundation/encoding.hpp"
#include "remote/wire/share_request.hpp"

namespace vezuz_izev::remote {

// Passes every check, and leads nowhere.
inline ShareRequestV1 sample_link(UnixSeconds now) {
  return {.request_id = "r-1",
          .requester_name = "Kế toán · Linux",
          .endpoint_wss = "wss://192.168.1.20:4000/remote/v2/r-1",
          .tls_certificate_base64url = "AA",
          .approval_key = {.key_base64url = base64url(Bytes(65, 4))},
          .origins = {"https://*.portal.example", "http://localhost"},
          .duration_seconds = 3659,
          .max_signatures = 20,
          .invite_expires_at = now + INVITE_SECONDS,
          .holder_connect_secret_base64url = base64url(Bytes(32, 7))};
}

}  // namespace vezuz_izev::remote
