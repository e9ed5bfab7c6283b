#include "api/session.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "api/replies.hpp"
#include "api/requests.hpp"
#include "foundation/text.hpp"
#include "signing/origins.hpp"
#include "signing/permissions.hpp"
#include "signing/signing.hpp"
#include "signing/token_choice.hpp"

namespace vezuz_izev::api {
namespace {

constexpr std::uint16_t POLICY_VIOLATION = 1008;
const ServiceError NO_UPLOAD_REQUESTED{"unexpected_binary", "no PDF upload was requested"};

// Whether the session reads the page's next request.
enum class Next { request, end };

// A value, or what follows now that the page has been told why there is none.
template <class T>
using Step = std::expected<T, Next>;

struct Session {
  WebSocket socket;
  std::string origin;  // canonical
  std::shared_ptr<SigningService> service;
  MainApiLimits limits;
};

Task<Next> send(Session& session, std::string text) {
  const auto sent = co_await session.socket.send(std::move(text));
  co_return sent ? Next::request : Next::end;
}

Task<Next> succeed(Session& session, const std::string& request_id, JsonObject data) {
  co_return co_await send(session, success_reply(request_id, std::move(data)));
}

// An error that cannot be sent changes nothing: the next read tells that the page has gone.
Task<Next> refuse(Session& session, const std::string& request_id, ServiceError error) {
  co_await send(session, error_reply(request_id, error));
  co_return Next::request;
}

Task<bool> answer_busy(WebSocket& socket, std::string running_request_id, WebSocketMessage message) {
  std::string reply;
  if (message.is_text) {
    const ServiceError busy{"request_in_progress",
                            fmt::format("request {} is waiting for local confirmation", running_request_id)};
    reply = error_reply(request_id_of(message.data), busy);
  } else {
    reply = error_reply(
        "unknown", {"unexpected_binary", "no PDF upload was requested while local confirmation was pending"});
  }
  co_await socket.send(std::move(reply));
  co_return true;
}

// Runs an operation that may wait for the person. It ends when the page goes away.
template <class T>
Task<Step<T>> while_page_waits(Session& session, const std::string& request_id, Task<Result<T>> operation) {
  MessageAnswer answer = [&session, &request_id](WebSocketMessage message) {
    return answer_busy(session.socket, request_id, std::move(message));
  };
  auto result = co_await run_while_connected(session.socket, std::move(operation), std::move(answer));
  if (!result) co_return std::unexpected(Next::end);
  if (*result) co_return std::move(**result);
  const Next next = co_await refuse(session, request_id, result->error());
  co_return std::unexpected(next);
}

Task<Step<std::string>> pair_website(Session& session, const std::string& request_id) {
  // Where nobody is asked, a request right behind this one is not refused: it waits for its turn.
  if (session.service->store->website_is_paired(session.origin).value_or(false)) {
    trust(co_await asio::this_coro::executor);  // it may have been paired since this page came
    co_return session.origin;
  }
  auto pairing = confirm_website_pairing(*session.service, session.origin, *session.socket.peer_gone());
  co_return co_await while_page_waits(session, request_id, std::move(pairing));
}

Result<bool> website_may_use(SigningService& service, const std::string& origin,
                             const TokenCertificateEntry& entry) {
  if (entry.remote) return shared_token_is_granted(service, origin, 1, entry.token_id);
  auto allowed = service.store->token_is_allowed_for_website(origin, entry.token_id);
  if (!allowed) return pass_on(allowed);
  return *allowed;
}

Result<JsonArray> token_records(SigningService& service, const std::string& origin,
                                std::vector<TokenCertificateEntry> entries) {
  std::ranges::stable_sort(entries, {}, [](const auto& entry) { return lower_case(entry.display_name); });
  JsonArray records;
  for (const TokenCertificateEntry& entry : entries) {
    const auto allowed = website_may_use(service, origin, entry);
    if (!allowed) return pass_on(allowed);
    records.push_back(token_record(entry, *allowed));
  }
  return records;
}

Task<Next> handle(Session& session, Hello message) {
  co_return co_await succeed(session, message.request_id, greeting(session.origin));
}

Task<Next> handle(Session& session, ListTokens message) {
  const auto paired = co_await pair_website(session, message.request_id);
  if (!paired) co_return paired.error();
  auto entries = co_await refresh_token_list(*session.service);
  if (!entries) co_return co_await refuse(session, message.request_id, entries.error());
  auto records = token_records(*session.service, session.origin, std::move(*entries));
  if (!records) co_return co_await refuse(session, message.request_id, records.error());
  JsonObject data;
  data.add("tokens", std::move(*records));
  co_return co_await succeed(session, message.request_id, std::move(data));
}

Task<Next> handle(Session& session, GetRequest message) {
  const auto paired = co_await pair_website(session, message.request_id);
  if (!paired) co_return paired.error();
  const auto stored = session.service->store->find_request(message.signing_request_id);
  if (!stored) co_return co_await refuse(session, message.request_id, stored.error());
  // Another website's request looks like one that never was.
  if (!*stored || (*stored)->origin != session.origin) {
    ServiceError unknown{"request_not_found", "signing request was not found"};
    co_return co_await refuse(session, message.request_id, std::move(unknown));
  }
  JsonObject data;
  data.add("request", request_record(**stored));
  co_return co_await succeed(session, message.request_id, std::move(data));
}

Caller caller_of(const Session& session, const auto& message) {
  return {.service = session.service,
          .origin = session.origin,
          .client_request_id = message.request_id,
          .preferred_token_id = message.token_id,
          .description = message.description,
          .cancellation = session.socket.peer_gone()};
}

// A page learns a token's identifier after it was allowed, and anybody who has a signature of the token can
// work it out. So whoever guesses one must not hear whether the token is here.
Task<Next> handle(Session& session, SignDigest message) {
  if (!message.token_id.value_or("").empty()) {
    const auto paired = co_await pair_website(session, message.request_id);
    if (!paired) co_return paired.error();
  }
  auto signing = sign_digest(caller_of(session, message), message.digest_base64);
  const auto signature = co_await while_page_waits(session, message.request_id, std::move(signing));
  if (!signature) co_return signature.error();
  co_return co_await succeed(session, message.request_id, signed_digest_record(*signature));
}

Task<Step<Bytes>> receive_upload(Session& session, const SignPdf& message) {
  Deadline deadline(co_await asio::this_coro::executor, session.limits.upload_wait);
  ServiceError refusal;
  if (co_await first_of(session.socket.arrival(), deadline.passed()) == 1) {
    refusal = {"upload_timeout", "PDF upload did not arrive within 30 seconds"};
  } else {
    auto upload = co_await session.socket.receive();
    if (!upload) co_return std::unexpected(Next::end);
    if (!upload->is_text && upload->data.size() == message.byte_length)
      co_return copy_bytes(as_bytes(upload->data));
    refusal = upload->is_text
                  ? ServiceError{"invalid_request", "PDF upload must be a binary WebSocket frame"}
                  : ServiceError{"invalid_pdf_length", fmt::format("expected {} PDF bytes but received {}",
                                                                   message.byte_length, upload->data.size())};
  }
  const Next next = co_await refuse(session, message.request_id, std::move(refusal));
  co_return std::unexpected(next);
}

Task<Next> handle(Session& session, SignPdf message) {
  const auto paired = co_await pair_website(session, message.request_id);
  if (!paired) co_return paired.error();
  JsonObject ready{{"phase", "upload_ready"}, {"maxBytes", LARGEST_PDF}};
  if (co_await succeed(session, message.request_id, std::move(ready)) == Next::end) co_return Next::end;
  auto upload = co_await receive_upload(session, message);
  if (!upload) co_return upload.error();

  auto signing = sign_website_pdf(caller_of(session, message), std::move(*upload), message.file_name);
  const auto result = co_await while_page_waits(session, message.request_id, std::move(signing));
  if (!result) co_return result.error();

  JsonObject record = signed_pdf_record(*result);
  record.add("phase", "signed_pdf");
  if (co_await succeed(session, message.request_id, std::move(record)) == Next::end) co_return Next::end;
  WebSocketMessage document{std::string(as_text(result->pdf)), false};
  const auto sent = co_await session.socket.send(std::move(document));
  co_return sent ? Next::request : Next::end;
}

Task<Next> answer(Session& session, WebSocketMessage message) {
  if (!message.is_text) co_return co_await refuse(session, "unknown", NO_UPLOAD_REQUESTED);
  if (message.data.size() > TEXT_LIMIT) {
    ServiceError too_large{"request_too_large", "WebSocket message exceeds 16 KiB"};
    co_return co_await refuse(session, "unknown", std::move(too_large));
  }
  auto request = parse_api_message(message.data);
  if (!request) co_return co_await refuse(session, "unknown", request.error());
  auto handled = std::visit([&](auto& known) { return handle(session, std::move(known)); }, *request);
  co_return co_await std::move(handled);
}

Result<std::string> session_origin(const std::optional<std::string>& header) {
  if (!header) return failure("missing_origin", "browser WebSocket requests must include an Origin header");
  return validate_origin(*header);
}

}  // namespace

Task<> run_api_websocket_session(WebSocket socket, std::optional<std::string> origin_header,
                                 std::shared_ptr<SigningService> service, MainApiLimits limits) {
  const auto origin = session_origin(origin_header);
  if (!origin) {
    co_await socket.send(error_reply("session", origin.error()));
    co_await socket.close(POLICY_VIOLATION, "website not authorized");
    co_return;
  }

  Session session{std::move(socket), *origin, std::move(service), limits};
  Next next = co_await succeed(session, "session", greeting(session.origin));
  while (next == Next::request) {
    auto message = co_await session.socket.receive();
    if (!message) break;
    next = co_await answer(session, std::move(*message));
  }
}

}  // namespace vezuz_izev::api
