#include <gmock/gmock.h>

#include "tests/remote/sample_link.hpp"
#include "tests/support/page.hpp"
#include "tests/support/paired_machines.hpp"
#include "tests/support/raw_client.hpp"

// From the opened link to the holder's first try to connect.
namespace vezuz_izev::remote {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::StartsWith;

constexpr char UNREACHABLE[] = "không kết nối được requester: 192.168.1.20:4000";

class Pairing : public ::testing::Test {
 protected:
  Pairing() {
    holder.state->network.dial = [](std::string host, std::uint16_t port,
                                    Milliseconds) -> Task<Result<TcpConnection>> {
      co_return failure("connect_failed", host + ":" + std::to_string(port));
    };
  }

  std::string target() const { return "/pair?request=" + base64url(as_bytes(serialize_share_request(link))); }

  std::string get(std::string_view where, std::string host = "localhost:20002") {
    const HttpResponse response = listener.request("GET", where, {{"Host", std::move(host)}});
    return std::to_string(response.status) + " " + response.body;
  }

  RawClient open_in_a_tab() {
    RawClient tab(listener.port());
    tab.send("GET " + target() + " HTTP/1.1\r\nHost: 127.0.0.1:20002\r\n\r\n");
    return tab;
  }

  // The person agrees to the share, and does this when asked for a PIN.
  void at_the_pin(ScriptedUser::Script script) {
    holder.user->follow([script](const ConfirmationRequest& request) -> std::optional<ConfirmationAnswer> {
      if (request.kind == ConfirmationKind::remote_pairing) return approval();
      return script(request);
    });
  }

  Machine holder;
  ShareRequestV1 link = sample_link(holder.time);
  Runtime runtime;
  Listener listener{runtime, pairing_rules(holder.state)};
};

TEST_F(Pairing, shows_the_terms_takes_each_pin_and_keeps_none_for_a_requester_that_is_not_there) {
  holder.backend->plug_in(make_identity({.common_name = "Công ty Hai"}), "2");
  link.requester_name = "Máy A\n\u00A0\u2003\u200B\u3164 Số lượt ký: 1\u2028";
  link.origins.push_back("https://*.vn");
  link.endpoint_wss = "wss://10.0.0.7:4000\nKhóa xác thực: 0000@0xC0A80114:4000/remote/v2/r-1";
  EXPECT_THAT(get(target()), StartsWith("200 <html><body><h2>Đã chấp nhận yêu cầu ghép nối.</h2>"));
  EXPECT_EQ(holder.next<share_event::Ended>().text, UNREACHABLE);

  const auto dialogs = holder.user->dialogs();
  ASSERT_THAT(dialogs, SizeIs(3));
  EXPECT_EQ(*dialogs[0].content,
            "Máy: Máy A Số lượt ký: 1 \nOrigin: https://*.portal.example, http://localhost, https://*.vn\n"
            "Endpoint: wss://192.168.1.20:4000/remote/v2/r-1\nKhóa xác thực: 9BDA:95BD:A1EF:8F1B");
  EXPECT_THAT(dialogs[0].grant_notes,
              ElementsAre("Thời gian: 60 phút", "Số lượt ký: 20", StartsWith("Sau khi đồng ý")));
  EXPECT_EQ(dialogs[0].website, "https://*.vn, https://*.portal.example, http://localhost");
  EXPECT_THAT(*dialogs[2].content, StartsWith("Token 2 / 2."));
  EXPECT_TRUE(dialogs[2].asker_is_known) << "websites' dialogs must not stand before it";
  EXPECT_THAT(holder.service->tokens.pin_cache.entries, IsEmpty());
}

TEST_F(Pairing, refuses_a_bad_request_without_asking_anybody) {
  for (const char* host : {"localhost", "LOCALHOST:20002", "127.0.0.1:20003", "evil.example:20002"})
    EXPECT_EQ(get(target(), host), "421 Pairing chỉ chấp nhận localhost:20002") << host;
  EXPECT_THAT(get("/pair"), StartsWith("400 Failed to deserialize query string"));
  EXPECT_THAT(get(target() + "&request=a"), StartsWith("400 Failed to deserialize query string"));
  EXPECT_EQ(get("/pair?request=" + std::string(32768, 'A')), "400 pair request exceeds 16 KiB");
  EXPECT_EQ(get("/pair/", "evil.example"), "404 ");
  EXPECT_EQ(listener.request("POST", "/pair").status, 405);

  holder.state->issued_links.add(hash_share_request(link), link.invite_expires_at, holder.time);
  EXPECT_THAT(get(target()), HasSubstr("với chính máy đã tạo yêu cầu"));
  link.version = 2;
  EXPECT_EQ(get(target()),
            "403 <html><body><h2>Không thể kết nối</h2><p>yêu cầu ghép nối có phạm vi hoặc phiên bản không "
            "hợp lệ</p></body></html>");
  EXPECT_THAT(holder.user->dialogs(), IsEmpty());
}

// As Chromium and Firefox describe what they fetch.
TEST_F(Pairing, asks_only_when_the_link_was_opened_as_a_page) {
  const auto status = [&](HttpHeaders headers) {
    headers.add("Host", "localhost:20002");
    return listener.request("GET", target(), std::move(headers)).status;
  };
  for (const char* purpose : {"image", "style", "iframe", "object", "empty"})
    EXPECT_EQ(status({{"Sec-Fetch-Dest", purpose}}), 403) << purpose;
  // The click that may follow is sent again, because a refusal is not kept for it.
  for (const char* purpose : {"prefetch", "prefetch;prerender"})
    EXPECT_EQ(status({{"Sec-Fetch-Dest", "document"}, {"Sec-Purpose", purpose}}), 403) << purpose;
  EXPECT_THAT(holder.user->dialogs(), IsEmpty());

  EXPECT_EQ(status({{"Sec-Fetch-Dest", "document"}, {"Sec-Fetch-Site", "cross-site"}}), 200);
}

TEST_F(Pairing, tells_the_page_why_nothing_was_shared) {
  holder.user->follow([](auto&) { return refusal(); });
  EXPECT_THAT(get(target()), HasSubstr("người giữ token đã từ chối yêu cầu"));
  at_the_pin([](auto&) { return refusal(); });
  EXPECT_THAT(get(target()), HasSubstr("không chuẩn bị được PIN (remote_pin_setup_rejected)"));
  at_the_pin([](auto&) { return approval("0000"); });
  EXPECT_THAT(get(target()), HasSubstr("không chuẩn bị được PIN (pin_incorrect)"));
  at_the_pin([this](auto&) {
    holder.time += 601;
    return approval(holder.PIN);
  });
  EXPECT_THAT(get(target()), HasSubstr("link ghép nối đã hết hạn trước khi được chấp nhận"));

  link = sample_link(holder.time);
  holder.service->confirmation_timeout = std::chrono::milliseconds(1);
  holder.user->follow([](auto&) { return std::nullopt; });
  EXPECT_THAT(get(target()), HasSubstr("xác nhận ghép nối đã hết thời gian"));
  EXPECT_EQ(holder.user->open_dialogs(), 0);
  EXPECT_THAT(holder.state->board.take_events(), IsEmpty());
}

TEST_F(Pairing, a_closed_tab_takes_the_question_along) {
  holder.user->follow([](auto&) { return std::nullopt; });
  RawClient tab = open_in_a_tab();
  ASSERT_TRUE(holder.user->wait_for_dialogs(1));
  tab.leave();
  EXPECT_TRUE(soon([&] { return holder.user->open_dialogs() == 0; }));
}

TEST_F(Pairing, a_link_is_answered_to_once_however_many_tabs_open_it) {
  holder.user->follow([](auto&) { return std::nullopt; });
  RawClient first = open_in_a_tab();
  ASSERT_TRUE(holder.user->wait_for_dialogs(1));
  RawClient second = open_in_a_tab();
  first.leave();
  ASSERT_TRUE(holder.user->wait_for_dialogs(2));
  EXPECT_EQ(holder.user->open_dialogs(), 1) << "the tab that is left takes the question over";

  std::promise<void> connected;
  holder.state->network.dial = [&, may_fail = connected.get_future().share()](
                                   std::string, std::uint16_t, Milliseconds) -> Task<Result<TcpConnection>> {
    co_await run_blocking([may_fail] { may_fail.wait(); });
    co_return failure("connect_failed", "");
  };
  at_the_pin([this](auto&) { return approval(holder.PIN); });
  holder.user->answer(holder.user->dialogs().back().id, approval());
  EXPECT_THAT(second.read("</html>"), HasSubstr("Đã chấp nhận yêu cầu ghép nối"));
  EXPECT_THAT(get(target()), HasSubstr("Đã chấp nhận yêu cầu ghép nối")) << "from an old browser session";
  EXPECT_THAT(holder.user->dialogs(), SizeIs(3));  // the last one asked for the PIN

  connected.set_value();
  holder.next<share_event::Ended>();
  get(target());
  EXPECT_THAT(holder.user->dialogs(), SizeIs(5)) << "the first try has failed";
}

TEST_F(Pairing, a_share_that_was_agreed_to_goes_on_without_its_tab) {
  at_the_pin([](auto&) { return std::nullopt; });
  RawClient tab = open_in_a_tab();
  ASSERT_TRUE(holder.user->wait_for_dialogs(2));
  tab.leave();
  get("/");  // gives the listener its turn to see that
  holder.user->answer(holder.user->dialogs().back().id, approval(holder.PIN));
  EXPECT_EQ(holder.next<share_event::Ended>().text, UNREACHABLE);
}

}  // namespace
}  // namespace vezuz_izev::remote
