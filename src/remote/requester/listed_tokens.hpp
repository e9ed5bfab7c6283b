#pragma once

#include "remote/requester/request_channel.hpp"
#include "remote/sharing_state.hpp"
#include "remote/wire/share_request.hpp"

namespace vezuz_izev::remote {

// The holder's tokens as this machine lists them, and the channel that leads to them. Both go with this
// object, however its session ends; it never touches the tokens of another.
class ListedTokens {
 public:
  ListedTokens(RemoteSharingState& state, const ShareRequestV1& share, WallClock clock)
      : state_(state), share_(share), clock_(std::move(clock)) {}
  ListedTokens(const ListedTokens&) = delete;
  ListedTokens& operator=(const ListedTokens&) = delete;
  ~ListedTokens() { withdraw(); }

  Channel<RemoteSignRequest>& requests() { return channel_->queue(); }

  // In place of the last one. A token whose certificate is out of date is left out.
  Task<Result<>> take_snapshot(TokenSnapshot snapshot);

  void set_remote_session_quota(std::uint32_t remaining_signatures);
  void mark_reconnecting();  // until the next snapshot
  void withdraw();           // for good

 private:
  void replace(std::vector<RemoteTokenEntry> entries);
  void change(const std::function<void(TokenCertificateEntry&)>& change_one);

  RemoteSharingState& state_;
  const ShareRequestV1& share_;
  const WallClock clock_;
  std::shared_ptr<RequestChannel> channel_ = std::make_shared<RequestChannel>(state_.limits);
};

}  // namespace vezuz_izev::remote
