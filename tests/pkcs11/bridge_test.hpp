#pragma once

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "bridge-protocol/bridge_protocol.hpp"
#include "foundation/encoding.hpp"
#include "tests/support/home.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/running_bridge.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::testing {

using namespace bridge_protocol;

// The bridge over real sockets, and a caller who holds its key.
class BridgeTest : public HomeTest {
 protected:
  std::string request_text(std::string_view method, std::string_view path, std::string_view body) {
    const std::uint64_t now = timestamp_of(system_time());
    nonce = new_uuid();
    return fmt::format(
        "{} {} HTTP/1.1\r\nHost: 127.0.0.1:{}\r\nAuthorization: HMAC-SHA256 {}\r\n"
        "x-vezuz-izev-timestamp: {}\r\nx-vezuz-izev-nonce: {}\r\nContent-Length: {}\r\n"
        "Connection: close\r\n\r\n{}",
        method, path, port, request_mac(key, method, path, now, nonce, as_bytes(body)), now, nonce,
        body.size(), body);
  }

  // "200 " and the body, or "403 signing_rejected"; with " unsigned" behind it when no proof fits the reply.
  std::string exchange(const std::string& request) {
    const std::string reply = reply_to(port, request);
    if (!reply.contains("\r\n\r\n")) return "no reply";
    const std::string status = reply.substr(9, 3);
    const std::string body = reply.substr(reply.find("\r\n\r\n") + 4);
    const auto refusal = read_record<ErrorEnvelope>(body);
    message = refusal ? refusal->error.message : "";
    const std::string mac = reply_mac(key, nonce, static_cast<unsigned>(std::stoi(status)), as_bytes(body));
    const bool is_signed = reply.contains("\r\nx-vezuz-izev-response-hmac: " + mac + "\r\n");
    return status + " " + (refusal ? refusal->error.code : body) + (is_signed ? "" : " unsigned");
  }

  std::string get(std::string_view path) { return exchange(request_text("GET", path, "")); }
  std::string post(std::string_view path, const auto& record) {
    return exchange(request_text("POST", path, write_record(record)));
  }

  template <class Response>
  static Response record_in(const std::string& reply) {
    auto record = read_record<Response>(reply.substr(4));
    EXPECT_TRUE(record) << reply;
    return record.value_or(Response{});
  }

  void leave_dialogs_open() {
    bridge.user->follow([](const auto&) { return std::nullopt; });
  }

  // The token of another machine, which is that of `bridge` under another name.
  TokenCertificateEntry share_token(std::vector<std::string> origins,
                                    std::shared_ptr<RemoteHolder> session = nullptr) {
    TokenCertificateEntry token = bridge.token;
    token.token_id = "remote:1";
    token.remote = true;
    token.authentication_label = "Máy kế toán";
    bridge.service->remote_tokens->entries[token.token_id] = {token, bridge.token.token_id,
                                                              std::move(origins), std::move(session)};
    return token;
  }

  ReportedCaller caller{4711, "hoadon", "/opt/hoadon"};
  std::atomic<SteadyTime> now{};
  std::atomic<int> clock_readings = 0;
  RunningBridge bridge{home, {.lease_sweep_interval = Milliseconds(20), .clock = [this] {
                                ++clock_readings;
                                return now.load();
                              }}};
  const std::uint16_t port = bridge.server.port();
  const std::string key = read(home / "pkcs11-agent.key").substr(0, 43);
  std::string nonce;    // of the last request
  std::string message;  // of the last refusal
};

}  // namespace vezuz_izev::testing
