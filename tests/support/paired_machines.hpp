#pragma once

#include <thread>

#include "foundation/encoding.hpp"
#include "remote/holder/consent.hpp"
#include "remote/remote.hpp"
#include "signing/signing.hpp"
#include "tests/support/signing_setup.hpp"

// Both ends of a share in one process, over loopback.
namespace vezuz_izev::testing {

inline constexpr char SHARED_ORIGIN[] = "https://hoadon.portal.example";

// Sessions change within microseconds, and some tests wait for them a thousand times.
inline bool soon(const std::function<bool()>& condition) {
  const auto deadline = steady_time() + std::chrono::seconds(60);
  while (!condition()) {
    if (steady_time() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
  return true;
}

// A signing service with its sharing state. Time stands until it is moved.
struct Machine : SigningSetup {
  Machine() {
    service->clock = [this] { return UtcTime(std::chrono::seconds(time + clock_set_by)); };
    state->passing_time = [this] { return SteadyTime(std::chrono::seconds(time)); };
    state->limits.clock = [this] { return SteadyTime(std::chrono::seconds(link_time)); };
    state->network.own_address = [] { return "127.0.0.1"; };
    state->limits.step = state->limits.last_words = state->limits.proof;
    state->limits.look_around = std::chrono::milliseconds(5);
    state->limits.first_retry = state->limits.longest_retry = std::chrono::milliseconds(1);
  }

  // Waits for the next event of this kind, and passes over the others.
  template <class Kind>
  Kind next() {
    const bool came = soon([this] {
      std::ranges::move(state->board.take_events(), std::back_inserter(events));
      while (!events.empty() && !std::holds_alternative<Kind>(events.front())) events.pop_front();
      return !events.empty();
    });
    if (!came) throw std::runtime_error("the window was not told");
    Kind event = std::get<Kind>(events.front());
    events.pop_front();
    return event;
  }

  std::vector<TokenCertificateEntry> borrowed_tokens() const {
    return snapshot_remote_tokens(*service->remote_tokens);
  }
  bool can_sign_remotely() const {
    return std::ranges::any_of(borrowed_tokens(), [this](const TokenCertificateEntry& token) {
      return shared_token_is_granted(*service, SHARED_ORIGIN, 1, token.token_id);
    });
  }
  std::vector<SharedMachineRow> shared_machines() const {
    return state->board.shared_machines(service->clock());
  }

  std::atomic<remote::UnixSeconds> time = remote::unix_seconds(system_time());
  std::atomic<remote::UnixSeconds> clock_set_by = 0;  // somebody
  std::atomic<int> link_time = 0;                     // by which a link's silence counts, in seconds
  std::shared_ptr<RemoteSharingState> state = std::make_shared<RemoteSharingState>(service);
  std::deque<RemoteShareEvent> events;
};

// What a holder makes of the link, but for the one check that keeps it from loopback.
inline remote::Invitation loopback_invitation(const std::string& link, remote::UnixSeconds now) {
  const auto request = remote::decode_pair_request(link.substr(link.find('=') + 1)).value();
  auto on_the_lan = request;
  on_the_lan.endpoint_wss.replace(std::size("wss://") - 1, 3, "10");
  auto invitation = remote::check_share_request(on_the_lan, now).value();
  invitation.request = request;
  invitation.request_hash = remote::hash_share_request(request);
  invitation.host = "127.0.0.1";
  return invitation;
}

// Both people approve everything; the temporary PIN is the token's.
struct PairedMachines {
  PairedMachines() {
    requester.backend->unplug(requester.token.token_id);
    requester.time = holder.time.load();
  }

  remote::Invitation invite(std::uint32_t max_signatures = 20) {
    start_share_request(requester.state, {{"https://*.portal.example"}, 3600, max_signatures}).value();
    return loopback_invitation(requester.next<share_event::LinkReady>().link, requester.time);
  }

  Result<> accept(remote::Invitation invitation) {
    CancellationSignal never;
    return runtime.run(remote::confirm_and_start_share(holder.state, std::move(invitation), never));
  }

  void pair(std::uint32_t max_signatures = 20) {
    accept(invite(max_signatures)).value();
    requester.next<share_event::Connected>();
    if (!soon([this] { return requester.can_sign_remotely(); }))
      throw std::runtime_error("no token is shared");
  }

  Caller caller() const {
    return {.service = requester.service, .origin = SHARED_ORIGIN, .client_request_id = new_uuid()};
  }

  // "signed", or the error's code.
  std::string sign(Caller who) {
    const auto signature = runtime.run(sign_digest(std::move(who), base64(Sha256{})));
    return signature ? "signed" : signature.error().code;
  }
  std::string sign() { return sign(caller()); }

  // The holder plugs it in and has its PIN in memory.
  void share_another_token(const std::string& name) {
    const auto token = holder.backend->plug_in(make_identity(), name);
    runtime.run(refresh_token_list(*holder.service)).value();
    const std::string outcome = sign({.service = holder.service,
                                      .origin = SHARED_ORIGIN,
                                      .client_request_id = name,
                                      .preferred_token_id = token.token_id});
    if (outcome != "signed") throw std::runtime_error(outcome);
  }

  Machine holder, requester;
  Runtime runtime;
  PairingReady ready{requester.state, runtime.executor()};
};

}  // namespace vezuz_izev::testing
