#include <fmt/format.h>
#include <gtest/gtest.h>

#include "api/api.hpp"
#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "net/net.hpp"
#include "tests/support/page.hpp"
#include "tests/support/signing_setup.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using testing::approval;
using testing::Page;
using testing::text_at;

std::string error_of(const Json& reply) {
  return text_at(reply, {"error", "code"});
}

class MainApi : public ::testing::Test {
 protected:
  testing::SigningSetup setup;
  Runtime runtime;
  testing::Listener server{runtime, main_api_rules(setup.service)};
  const Sha256 digest = sha256(as_bytes("invoice"));

  Page connected_page() {
    Page page = server.open("/v1/ws", {{"Origin", "https://portal.vn"}});
    page.next();  // the greeting
    return page;
  }

  std::string sign_digest_message(std::string_view id, std::string_view token_id = "") const {
    return fmt::format(R"({{"type":"sign_digest","requestId":"{}","digestBase64":"{}","tokenId":"{}"}})", id,
                       base64(digest), token_id);
  }
};

TEST_F(MainApi, answers_health_and_refuses_strangers) {
  const auto get = [&](std::string path, std::string host) {
    OutgoingRequest request;
    request.url = fmt::format("http://127.0.0.1:{}{}", server.port(), path);
    request.headers.set("Host", host);
    const auto response = fetch_now(request).value();
    return fmt::format("{} {}", response.status, response.body);
  };
  const std::string here = fmt::format("LOCALHOST:{}", server.port());
  EXPECT_EQ(get("/v1/health", here), R"(200 {"protocol":1,"service":"vezuz_izev","status":"ok"})");
  EXPECT_EQ(get("/nothing", here), R"(404 {"error":{"code":"not_found","message":"not found"}})");
  EXPECT_EQ(get("/v1/ws", here), "400 Connection header did not include 'upgrade'");
  const auto wrong_host =
      R"(421 {"error":{"code":"invalid_host","message":"loopback API requires Host localhost or 127.0.0.1"}})";
  for (const auto host : {"portal.vn", "127.0.0.1:1", "[::1]"})
    EXPECT_EQ(get("/v1/health", host), wrong_host) << host;
}

TEST_F(MainApi, sends_pages_without_a_web_origin_away) {
  for (const auto& [headers, code] : std::initializer_list<std::pair<HttpHeaders, std::string>>{
           {{}, "missing_origin"}, {{{"Origin", "ftp://portal.vn"}}, "invalid_origin"}}) {
    Page page = server.open("/v1/ws", headers);
    const Json refusal = page.reply();
    EXPECT_EQ(error_of(refusal), code);
    EXPECT_EQ(text_at(refusal, {"requestId"}), "session");
    EXPECT_EQ(page.next(), "peer_closed");
  }
}

TEST_F(MainApi, greets_a_page_and_outlasts_what_it_cannot_read) {
  Page page = server.open("/v1/ws", {{"Origin", "https://Portal.vn:443"}});
  const std::string greeting =
      R"({"data":{"origin":"https://portal.vn","protocol":1},"ok":true,"requestId":"session","type":"response"})";
  EXPECT_EQ(page.next(), greeting);

  std::string hello = R"({"type":"hello","requestId":"session","protocol":1})";
  hello.resize(16385, ' ');
  const auto refusal = [&] {
    const Json reply = page.reply();
    return text_at(reply, {"requestId"}) + ": " + error_of(reply);
  };
  page.send(hello);
  EXPECT_EQ(refusal(), "unknown: request_too_large");
  page.send(R"({"type":"hello","requestId":"a"})");
  EXPECT_EQ(refusal(), "unknown: unsupported_protocol");
  page.send_binary("x");
  EXPECT_EQ(refusal(), "unknown: unexpected_binary");
  hello.pop_back();
  page.send(hello);
  EXPECT_EQ(page.next(), greeting);
}

TEST_F(MainApi, lists_tokens_once_the_website_is_paired) {
  setup.backend->plug_in(testing::make_identity({.common_name = "An"}, 1), "2");
  Page page = connected_page();
  page.send(R"({"type":"list_tokens","requestId":"1"})");
  const Json reply = page.reply();
  const JsonArray tokens = *reply.find("data")->find("tokens")->array();
  ASSERT_EQ(tokens.size(), 2u);
  EXPECT_EQ(text_at(tokens[0], {"websiteAuthorized"}), "false");
  EXPECT_EQ(setup.user->dialogs().size(), 1u);

  setup.user->follow([](const ConfirmationRequest&) { return testing::refusal(); });
  Page other = server.open("/v1/ws", {{"Origin", "https://other.vn"}});
  other.next();
  other.send(R"({"type":"list_tokens","requestId":"1"})");
  EXPECT_EQ(error_of(other.reply()), "website_not_paired");
}

TEST_F(MainApi, signs_a_digest_and_shows_its_record_to_that_website_only) {
  Page page = connected_page();
  page.send(sign_digest_message("r1"));
  const Json reply = page.reply();
  const Bytes signature = decode_base64(text_at(reply, {"data", "signatureBase64"})).value_or(Bytes());
  const auto certificate = Certificate::parse(setup.token.certificate_der);
  EXPECT_TRUE(certificate->verifies(DigestKind::sha256, digest, signature));

  const std::string lookup =
      fmt::format(R"({{"type":"get_request","requestId":"r2","signingRequestId":"{}"}})",
                  text_at(reply, {"data", "signingRequestId"}));
  page.send(lookup);
  EXPECT_EQ(text_at(page.reply(), {"data", "request", "state"}), "succeeded");
  Page other = server.open("/v1/ws", {{"Origin", "https://other.vn"}});
  other.next();
  other.send(lookup);
  EXPECT_EQ(error_of(other.reply()), "request_not_found");
}

TEST_F(MainApi, tells_only_websites_that_may_connect_whether_a_token_is_here) {
  Page page = connected_page();
  const auto sign_with = [&](const std::string& token_id) {
    page.send(sign_digest_message(token_id, token_id));
    const Json reply = page.reply();
    return text_at(reply, {"ok"}) == "true" ? "signed" : error_of(reply);
  };
  setup.user->follow([](const ConfirmationRequest&) { return testing::refusal(); });
  EXPECT_EQ(sign_with(setup.token.token_id), "website_not_paired");
  EXPECT_EQ(sign_with("viri:00"), "website_not_paired");

  setup.user->follow(
      [&](const ConfirmationRequest& question) { return approval(question.pin_required ? setup.PIN : ""); });
  EXPECT_EQ(sign_with("viri:00"), "token_not_found");
  const auto earlier_dialogs = setup.user->dialogs().size();
  EXPECT_EQ(sign_with(setup.token.token_id), "signed");
  EXPECT_EQ(setup.user->dialogs().size(), earlier_dialogs + 1) << "nobody is asked twice";
}

TEST_F(MainApi, answers_other_frames_while_the_person_thinks) {
  setup.user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  Page page = connected_page();
  page.send(sign_digest_message("slow"));
  ASSERT_TRUE(setup.user->wait_for_dialogs(1));
  page.send(R"({"type":"hello","requestId":"second","protocol":1})");
  const Json busy = page.reply();
  EXPECT_EQ(text_at(busy, {"requestId"}), "second");
  EXPECT_EQ(text_at(busy, {"error", "message"}), "request slow is waiting for local confirmation");
  page.send_binary("x");
  EXPECT_EQ(error_of(page.reply()), "unexpected_binary");

  setup.user->answer(setup.user->dialogs()[0].id, approval(setup.PIN));
  EXPECT_EQ(text_at(page.reply(), {"ok"}), "true");
}

TEST_F(MainApi, closes_the_request_of_a_page_that_leaves) {
  setup.user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  {
    Page page = connected_page();
    page.send(sign_digest_message("left"));
    ASSERT_TRUE(setup.user->wait_for_dialogs(1));
  }
  const auto stored = [&] { return setup.service->store->list_recent_requests(1).value().at(0); };
  EXPECT_TRUE(testing::wait_until([&] { return stored().state == SigningRequestState::failed; }));
  EXPECT_EQ(stored().error_code, "request_cancelled");
  EXPECT_EQ(setup.user->open_dialogs(), 0u);
}

TEST_F(MainApi, takes_a_document_as_one_frame_and_gives_it_back_signed) {
  const std::string document = "%PDF-1.7 sample";
  Page page = connected_page();
  const auto announce = [&](std::size_t length) {
    page.send(
        fmt::format(R"({{"type":"sign_pdf","requestId":"p","fileName":"a.pdf","byteLength":{}}})", length));
    EXPECT_EQ(text_at(page.reply(), {"data", "phase"}), "upload_ready");
  };

  announce(1000);
  page.send_binary(document);
  EXPECT_EQ(error_of(page.reply()), "invalid_pdf_length");
  announce(1000);
  page.send(R"({"type":"hello","requestId":"x","protocol":1})");
  EXPECT_EQ(error_of(page.reply()), "invalid_request");
  announce(document.size());
  page.send_binary(document);
  EXPECT_EQ(text_at(page.reply(), {"data", "phase"}), "signed_pdf");
  EXPECT_TRUE(page.next().starts_with(document));
}

TEST_F(MainApi, gives_up_a_document_that_does_not_come) {
  testing::Listener impatient(runtime, main_api_rules(setup.service, {.upload_wait = 1ms}));
  Page page = impatient.open("/v1/ws", {{"Origin", "https://portal.vn"}});
  page.next();  // the greeting
  page.send(R"({"type":"sign_pdf","requestId":"p","fileName":"a.pdf","byteLength":1000})");
  page.next();  // "upload_ready"
  EXPECT_EQ(error_of(page.reply()), "upload_timeout");
}

TEST_F(MainApi, keeps_a_page_apart_from_strangers_that_was_paired_after_it_came) {
  const std::string document = "%PDF-1.7 sample";
  Page page = connected_page();
  setup.service->store->record_website_pairing("https://portal.vn").value();
  page.send(fmt::format(R"({{"type":"sign_pdf","requestId":"p","fileName":"a.pdf","byteLength":{}}})",
                        document.size()));
  page.next();
  page.send_binary(document);
  EXPECT_EQ(text_at(page.reply(), {"data", "phase"}), "signed_pdf");
  EXPECT_TRUE(setup.user->dialogs().front().asker_is_known);
}

TEST_F(MainApi, answers_a_paired_pages_requests_in_turn) {
  setup.service->store->record_website_pairing("https://portal.vn").value();
  Page page = connected_page();
  for (int i = 0; i < 20; ++i) page.send(fmt::format(R"({{"type":"list_tokens","requestId":"{}"}})", i));
  for (int i = 0; i < 20; ++i) {
    const Json reply = page.reply();
    EXPECT_EQ(text_at(reply, {"requestId"}) + ' ' + text_at(reply, {"ok"}), fmt::format("{} true", i));
  }
}

}  // namespace
}  // namespace vezuz_izev
