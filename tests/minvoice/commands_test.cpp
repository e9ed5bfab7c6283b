#include <fmt/format.h>
#include <gmock/gmock.h>

#include <random>

#include "foundation/encoding.hpp"
#include "integrations/minvoice/jobs/commands_at_work.hpp"
#include "integrations/minvoice/minvoice.hpp"
#include "tests/support/invoice_service.hpp"
#include "tests/support/masked_text.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/signing_setup.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::minvoice {
namespace {

using ::testing::HasSubstr;
using testing::invoice_id;
using testing::InvoicePage;
using testing::text_at;

Json json(std::string_view text) {
  return parse_json(text).value();
}

class Commands : public ::testing::Test {
 protected:
  // The code and the message of the reply to these arguments.
  std::string outcome(std::string_view arguments) {
    page.invoke("HandlerHub", "processMessage", *json(arguments).array());
    const Json reply = json(page.answer());
    return text_at(reply, {"code"}) + " " + text_at(reply, {"message"});
  }

  std::string legacy(std::string_view arguments) {
    old_page.invoke("invoicehub", "execCommand", *json(arguments).array());
    return old_page.answer();
  }

  testing::SigningSetup setup;
  Runtime runtime;
  std::atomic<SteadyTime> now = SteadyTime();
  testing::Listener hub{
      runtime, minvoice_rules(setup.service, MinvoiceFlavor::net, {}, [this] { return now.load(); })};
  testing::Listener old_hub{runtime, minvoice_rules(setup.service, MinvoiceFlavor::com_vn)};
  InvoicePage page{hub};
  InvoicePage old_page{old_hub, "https://a.d-erazado-com-vn.example"};
};

TEST_F(Commands, each_hub_serves_its_own_pages_and_tokens) {
  const auto enter = [](testing::Listener& at, const std::string& token, const char* origin) {
    return at
        .handshake("/signalr/connect?transport=webSockets&connectionToken=" + token, {{"Origin", origin}})
        .substr(0, 3);
  };
  EXPECT_EQ(enter(hub, page.token, "https://hoadon.d-erazado-com-vn.example"), "101");
  EXPECT_EQ(enter(hub, page.token, "https://a.d-erazado-com-vn.example"), "403");
  EXPECT_EQ(enter(old_hub, old_page.token, "https://a.d-erazado-net.example"), "403");
  EXPECT_EQ(enter(hub, old_page.token, "https://a.d-erazado-net.example"), "400");
}

TEST_F(Commands, an_envelope_is_read_in_every_form_that_pages_use) {
  const std::string read =
      "9001 D-Erazado command has no implemented adapter and contains no InvoiceIdArray/Id: X";
  const std::string invalid = "-1 D-Erazado command envelope is invalid";
  const auto with_cookie = [](std::size_t size) {
    return fmt::format(R"([[["{}","","u"],["X"]]])", std::string(size, 'c'));
  };
  const std::pair<std::string, std::string> cases[] = {
      {R"([{"BrowserInfo":{"LinkApi":""},"PlugCommand":{"CommandName":"\u00a0X ","Id":null},"More":1}])",
       read},
      {R"([" [[\"\",\"\",\"u\"],[\"X\",[],null]] ", "ignored"])", read},
      {R"([{"BrowserInfo":null,"BrowserInfo":{"LinkApi":""},"PlugCommand":["X"]}])", read},
      {R"(["{\"BrowserInfo\":[\"\",\"\",\"\"],\"PlugCommand\":[\"X\"],\"PlugCommand\":[\"X\"]}"])", invalid},
      {R"([[["",""],["X"]]])", invalid},
      {R"([[["","","u"],["X"],1]])", invalid},
      {R"([[{"LinkApi":"","Pass":null},["X"]]])", invalid},
      {R"([[["","","u"],["X",null]]])", invalid},
      {R"([[["","","u"],{"CommandName":"X","TaxCode":null,"taxCode":"1"}]])", invalid},
      {R"(["no JSON"])", invalid},
      {"[7]", invalid},
      {"[]", "-1 D-Erazado command is missing"},
      {with_cookie(65'536), read},
      {with_cookie(65'537), "-1 D-Erazado browser information exceeds the supported size"},
  };
  for (const auto& [arguments, expected] : cases)
    EXPECT_EQ(outcome(arguments), expected) << arguments.substr(0, 200);
}

TEST_F(Commands, the_first_fault_of_a_command_is_its_answer_and_nobody_is_asked) {
  const std::string one = '"' + invoice_id(1) + '"', two = '"' + invoice_id(2) + '"';
  const std::pair<std::string, std::string> cases[] = {
      {R"(" ")", "D-Erazado command name is invalid"},
      {'"' + std::string(129, 'n') + '"', "D-Erazado command name is invalid"},
      {R"("SignInvoices")", "D-Erazado signing command requires a document ID"},
      {R"("SignSS04",["x"],"x")", "D-Erazado Id and InvoiceIdArray identify different documents"},
      {fmt::format(R"("SignSS04",[{0},{1}],{0})", one, two),
       "D-Erazado Id and InvoiceIdArray identify different documents"},
      {R"("SignSS04",["x","y"])", "this D-Erazado signing command requires exactly one document ID"},
      {R"("SignInvoices",)" + write_json(std::vector<std::string>(257, "x")),
       "D-Erazado signing requires between 1 and 256 invoice IDs"},
      {R"("SignInvoices",[],"3fa85f6457174562b3fc000000000001")",
       "D-Erazado signing command contains an invalid invoice ID"},
      {R"("StatementInvoiceBuyer",["x"])", "D-Erazado signing command contains an invalid invoice ID"},
      {fmt::format(R"("StatementInvoiceBuyer",[{}])", one), "StatementInvoiceBuyer requires a valid taxCode"},
      {fmt::format(R"("StatementInvoiceBuyer",[],{},null,"0101234567-01")", one),
       "StatementInvoiceBuyer requires a valid taxCode"},
      {fmt::format(R"("signinvoices",[{}],"ignored")", one),
       "D-Erazado command contains invoice IDs, but no safe signing adapter is implemented: signinvoices"},
  };
  for (const auto& [command, message] : cases)
    EXPECT_EQ(outcome(fmt::format(R"([[["","","u"],[{}]]])", command)), "-1 " + message)
        << command.substr(0, 200);
  EXPECT_TRUE(setup.user->dialogs().empty());
}

TEST_F(Commands, a_pages_text_cannot_steer_the_terminal) {
  ::testing::internal::CaptureStderr();
  page.invoke("HandlerHub", "\x1b[2J\nok\u009b", {});
  EXPECT_THAT(page.answer(), ::testing::StartsWith(R"({"code":9001,)"));
  EXPECT_EQ(::testing::internal::GetCapturedStderr(),
            "D-Erazado command is not supported: HandlerHub.\uFFFD[2J\uFFFDok\uFFFD\n");
}

TEST_F(Commands, a_password_is_nowhere_in_memory_once_its_command_is_answered) {
  if (!testing::MEMORY_CAN_BE_SEARCHED) GTEST_SKIP() << "memory cannot be searched in this build";
  const std::string origin = "Origin: https://a.d-erazado-net.example\r\nHost: localhost\r\n";
  const std::string token = testing::negotiate(hub);

  // The connections stay open. The second message is so long that its reader must move it while it comes.
  testing::RawClient socket(hub.port()), http(hub.port());
  socket.send(
      fmt::format("GET /signalr/connect?transport=webSockets&connectionToken={} HTTP/1.1\r\n{}"
                  "Connection: upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
                  "Sec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\n\r\n",
                  token, origin));
  ASSERT_THAT(socket.read(R"("S":1})"), HasSubstr("101"));

  for (const bool is_form : {false, true})
    for (const std::size_t cookie_size : {200, 30'000, 200}) {
      const std::string front = R"({"H":"HandlerHub","M":"processMessage","A":[[{"LinkApi":"","Pass":")";
      const std::string back = fmt::format(R"(","Cookie":"{}"}},["X"]]]}})", std::string(cookie_size, 'c'));
      constexpr std::size_t PASSWORD_SIZE = 24;
      const std::size_t size = front.size() + PASSWORD_SIZE + back.size();

      SecretText bytes(size + 1000);
      if (is_form)
        bytes.append(fmt::format(
            "POST /signalr/send?connectionToken={} HTTP/1.1\r\n{}Content-Length: {}\r\n\r\ndata=", token,
            origin, size + 5));
      else  // a mask of zeros, so that the frame is found before it is unmasked too
        bytes.append(
            std::string{'\x81', '\xFE', static_cast<char>(size >> 8), static_cast<char>(size), 0, 0, 0, 0});
      bytes.append(front);
      for (std::size_t i = 0; i < PASSWORD_SIZE; ++i)
        bytes.append(std::string(1, static_cast<char>('a' + std::random_device()() % 26)));
      const testing::MaskedText password(bytes.view().substr(bytes.size() - PASSWORD_SIZE));
      bytes.append(back);
      ASSERT_TRUE(password.occurs_in_this_process());

      (is_form ? http : socket).send(bytes.view());
      bytes.clear();
      ASSERT_THAT(socket.read("reponseResult"), HasSubstr("no implemented adapter"));
      EXPECT_TRUE(testing::wait_until([&] { return !password.occurs_in_this_process(); }))
          << (is_form ? "form" : "frame") << " of " << size;
    }
}

TEST_F(Commands, token_info_describes_the_certificate_that_the_person_chooses) {
  const auto identity = testing::make_identity({.common_name = "Công ty Hai", .serial_hex = "77"}, 1);
  const auto second = setup.backend->plug_in(identity, "2");
  setup.user->follow([&](const ConfirmationRequest&) { return testing::choice_of(second.token_id); });

  const JsonObject token{{"Issuer", identity.certificate.issuer()},
                         {"NotAfter", rfc3339(*identity.certificate.not_after(), 0)},
                         {"NotBefore", rfc3339(*identity.certificate.not_before(), 0)},
                         {"SerialNumber", "77"},
                         {"Subject", identity.certificate.subject()}};
  EXPECT_EQ(
      page.ask({{"CommandName", "TokenInfo"}, {"Id", "not looked at"}}),
      R"({"code":1,"message":"Successful","errorName":null,"data":{"command":"TokenInfo","status":true,"token":)" +
          write_json(token) + "}}");
  EXPECT_EQ(setup.user->dialogs().back().title, "D-Erazado yêu cầu chọn chứng thư số");

  setup.user->follow([](const ConfirmationRequest&) { return testing::refusal(); });
  EXPECT_EQ(
      page.ask({{"CommandName", "TokenInfo"}}),
      R"({"code":-1,"message":"local operator rejected certificate selection","errorName":null,"data":null})");
}

TEST_F(Commands, each_page_is_told_of_the_certificate_that_was_chosen_for_it) {
  const auto identity = testing::make_identity({.common_name = "Công ty Hai", .serial_hex = "77"}, 1);
  const auto second = setup.backend->plug_in(identity, "2");
  setup.user->follow([](const ConfirmationRequest& dialog) {
    return dialog.choices.empty() ? std::optional(testing::approval()) : std::nullopt;
  });
  InvoicePage other_page(hub);
  page.command({{"CommandName", "TokenInfo"}});
  ASSERT_TRUE(setup.user->wait_for_dialogs(2));
  other_page.command({{"CommandName", "TokenInfo"}});
  ASSERT_TRUE(setup.user->wait_for_dialogs(3));
  page.command({{"CommandName", "TokenInfo"}});
  ASSERT_TRUE(setup.user->wait_for_dialogs(4)) << "who asks again sees the question again";
  EXPECT_EQ(setup.user->open_dialogs(), 2);

  setup.user->answer(setup.user->dialogs()[2].id, testing::choice_of(second.token_id));
  setup.user->answer(setup.user->dialogs()[3].id, testing::choice_of(setup.token.token_id));
  EXPECT_THAT(other_page.answer(), HasSubstr(R"("SerialNumber":"77")"));
  for (int asked = 0; asked < 2; ++asked)
    EXPECT_THAT(page.answer(), HasSubstr(setup.token.certificate_serial));
}

TEST_F(Commands, a_new_website_that_asks_again_and_again_gets_one_question_and_its_answer) {
  setup.user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  const auto ask = [&] {
    page.command({{"CommandName", "TokenInfo"}});
    EXPECT_THAT(page.ask({{"CommandName", "X"}}), HasSubstr("no implemented adapter"));
    now = now.load() + std::chrono::minutes(1);
  };
  for (std::size_t questions = 1;
       const auto& [is_allowed, told] : {std::pair(false, "rejected this website"), {true, "SerialNumber"}}) {
    for (int asked = 0; asked < 3; ++asked) ask();
    ASSERT_TRUE(setup.user->wait_for_dialogs(questions));
    setup.user->answer(setup.user->dialogs().back().id, {.approved = is_allowed});
    for (int asked = 0; asked < 3; ++asked) EXPECT_THAT(page.answer(), HasSubstr(told));
    EXPECT_EQ(setup.user->dialogs().size(), questions++);
  }
}

// Who goes back to the page covers the question, and orders anew.
TEST_F(Commands, an_order_at_a_new_website_brings_its_question_back_after_ten_seconds) {
  setup.user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  for (const auto& [second, questions] :
       {std::pair<int, std::size_t>(0, 1), {3, 1}, {12, 2}, {13, 2}, {21, 2}, {22, 3}}) {
    now = SteadyTime(std::chrono::seconds(second));
    page.command({{"CommandName", "SignInvoices"}, {"Id", invoice_id(1)}});
    EXPECT_THAT(page.ask({{"CommandName", "X"}}), HasSubstr("no implemented adapter"));
    ASSERT_TRUE(setup.user->wait_for_dialogs(questions)) << second;
    EXPECT_EQ(setup.user->dialogs().size(), questions) << second;
  }
  EXPECT_EQ(setup.user->open_dialogs(), 1);
}

TEST_F(Commands, what_a_person_has_agreed_to_is_signed_though_its_page_goes_and_another_asks_again) {
  InvoicePage other_page(old_hub, "https://a.d-erazado-com-vn.example");
  setup.backend->when_signing = [&] {
    old_hub.request("POST", "/signalr/abort?connectionToken=" + old_page.token);
    other_page.invoke("invoicehub", "execCommand", {"ResetPassByTokenAPI", JsonObject{{"mst", "1"}}});
    other_page.socket.next();
    other_page.socket.next();  // its order is acknowledged
  };
  EXPECT_THAT(legacy(R"(["ResetPassByTokenAPI",{"mst":"1"}])"), HasSubstr("certSerial"));
  EXPECT_THAT(other_page.answer(), HasSubstr("certSerial"));
  EXPECT_EQ(std::ranges::count(setup.user->dialogs(), true, &ConfirmationRequest::pin_required), 1);
}

TEST_F(Commands, a_password_reset_signs_tax_code_and_account_as_they_are) {
  const auto certificate = Certificate::parse(setup.token.certificate_der).value();
  for (const char* payload :
       {R"({"MST":"01<2","USERNAME":"kế & toán","account":"no"})", R"("[\"01<2\",\"\",\"kế & toán\"]")"}) {
    const std::string reply = legacy(fmt::format(R"(["ResetPassByTokenAPI",{}])", payload));
    const std::string signature = text_at(json(reply), {"sign"});
    EXPECT_EQ(reply, fmt::format("{{\n  \"certSerial\": \"{}\",\n  \"ok\": true,\n  \"sign\": \"{}\"\n}}",
                                 certificate.serial(), signature));
    const auto digest =
        sha1(as_bytes("<Data><MST>01<2</MST><Account>kế & toán</Account><Signatures></Signatures></Data>"));
    EXPECT_TRUE(certificate.verifies(DigestKind::sha1, digest, decode_base64(signature).value()));
  }
  EXPECT_THAT(setup.user->dialogs().back().content.value(),
              HasSubstr("D-Erazado ResetPassByTokenAPI · MST 01<2 · tài khoản kế & toán"));
}

TEST_F(Commands, an_invocation_id_stands_for_one_payload_until_the_page_reconnects) {
  const auto sign = [](testing::Page& socket, int tax_code) {
    socket.send(
        fmt::format(R"(["InvoiceHub","execCommand",["ResetPassByTokenAPI",{{"mst":"{}"}}],0])", tax_code));
    std::string frame;
    while (!frame.contains("resCommand")) frame = write_json(socket.reply());
    return frame;
  };
  EXPECT_THAT(sign(old_page.socket, 1), HasSubstr("certSerial"));
  EXPECT_THAT(sign(old_page.socket, 2), HasSubstr("already bound"));

  old_page.socket.send(std::string(300'000, ' '));
  old_page.socket.next();  // the hub has ended the session
  testing::Page again =
      old_hub.open("/signalr/reconnect?transport=webSockets&connectionToken=" + old_page.token,
                   {{"Origin", "https://a.d-erazado-com-vn.example"}});
  EXPECT_THAT(sign(again, 2), HasSubstr("certSerial"));
}

TEST_F(Commands, the_older_pages_hear_why_nothing_was_signed) {
  setup.user->follow([](const ConfirmationRequest&) { return testing::refusal(); });
  const std::pair<const char*, const char*> cases[] = {
      {R"(["SignInvoices"])", "D-Erazado command is not supported: SignInvoices"},
      {"[1]", "D-Erazado command is not supported: "},
      {R"(["ResetPassByTokenAPI"])", "D-Erazado payload is missing"},
      {R"(["ResetPassByTokenAPI",{"mst":"1","MST":"1"}])", "D-Erazado payload is invalid"},
      {R"(["ResetPassByTokenAPI",["1",null]])", "D-Erazado payload is invalid"},
      {R"(["ResetPassByTokenAPI",{"mst":" "}])", "MST is required"},
      {R"(["ResetPassByTokenAPI",{"mst":"1"}])", "local operator rejected the D-Erazado signing request"},
  };
  for (const auto& [arguments, message] : cases)
    EXPECT_EQ(legacy(arguments), fmt::format("{{\n  \"error\": \"{}\"\n}}", message)) << arguments;
}

TEST_F(Commands, an_order_that_is_dropped_while_it_waits_for_its_turn_holds_up_no_other) {
  Event begun, replaced, cleared_away;
  const CommandsAtWork::Work slow = [&](Caller caller) -> Task<CommandsAtWork::Answer> {
    begun.fire();
    co_await caller.cancellation->wait();
    replaced.fire();
    co_await cleared_away.wait();
    co_return "late";
  };
  const CommandsAtWork::Work quick = [](const Caller&) -> Task<CommandsAtWork::Answer> { co_return "done"; };
  CommandsAtWork at_work;
  const auto order = [&](const CommandsAtWork::Work& work) {
    return at_work.answer({"same"}, {.service = setup.service, .origin = "https://a.example"}, work);
  };
  std::optional<CommandsAtWork::Answer> first, second;
  TaskHandle working = runtime.spawn(keep_value(order(slow), first));
  runtime.run(begun.wait());
  TaskHandle waiting = runtime.spawn(keep_value(order(quick), second));
  runtime.run(replaced.wait());
  waiting.cancel();
  runtime.run(waiting.finished().wait());
  cleared_away.fire();
  EXPECT_EQ(runtime.run(with_limit(std::chrono::seconds(20), order(quick))), "done");
  runtime.run(working.finished().wait());
}

}  // namespace
}  // namespace vezuz_izev::minvoice
