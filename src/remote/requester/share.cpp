#include <fmt/format.h>

#include <set>

#include "foundation/encoding.hpp"
#include "foundation/url.hpp"
#include "net/self_signed.hpp"
#include "remote/remote.hpp"
#include "remote/requester/session.hpp"
#include "remote/requester/temporary_pin.hpp"
#include "remote/share_lifetime.hpp"

namespace vezuz_izev {
namespace {

using namespace remote;

std::unexpected<ServiceError> share_failure(std::string text) {
  return failure("share_failed", std::move(text));
}

// "*" is a legal part of a host, so wildcard patterns pass as they are.
Result<std::string> normalize_grant_origin(const std::string& origin) {
  const auto url = parse_url(origin);
  if (!url) return share_failure(fmt::format("Origin không hợp lệ: {}", origin));
  if ((url->scheme != "http" && url->scheme != "https") || url->path != "/" || url->query || url->fragment)
    return share_failure(fmt::format("Origin phải ở dạng scheme://host[:port]: {}", origin));
  return url->origin();
}

Result<> check_and_normalize(ShareRequestInput& input) {
  for (std::string& origin : input.origins) {
    auto normalized = normalize_grant_origin(origin);
    if (!normalized) return pass_on(normalized);
    origin = std::move(*normalized);
  }
  if (!scope_is_within_bounds(input.origins.size(), input.duration_seconds, input.max_signatures))
    return share_failure("origin, thời gian hoặc quota không hợp lệ");

  std::set<std::string_view> seen;
  for (const std::string& origin : input.origins)
    if (!seen.insert(origin).second)
      return share_failure(fmt::format("Origin bị trùng sau khi chuẩn hóa: {}", origin));
  return {};
}

Task<Result<IssuedShare>> set_up_share(const RemoteSharingState& state, ShareRequestInput input) {
  if (auto valid = check_and_normalize(input); !valid) co_return pass_on(valid);
  const auto address = state.network.own_address();
  if (!address) co_return share_failure("không tìm được địa chỉ IPv4 LAN của máy này");
  auto pin = co_await choose_temporary_pin(*state.service);
  if (!pin) co_return pass_on(pin);

  auto server = make_self_signed_server(std::string(REQUESTER_TLS_SERVER_NAME));
  if (!server)
    co_return share_failure(fmt::format("không tạo được certificate phiên: {}", server.error().message));
  auto socket = BoundSocket::open(*address, 0);
  if (!socket) co_return share_failure(fmt::format("không mở được cổng WSS: {}", socket.error().message));

  ApprovalKey key = ApprovalKey::generate();
  Bytes secret(CONNECT_SECRET_SIZE);
  random_bytes(secret);
  const std::string id = new_uuid();
  const ShareRequestV1 request{.request_id = id,
                               .requester_name = machine_display_name(),
                               .endpoint_wss = session_endpoint(*address, socket->port(), id),
                               .tls_certificate_base64url = base64url(server->certificate),
                               .approval_key = {.key_base64url = base64url(key.public_key()),
                                                .authentication_label = std::string(TEMPORARY_PIN_LABEL)},
                               .origins = std::move(input.origins),
                               .duration_seconds = input.duration_seconds,
                               .max_signatures = input.max_signatures,
                               .invite_expires_at = now(state) + INVITE_SECONDS,
                               .holder_connect_secret_base64url = base64url(secret)};
  auto listener = std::make_unique<TcpAcceptor>(co_await asio::this_coro::executor, std::move(*socket));
  co_return IssuedShare{.request = request,
                        .request_hash = hash_share_request(request),
                        .connect_secret = std::move(secret),
                        .approval_key = std::move(key),
                        .temporary_pin = std::move(*pin),
                        .identity = std::move(server->identity),
                        .listener = std::move(listener)};
}

// The link leads to the pairing endpoint of whichever machine opens it.
void publish_share_request(RemoteSharingState& state, const ShareStopSignal& stop, const IssuedShare& share) {
  state.issued_links.add(share.request_hash, share.request.invite_expires_at, now(state));
  const std::string record = base64url(as_bytes(serialize_share_request(share.request)));
  state.active_share.report(
      stop, share_event::LinkReady{fmt::format("http://127.0.0.1:{}/pair?request={}", PAIRING_PORT, record)});
}

// A link is good for one connection, whoever makes it.
Task<Result<Link>> await_first_connection(RemoteSharingState& state, Event& stop, const IssuedShare& share) {
  std::optional<TcpConnection> connection;
  co_await run_for_the_life_of_a_share(state, keep_value(share.listener->accept(), connection), stop,
                                       {clock_from_now_on(state), share.request.invite_expires_at});
  if (!connection) co_return share_failure("link kết nối token từ xa đã hết hạn");
  co_return co_await accept_holder_connection(state.limits, share.identity, std::move(*connection));
}

// What a session needs, as far as it has come.
struct ShareParts {
  std::optional<IssuedShare> issued;
  std::optional<Link> link;
  std::optional<RequesterGrant> grant;
};

Task<Result<>> find_holder(RemoteSharingState& state, const ShareStopSignal& stop, ShareRequestInput input,
                           ShareParts& parts) {
  auto issued = co_await set_up_share(state, std::move(input));
  if (!issued) co_return pass_on(issued);
  parts.issued.emplace(std::move(*issued));
  publish_share_request(state, stop, *parts.issued);

  auto link = co_await await_first_connection(state, *stop, *parts.issued);
  if (!link) co_return pass_on(link);
  parts.link.emplace(std::move(*link));
  auto grant = co_await answer_challenge(state, *parts.issued, *parts.link);
  if (!grant) co_return pass_on(grant);
  parts.grant.emplace(std::move(*grant));
  co_return Result<>{};
}

Task<> run_requester_share_task(std::shared_ptr<RemoteSharingState> state, ShareStopSignal stop,
                                ShareRequestInput input) {
  ShareParts parts;
  const auto finish = [&](RemoteShareEvent last_event) {
    parts.issued.reset();  // its port is closed when the window hears of the end
    state->active_share.finish(stop, std::move(last_event));
  };
  std::optional<Result<>> found;
  co_await run_for_the_life_of_a_share(
      *state, keep_value(find_holder(*state, stop, std::move(input), parts), found), *stop);
  if (parts.grant) {
    std::string end = co_await run_requester_session(*state, stop, *parts.issued, std::move(*parts.grant),
                                                     std::move(*parts.link));
    finish(share_event::Ended{std::move(end)});
  } else if (found) {
    finish(share_event::ShareFailed{std::move(found->error().message)});
  } else if (parts.link) {
    co_await parts.link->say_goodbye(SHARE_ENDED_TEXT);  // the holder may have accepted by now
  }
}

}  // namespace

Result<> start_share_request(const std::shared_ptr<RemoteSharingState>& state, ShareRequestInput input) {
  const auto begin = [&](ShareStopSignal stop) {
    return run_requester_share_task(state, std::move(stop), std::move(input));
  };
  if (state->active_share.replace(begin)) return {};
  return failure("remote_unavailable",
                 fmt::format("dịch vụ ghép nối localhost:{} chưa sẵn sàng", PAIRING_PORT));
}

PairingReady::PairingReady(std::shared_ptr<RemoteSharingState> state, const asio::any_io_executor& executor)
    : state_(std::move(state)) {
  state_->active_share.open(runtime_of(executor));
}

PairingReady::~PairingReady() {
  state_->active_share.close();
  state_->closing.fire();
}

Task<> shares_to_end(std::shared_ptr<RemoteSharingState> state) {
  co_await end_within(state->limits.last_words, state->tasks.all_ended());
}

}  // namespace vezuz_izev
