#pragma once

#include "net/websocket.hpp"
#include "remote/sharing_state.hpp"
#include "remote/wire/messages.hpp"

// One connection between holder and requester. A session may use several, one after the other.
namespace vezuz_izev::remote {

inline constexpr std::size_t REMOTE_MESSAGE_MAX_BYTES = 36 << 20;  // the largest document, in Base64
inline constexpr std::size_t WEBSOCKET_MESSAGE_LIMIT = 64 << 20;

// A failure's message is the text for people; its code says what follows.
inline constexpr char LINK_LOST[] = "link_lost";            // the session may be resumed
inline constexpr char SESSION_FAILED[] = "session_failed";  // it is over, and the peer must hear it
inline constexpr char SESSION_CLOSED[] = "session_closed";  // it is over, as the peer has said
inline constexpr char MESSAGE_TOO_LARGE[] = "remote_message_too_large";  // nothing was sent, nothing is lost

// How one end speaks of the other when the link goes.
struct PeerTexts {
  std::string_view closed;
  std::string_view broken;  // before the reason
  std::string_view silent;
};

// A step of connecting that failed: `late` when its time was over, else the reason behind `failed`.
std::unexpected<ServiceError> step_failure(const ServiceError& error, std::string_view late,
                                           std::string_view failed);

// For one task. Pings are answered whatever that task is doing.
class Link {
 public:
  Link(WebSocket socket, const ShareLimits& limits, const PeerTexts& peer)
      : socket_(std::move(socket)), limits_(limits), peer_(peer) {
    socket_.let_pings_through();
  }

  // However slow the line is, as long as the peer is heard.
  Task<Result<>> send(RemoteMessage message);

  // ---- In a handshake

  Task<Result<RemoteMessage>> receive(Milliseconds limit);

  // ---- In a session

  Event& arrival() { return socket_.arrival(); }
  Task<Result<RemoteMessage>> take_arrival();

  // To be called at every look around: pings the peer now and then, unless it has been silent for too long.
  Task<Result<>> heartbeat();

  // The peer has said that it may say nothing for so long. Once it is heard again, it has no more than the
  // usual time.
  void expect_silence(std::chrono::seconds duration);

  SteadyTime last_heard();  // as exactly as somebody has looked
  bool peer_is_silent();    // for longer than it may be

  // One that cannot be reached has not; one whose program is busy has.
  bool peer_has_taken_all() const { return socket_.peer_has_taken_all(); }

  // A send can fail on a connection whose peer has just ended the session. Gives that end where it has
  // arrived, else `error`.
  Task<ServiceError> true_end(ServiceError error);

  // Tries for a moment, and no more. The peer's answer is that it ends, too: until then the words may be lost
  // when this program goes.
  Task<> say_goodbye(std::string reason);

 private:
  Task<> close_session(std::string reason);
  Task<Result<>> written(Task<Result<>> writing, std::string_view failed);
  Task<bool> wait_while_heard(TaskHandle writing);  // false when the peer fell silent first

  WebSocket socket_;
  ShareLimits limits_;
  const PeerTexts& peer_;
  SteadyTime next_ping_ = limits_.clock() + limits_.heartbeat;

  std::size_t signs_of_life_ = 0;  // of which we know
  SteadyTime last_heard_ = limits_.clock();
  std::chrono::seconds expected_silence_{};
};

}  // namespace vezuz_izev::remote
