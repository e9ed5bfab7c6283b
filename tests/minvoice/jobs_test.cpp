#include <fmt/format.h>
#include <gmock/gmock.h>

#include <future>

#include "foundation/text.hpp"
#include "integrations/minvoice/jobs/invoices.hpp"
#include "integrations/minvoice/minvoice.hpp"
#include "tests/support/home.hpp"
#include "tests/support/invoice_service.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/signing_setup.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::minvoice {
namespace {

using namespace testing;
using ::testing::ContainsRegex;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

const std::string FIRST = invoice_id(1), SECOND = invoice_id(2);
const std::string LOGIN = "account/login", TENANT = "app/tenant-company/current-tenant";
const std::string DETAIL = "app/invoice/" + FIRST + "/detail";
const std::string DOWNLOAD = "app/release-invoice/download-xml", DELETE = "app/release-invoice/delete-cache";
const std::string UPLOAD = "app/release-invoice/00000000-0000-0000-0000-000000000000/upload-xml";
const JsonObject TWO_INVOICES{{"CommandName", " SignInvoices "},
                              {"InvoiceIdArray", std::vector{FIRST, SECOND}},
                              {"taxCode", " 0101234567 "}};

class Jobs : public HomeTest {
 protected:
  void SetUp() override {
    if (!is_private_) GTEST_SKIP() << "no private network here";
    service.emplace();
  }

  // The page's message, and what the terminal showed meanwhile in `log`.
  std::string run(JsonObject command) {
    std::filesystem::remove_all(bundles);
    asked_before_ = service->requests().size();
    ::testing::internal::CaptureStderr();
    const std::string reply = page.ask(std::move(command));
    log = ::testing::internal::GetCapturedStderr();
    return text_at(parse_json(reply).value(), {"message"});
  }

  void leave_pin_dialogs_open() const {
    setup.user->follow([](const ConfirmationRequest& dialog) {
      return dialog.pin_required ? std::nullopt : std::optional(approval());
    });
  }

  // Of the last run: how often a route was asked for, and what its bundle says and holds.
  long asked(const std::string& route) const {
    const auto routes = service->routes_asked();
    return std::count(routes.begin() + static_cast<long>(asked_before_), routes.end(), route);
  }
  std::string bundle() const {
    if (!std::filesystem::exists(bundles)) return "none";
    const auto folder = std::filesystem::directory_iterator(bundles)->path();
    const Json manifest = parse_json(read(folder / "manifest.json")).value();
    return fmt::format("{} {}{}", text_at(manifest, {"stage"}), text_at(manifest, {"error", "code"}),
                       std::filesystem::exists(folder / "response.zip") ? " with ZIP" : "");
  }

 private:
  const bool is_private_ = StandIn::is_possible();
  std::size_t asked_before_ = 0;

 protected:
  const std::filesystem::path bundles = home / ".local/state/vezuz_izev/diagnostics/minvoice";
  std::string log;
  std::optional<InvoiceService> service;
  SigningSetup setup;
  Runtime runtime;
  Listener hub{runtime, minvoice_rules(setup.service, MinvoiceFlavor::net)};
  InvoicePage page{hub};
};

TEST_F(Jobs, invoices_are_fetched_signed_with_one_pin_and_uploaded) {
  EXPECT_EQ(
      page.ask(TWO_INVOICES),
      R"({"code":1,"message":"Successful","errorName":null,"data":{"command":"SignInvoices","status":true}})");
  ASSERT_THAT(service->routes_asked(),
              ElementsAre(LOGIN, "abp/application-configuration", TENANT, DETAIL, DOWNLOAD, UPLOAD));
  ASSERT_EQ(service->last_upload().size(), 2);
  for (const auto& [name, xml] : service->last_upload()) {
    EXPECT_TRUE(xmlsec_accepts(xml));
    EXPECT_THAT(xml, HasSubstr(fmt::format("URI=\"#{}\"", name.substr(0, 36))));
    EXPECT_THAT(xml, HasSubstr(fmt::format("<SigningTime>{}<", InvoiceService::TIME)));
  }

  const auto dialogs = setup.user->dialogs();
  EXPECT_EQ(std::ranges::count(dialogs, true, &ConfirmationRequest::pin_required), 1);
  EXPECT_THAT(dialogs.back().content.value(),
              HasSubstr("D-Erazado SignInvoices · 2 hóa đơn · MST 0101234567"));

  const auto requests = service->requests();
  EXPECT_EQ(requests[0].body,
            R"({"UserNameOrEmailAddress":"kế toán","Password":"mật \"khẩu\" 123","RememberMe":false})");
  EXPECT_EQ(requests[0].headers.first("cookie"), "__tenant=t1");
  EXPECT_EQ(requests[4].body, write_json(std::vector{FIRST, SECOND}));
  EXPECT_TRUE(parse_uuid(requests[4].headers.first("x_req_id").value_or("")));
  EXPECT_EQ(requests[5].headers.first("cookie"), "XSRF-TOKEN=abc; __tenant=t1; session=s1");
  EXPECT_EQ(requests[5].headers.first("RequestVerificationToken"), "abc");
  EXPECT_EQ(requests[5].headers.first("user-agent"), "Mozilla/5.0");
  EXPECT_EQ(requests[1].client_gone, requests[3].client_gone) << "what only reads shares a connection";
}

TEST_F(Jobs, the_first_serial_picks_the_route_and_each_document_its_own_shape) {
  service->answer_next(DETAIL, {.body = R"({"a":{"InvoiceSerial":"1C26TAA"},"invoiceSerial":"1C26MAA"})"});
  service->answer_next(
      DOWNLOAD + "-invoice-cash",
      {.body = make_zip({{FIRST + ".xml", "<TDiep><DLieu><HDon>1 ₫</HDon></DLieu><CKSNNT/></TDiep>"},
                         {SECOND + ".xml", invoice_xml(SECOND)}})});
  EXPECT_EQ(run(TWO_INVOICES), "Successful");
  EXPECT_THAT(service->last_upload()[FIRST + ".xml"], HasSubstr("<CKSNNT><Signature "));
  for (const auto& [name, xml] : service->last_upload()) EXPECT_TRUE(xmlsec_accepts(xml));
  EXPECT_THAT(log, HasSubstr("overrides API classification: apiCashHint=true xmlCashInvoice=false\n"));
  EXPECT_THAT(log, ContainsRegex(
                       "timing traceId=[0-9]+ flow=sign_invoices stage=total elapsedMs=[0-9]+ outcome=ok\n"));

  for (const char* cash : {"1C26mAA", "đC26MAA", "😀26MAA"})
    EXPECT_TRUE(is_cash_register_serial(cash)) << cash;
  for (const char* other : {"", "1C26MA", "😀C26MAA"}) EXPECT_FALSE(is_cash_register_serial(other)) << other;
}

TEST_F(Jobs, an_invoice_may_have_more_lines_than_a_stranger_may_send) {
  std::string lines = "0";
  for (int i = 0; i < 100'000; ++i) lines += ",0";
  service->answer_next(DETAIL, {.body = R"({"lines":[)" + lines + R"(],"invoiceSerial":"1C26TAA"})"});
  EXPECT_EQ(run(TWO_INVOICES), "Successful");
}

TEST_F(Jobs, each_kind_of_document_goes_back_signed_to_its_own_route) {
  for (const auto& [name, family] : {std::pair{"SignDeclaration", "declare-register-invoice"},
                                     {"SignSS04", "wrong-invoice"},
                                     {"StatementInvoice", "statement-invoice"}}) {
    const bool is_declaration = std::string_view(name) == "SignDeclaration";
    const std::string id = is_declaration ? ascii_upper(FIRST) : FIRST;
    EXPECT_EQ(run({{"CommandName", name}, {"InvoiceIdArray", std::vector{id}}, {"Id", FIRST}}), "Successful");
    EXPECT_EQ(service->routes_asked().back(), fmt::format("app/{}/{}/upload-xml", family, FIRST));
    EXPECT_EQ(service->requests().back().headers.count("x_req_id"), is_declaration ? 1 : 0);
    EXPECT_TRUE(xmlsec_accepts(service->last_upload()[FIRST + ".xml"]));
    EXPECT_THAT(setup.user->dialogs().back().content.value(),
                HasSubstr(fmt::format("D-Erazado {} · tài liệu {}", name, id)));
  }
}

TEST_F(Jobs, a_statement_holds_its_sellers_and_then_its_buyers_signature) {
  ASSERT_EQ(run({{"CommandName", "StatementInvoice"}, {"Id", FIRST}}), "Successful");

  testing::SigningSetup buyer;
  buyer.backend->plug_in(make_identity({.common_name = "Người Mua & Con", .serial_hex = "77"}, 1));
  Listener buyers_hub(runtime, minvoice_rules(buyer.service, MinvoiceFlavor::net));
  InvoicePage buyers_page(buyers_hub);
  buyers_page.browser_info.add("Pass", "");
  const std::size_t before = service->requests().size();
  EXPECT_THAT(buyers_page.ask(
                  {{"CommandName", "StatementInvoiceBuyer"}, {"Id", FIRST}, {"TaxCode", " 0107654321-001 "}}),
              HasSubstr("Successful"));

  const auto requests = service->requests();
  ASSERT_EQ(requests.size(), before + 2);
  EXPECT_EQ(requests[before].query, "taxCode=0107654321-001");
  EXPECT_EQ(requests[before].headers.first("cookie"), "__tenant=t1");
  const std::string statement = service->last_upload()["0107654321-001.xml"];
  EXPECT_TRUE(xmlsec_accepts(statement, 2));
  EXPECT_THAT(statement,
              ContainsRegex("<NMua><Signature .*Người Mua &amp; Con.*<SigningTime>[-0-9]{10}T[:0-9]{8}<"));
}

TEST_F(Jobs, a_failed_download_is_tried_once_more_after_the_cache_is_deleted) {
  service->answer_next(DOWNLOAD, {.status = 500});
  EXPECT_EQ(run(TWO_INVOICES), "Successful");
  EXPECT_EQ(asked(DELETE), 1);
  EXPECT_EQ(bundle(), "none");

  service->answer_next(DOWNLOAD, {.status = 502, .body = "đang\r\n bận"});
  service->answer_next(DOWNLOAD, {.status = 500});
  EXPECT_EQ(run(TWO_INVOICES), "D-Erazado XML download failed (HTTP 502 Bad Gateway): đang bận");
  EXPECT_EQ(asked(DELETE), 1);
  EXPECT_EQ(bundle(), "download_xml api_request_failed");
}

TEST_F(Jobs, what_a_failure_leaves_behind_depends_on_its_step) {
  struct Case {
    std::string route;
    HttpResponse answer;
    std::string message, bundle = "none";
  };
  const Case cases[] = {
      {LOGIN, {.status = 401}, "D-Erazado login failed (HTTP 401 Unauthorized)"},
      {LOGIN,
       {.status = 307, .headers = {{"location", "/api/account/login"}}},
       "D-Erazado login failed (HTTP 307 Temporary Redirect)"},
      {LOGIN, {.status = 500, .headers = {{"set-cookie", "a=đ"}}}, "D-Erazado returned an invalid cookie"},
      {"abp/application-configuration",
       {.status = 599, .body = std::string(1 << 20, 'x')},
       "D-Erazado tenant configuration failed (HTTP 599 <unknown status code>): " + std::string(1024, 'x')},
      {TENANT, {.body = R"({"CurrentDateTime":7})"}, "tenant time is missing"},
      {TENANT, {.body = R"({"CurrentDateTime":")" + std::string(101, '1') + "\"}"}, "tenant time is missing"},
      {TENANT,
       {.body = R"({"CurrentDateTime":"x"})" + std::string(8 << 20, ' ')},
       "D-Erazado returned invalid JSON"},
      {DETAIL, {.body = "{}"}, "invoice serial is missing"},
      {DOWNLOAD,
       {.body = "<html>"},
       "D-Erazado response is not a valid ZIP",
       "validate_zip invalid_zip with ZIP"},
      {DOWNLOAD,
       {.body = invoice_zip({FIRST, invoice_id(3)})},
       "D-Erazado ZIP returned 1 invoice XML file(s) for 2 requested invoice(s)",
       "validate_zip missing_invoice_xml with ZIP"},
      {DOWNLOAD,
       {.body = std::string(65 << 20, 'x')},
       "invoice ZIP exceeds the 64 MiB limit",
       "validate_zip download_too_large"},
      {DOWNLOAD,
       {.body = make_zip({{FIRST + ".xml", invoice_xml(FIRST)}, {SECOND + ".xml", "<a></b>"}})},
       "invoice XML is malformed",
       "prepare_xml invalid_xml with ZIP"},
      {UPLOAD,
       {.status = 500},
       "D-Erazado signed XML upload failed (HTTP 500 Internal Server Error)",
       "upload_xml api_request_failed with ZIP"},
  };
  for (const Case& failing : cases) {
    SCOPED_TRACE(failing.message.substr(0, 100));
    service->answer_next(failing.route, failing.answer);
    EXPECT_EQ(run(TWO_INVOICES), failing.message);
    EXPECT_EQ(asked(failing.route), 1);
    EXPECT_EQ(bundle(), failing.bundle);
    EXPECT_EQ(asked(DELETE), failing.bundle == "none" ? 0 : 1);
  }
  EXPECT_EQ(std::ranges::count(setup.user->dialogs(), true, &ConfirmationRequest::pin_required), 1);
}

TEST_F(Jobs, a_document_leaves_a_bundle_whatever_fails) {
  const std::string route = "app/wrong-invoice/download-xml-sign/" + FIRST;
  const std::string front = "<TBao><DL Id='" + FIRST + "'>", back = "</DL><DSCKS><NNT/></DSCKS></TBao>";
  const std::string largest = front + std::string((8 << 20) - front.size() - back.size(), 'x') + back;
  const std::tuple<std::string, HttpResponse, std::string, std::string> cases[] = {
      {LOGIN, {.status = 403}, "D-Erazado login failed (HTTP 403 Forbidden)", "login api_request_failed"},
      {route,
       {.status = 404},
       "D-Erazado signing XML download failed (HTTP 404 Not Found)",
       "download_xml api_request_failed"},
      {route, {.body = "\xE9"}, "D-Erazado XML is not UTF-8", "download_xml invalid_xml"},
      {route,
       {.body = largest + ' '},
       "D-Erazado XML exceeds the 8 MiB limit",
       "download_xml download_too_large"},
      {route,
       {.body = largest},
       "signed D-Erazado XML exceeds the 8 MiB limit",
       "upload_xml upload_too_large"},
  };
  for (const auto& [failing, answer, message, left] : cases) {
    service->answer_next(failing, answer);
    EXPECT_EQ(run({{"CommandName", "SignSS04"}, {"Id", FIRST}}), message);
    EXPECT_EQ(bundle(), left);
    EXPECT_EQ(asked(failing), 1);
    EXPECT_EQ(asked(DELETE), 0);
  }
}

TEST_F(Jobs, a_document_whose_upload_failed_is_signed_again_later) {
  const JsonObject command{{"CommandName", "SignSS04"}, {"Id", FIRST}};
  service->answer_next("app/wrong-invoice/" + FIRST + "/upload-xml", {.status = 503});
  EXPECT_THAT(run(command), HasSubstr("upload failed (HTTP 503"));
  service->answer_next(TENANT, {.body = R"({"CurrentDateTime":"2026-12-26T09:00:00"})"});
  EXPECT_EQ(run(command), "Successful");
  EXPECT_TRUE(xmlsec_accepts(service->last_upload()[FIRST + ".xml"]));
}

TEST_F(Jobs, a_password_that_the_service_repeats_reaches_neither_terminal_nor_bundle) {
  for (const JsonObject& command : {TWO_INVOICES, JsonObject{{"CommandName", "SignSS04"}, {"Id", FIRST}}}) {
    service->answer_next(LOGIN, {.status = 400, .body = R"({"Password":"hunter2"})"});
    EXPECT_THAT(run(command), HasSubstr("hunter2"));
    EXPECT_THAT(
        log, HasSubstr("stage=login code=api_request_failed message=[sensitive error details redacted]\n"));
    EXPECT_THAT(log, Not(HasSubstr("hunter2")));
  }
  EXPECT_THAT(read(std::filesystem::directory_iterator(bundles)->path() / "manifest.json"),
              HasSubstr("details redacted"));
}

TEST_F(Jobs, the_password_goes_only_to_an_allowed_host_that_proves_its_name) {
  const StandIn stranger("stranger.example", {post("/account/login", HttpResponse{})});
  const HostName impostor("api.d-erazado-net.example", stranger.address());
  page.browser_info.add("LinkApi", "https://stranger.example/app/");
  EXPECT_EQ(run(TWO_INVOICES), "LinkApi must be an allowlisted D-Erazado HTTPS /app/ endpoint");

  page.browser_info.add("LinkApi", "https://api.d-erazado-net.example/app/");
  EXPECT_EQ(run(TWO_INVOICES), "D-Erazado login request failed after one retry (connect)");
  EXPECT_THAT(
      log,
      HasSubstr("endpoint=https://api.d-erazado-net.example/account/login kind=connect; retrying once\n"));
  EXPECT_TRUE(stranger.requests().empty());

  page.browser_info.add("UserName", " ");
  EXPECT_EQ(run(TWO_INVOICES), "D-Erazado credentials are required for this signing command");
}

TEST_F(Jobs, an_order_takes_the_place_of_an_equal_one_that_nobody_has_agreed_to) {
  leave_pin_dialogs_open();
  InvoicePage second_tab(hub);
  page.command(TWO_INVOICES);
  ASSERT_TRUE(setup.user->wait_for_dialogs(2));

  service->answer_next(DOWNLOAD, {.body = invoice_zip({FIRST, SECOND}, 7)});  // corrected
  second_tab.command(TWO_INVOICES);
  ASSERT_TRUE(setup.user->wait_for_dialogs(3));
  EXPECT_THAT(setup.user->dismissed(), ElementsAre(setup.user->dialogs()[1].id));
  const auto routes = service->routes_asked();
  EXPECT_THAT(std::vector(routes.end() - 6, routes.end()),
              ElementsAre(DELETE, LOGIN, "abp/application-configuration", TENANT, DETAIL, DOWNLOAD));

  setup.user->answer(setup.user->dialogs().back().id, approval(SigningSetup::PIN));
  EXPECT_THAT(page.answer() + second_tab.answer(), ContainsRegex("Successful.*Successful"));
  EXPECT_EQ(asked(UPLOAD), 1);
  EXPECT_THAT(service->last_upload()[FIRST + ".xml"], HasSubstr("<STT>7</STT>"));
}

TEST_F(Jobs, an_order_makes_way_for_another_pages_and_comes_again_when_its_own_is_still_there) {
  leave_pin_dialogs_open();
  InvoicePage second_tab(hub);
  page.command(TWO_INVOICES);
  ASSERT_TRUE(setup.user->wait_for_dialogs(2));
  second_tab.command({{"CommandName", "SignSS04"}, {"Id", FIRST}});
  ASSERT_TRUE(setup.user->wait_for_dialogs(3));
  EXPECT_EQ(setup.user->open_dialogs(), 1) << "the PIN for this order would sign the other one";

  service->answer_next(DOWNLOAD, {.body = invoice_zip({FIRST, SECOND}, 7)});  // corrected
  auto answer = std::async([&] { return page.answer(); });
  auto second_answer = std::async([&] { return second_tab.answer(); });
  EXPECT_TRUE(setup.user->wait_for_dialogs(4));
  setup.user->follow([](const ConfirmationRequest&) { return approval(SigningSetup::PIN); });
  setup.user->answer(setup.user->dialogs()[2].id, refusal());
  setup.user->answer(setup.user->dialogs().back().id, approval(SigningSetup::PIN));
  EXPECT_THAT(second_answer.get(), HasSubstr("rejected"));
  EXPECT_THAT(answer.get(), HasSubstr("Successful"));
  EXPECT_THAT(service->last_upload()[FIRST + ".xml"], HasSubstr("<STT>7</STT>"));
  EXPECT_EQ(setup.user->dialogs().size(), 4) << "the two call each other off";
}

TEST_F(Jobs, a_refused_order_stays_refused_although_another_page_orders_while_it_is_cleared_away) {
  leave_pin_dialogs_open();
  InvoicePage second_tab(hub);
  page.command(TWO_INVOICES);
  ASSERT_TRUE(setup.user->wait_for_dialogs(2));
  std::promise<void> recalled;
  service->meanwhile(DELETE, [&] {
    second_tab.command({{"CommandName", "SignSS04"}, {"Id", FIRST}});
    while (page.socket.next() != "peer_closed") continue;
    recalled.set_value();
  });
  setup.user->answer(setup.user->dialogs().back().id, refusal());
  recalled.get_future().wait();
  EXPECT_THAT(page.answer(), HasSubstr("rejected"));
}

TEST_F(Jobs, whoever_orders_what_is_being_uploaded_hears_how_it_went_well_and_not_that_it_failed) {
  InvoicePage second_tab(hub);
  JsonObject order = TWO_INVOICES;
  const auto order_again = [&] {
    second_tab.command(order);
    while (!second_tab.socket.next().contains(R"("I":)")) continue;  // until it is acknowledged
  };
  order.add("InvoiceIdArray", std::vector{SECOND, FIRST});  // the list was sorted anew
  service->meanwhile(UPLOAD, order_again);
  EXPECT_THAT(page.ask(TWO_INVOICES) + second_tab.answer(), ContainsRegex("Successful.*Successful"));
  EXPECT_EQ(asked(UPLOAD), 1);

  order = TWO_INVOICES;
  service->meanwhile(UPLOAD, order_again);
  service->answer_next(UPLOAD, {.status = 500});
  EXPECT_THAT(page.ask(TWO_INVOICES), HasSubstr("upload failed"));
  EXPECT_THAT(second_tab.answer(), HasSubstr("Successful"));
  EXPECT_EQ(asked(UPLOAD), 3);
}

TEST_F(Jobs, an_order_goes_with_its_page_until_it_has_its_pin) {
  leave_pin_dialogs_open();
  const auto goodbye = [&](const InvoicePage& leaving) {
    hub.request("POST", "/signalr/abort?connectionToken=" + leaving.token);
  };
  service->meanwhile(LOGIN, [&] { goodbye(page); });
  EXPECT_THAT(page.ask(TWO_INVOICES), HasSubstr("website disconnected"));
  EXPECT_EQ(asked(DOWNLOAD), 0);

  InvoicePage second(hub), third(hub), fourth(hub);
  second.command(TWO_INVOICES);
  ASSERT_TRUE(setup.user->wait_for_dialogs(2));
  goodbye(second);
  third.command(TWO_INVOICES);
  ASSERT_TRUE(setup.user->wait_for_dialogs(3)) << "nobody wants the answer that the second page gets";

  setup.backend->when_signing = [&] {
    goodbye(third);
    fourth.command(TWO_INVOICES);
    fourth.socket.next();
    fourth.socket.next();  // its order is acknowledged
  };
  setup.user->answer(setup.user->dialogs().back().id, approval(SigningSetup::PIN));
  EXPECT_THAT(third.answer() + fourth.answer(), ContainsRegex("Successful.*Successful"));
  EXPECT_EQ(setup.user->dialogs().size(), 3);
  EXPECT_EQ(asked(UPLOAD), 1);
}

TEST_F(Jobs, a_page_that_says_goodbye_takes_its_pin_dialog_with_it) {
  leave_pin_dialogs_open();
  page.command(TWO_INVOICES);
  ASSERT_TRUE(wait_until([&] { return setup.user->dialogs().size() == 2; }));
  hub.request("POST", "/signalr/abort?connectionToken=" + page.token);

  EXPECT_THAT(page.answer(), HasSubstr("website disconnected before local signing confirmation completed"));
  EXPECT_EQ(setup.user->open_dialogs(), 0);
  EXPECT_EQ(bundle(), "token_sign signing_failed with ZIP");
  EXPECT_EQ(service->routes_asked().back(), DELETE);
}

}  // namespace
}  // namespace vezuz_izev::minvoice
