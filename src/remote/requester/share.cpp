#include <fmt/format.h>

#include "remote/remote.hpp"

namespace vezuz_izev {

// Nothing serves the pairing port yet.
Result<> start_share_request(const std::shared_ptr<RemoteSharingState>&, ShareRequestInput) {
  return failure("remote_unavailable",
                 fmt::format("dịch vụ ghép nối localhost:{} chưa sẵn sàng", PAIRING_PORT));
}

}  // namespace vezuz_izev
