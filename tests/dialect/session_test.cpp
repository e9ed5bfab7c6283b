#include <gtest/gtest.h>

#include "dialect/dialect.hpp"
#include "signing/permissions.hpp"
#include "signing/signing.hpp"
#include "tests/support/page.hpp"
#include "tests/support/signing_setup.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using testing::Page;

constexpr std::size_t MESSAGE_LIMIT = 100;

Admission admit(const HttpRequest& request) {
  auto origin = page_origin(request.headers, LOCAL_PROGRAM_ORIGIN);
  if (!origin) return std::unexpected(text_response(403, origin.error().message));
  return *origin;
}

// "alone" and "in turn" have the person asked, up to three times, and "sign" has them asked for a signature;
// "hush" gets no reply; all else is echoed.
Task<Reply> answer(PageSession& page, std::string text) {
  if (text == "hush") co_return std::nullopt;
  if (text == "sign") {
    const auto signature = co_await sign_digest(page.caller(new_uuid()), base64(Sha256{}));
    co_return signature ? "signed" : signature.error().code;
  }
  if (text != "alone" && text != "in turn") co_return page.origin() + " said " + text;
  page.running_command = text;
  for (int attempt = 0; attempt < 3; ++attempt) {
    auto pairing = confirm_website_pairing(page.service(), page.origin(), page.cancellation());
    auto waiting =
        text == "alone" ? page.exclusively(std::move(pairing)) : page.keeping_frames(std::move(pairing));
    if (co_await std::move(waiting)) co_return "paired";
  }
  co_return "refused";
}

Reply refuse_binary(PageSession&, std::string_view) {
  return "text only";
}

Reply busy(PageSession& page, std::string_view frame) {
  return std::string(frame) + " came during " + page.running_command;
}

const Dialect DIALECT{.path = "/plugin",
                      .message_limit = MESSAGE_LIMIT,
                      .admit = admit,
                      .handshake_headers = {{"x-welcome", "yes"}},
                      .answer = answer,
                      .binary_frame = refuse_binary,
                      .text_during_wait = busy};

struct PlugInSession : ::testing::Test {
  // A page whose request now waits for the person.
  Page waiting_page(std::string request) {
    setup.user->follow([](const ConfirmationRequest&) { return std::nullopt; });
    const std::size_t before = setup.user->dialogs().size();
    Page page = listener.open("/plugin");
    page.send(std::move(request));
    EXPECT_TRUE(setup.user->wait_for_dialogs(before + 1));
    return page;
  }
  void approve() { setup.user->answer(setup.user->dialogs().back().id, testing::approval()); }

  testing::SigningSetup setup;
  Runtime runtime;
  testing::Listener listener{runtime, {.routes = {plug_in_route(setup.service, DIALECT)}}};
};

TEST_F(PlugInSession, takes_only_a_missing_origin_for_a_local_program) {
  EXPECT_EQ(listener.open("/plugin").ask("hi"), "http://localhost said hi");
  EXPECT_EQ(listener.open("/plugin", {{"Origin", "HTTPS://Portal.vn:443"}, {"Origin", "x"}}).ask("hi"),
            "https://portal.vn said hi");
  for (const char* origin : {"null", "", "https://cổng.vn"})
    EXPECT_EQ(listener.handshake("/plugin", {{"Origin", origin}}), "403 website Origin is invalid") << origin;
  EXPECT_EQ(listener.handshake_response("/plugin").headers.first("x-welcome"), "yes");
  EXPECT_EQ(listener.request("GET", "/plugin", {{"Origin", "null"}}).status, 400);
}

TEST_F(PlugInSession, answers_frames_in_their_order_until_one_is_too_long) {
  Page page = listener.open("/plugin");
  page.send("hush");
  page.send_binary("x");
  EXPECT_EQ(page.next(), "text only");
  EXPECT_TRUE(page.ask(std::string(MESSAGE_LIMIT, 'a')).ends_with("aaa"));
  EXPECT_FALSE(page.ask(std::string(MESSAGE_LIMIT + 1, 'a')).ends_with("aaa"));
}

TEST_F(PlugInSession, treats_frames_during_a_wait_by_the_dialects_rules) {
  Page page = waiting_page("alone");
  page.send_binary("dropped");
  EXPECT_EQ(page.ask("second"), "second came during alone");
  approve();
  EXPECT_EQ(page.next(), "paired");
  EXPECT_EQ(page.ask("third"), "http://localhost said third");
}

TEST_F(PlugInSession, may_keep_frames_for_their_turn) {
  Page page = waiting_page("in turn");
  for (int number = 0; number < 1000; ++number) page.send(std::to_string(number));
  page.send_binary("last");
  approve();
  EXPECT_EQ(page.next(), "paired");
  for (int number = 0; number < 1000; ++number)
    EXPECT_EQ(page.next(), "http://localhost said " + std::to_string(number));
  EXPECT_EQ(page.next(), "text only");
}

TEST_F(PlugInSession, asks_nothing_more_for_a_page_that_has_left) {
  for (const char* request : {"alone", "in turn", "sign"}) {
    Page page = waiting_page(request);
    for (int count = 0; count < 5; ++count) page.send("alone");
    page.leave();
    EXPECT_TRUE(testing::wait_until([&] { return setup.user->open_dialogs() == 0; })) << request;
  }
  EXPECT_EQ(setup.user->dialogs().size(), 3);
}

}  // namespace
}  // namespace vezuz_izev
