#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "signing/signing.hpp"
#include "tests/support/signing_setup.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::IsEmpty;
using ::testing::StartsWith;

constexpr char ORIGIN[] = "https://portal.example";

TEST(PdfBytes, are_checked_by_size_and_marker) {
  const auto check = [](std::size_t size, std::size_t marker) {
    std::string text(size, 'x');
    text.replace(marker, 5, "%PDF-");
    const auto checked = check_pdf_bytes(as_bytes(text.substr(0, size)));
    return checked ? "" : checked.error().message;
  };
  constexpr char SIZE[] = "PDF must be between 5 bytes and 26214400 bytes";
  EXPECT_EQ(check(4, 0), SIZE);
  EXPECT_EQ(check(5, 0), "");
  EXPECT_EQ(check(26'214'400, 0), "");
  EXPECT_EQ(check(26'214'401, 0), SIZE);
  EXPECT_EQ(check(2000, 1019), "");
  EXPECT_EQ(check(2000, 1020), "selected file is not a PDF document");
}

TEST(PdfFileName, is_made_safe) {
  struct Case {
    std::string_view name;
    std::string_view signed_name;
  };
  for (const Case& c : {Case{"report.pdf", "report-signed.pdf"}, Case{"Scan.PDF", "Scan-signed.pdf"},
                        Case{"report", "document-signed.pdf"}, Case{"x.Pdf", "document-signed.pdf"},
                        Case{".pdf", "document-signed.pdf"}, Case{"", "document-signed.pdf"},
                        Case{"../a\\b.pdf", ".._a_b-signed.pdf"}, Case{" Tờ khai.pdf ", "Tờ khai-signed.pdf"},
                        Case{"\ta\x7F\xC2\x85z.pdf", "_a__z-signed.pdf"}})
    EXPECT_EQ(signed_pdf_file_name(c.name), c.signed_name) << c.name;
}

class PdfSigning : public ::testing::Test {
 protected:
  ~PdfSigning() override { unsetenv("VEZUZ_IZEV_TSA_URL"); }

  Caller caller() { return {.service = setup_.service, .origin = ORIGIN, .client_request_id = "c1"}; }
  PdfSigningRequest request() {
    return {.pdf = copy_bytes(as_bytes("%PDF-1.7")), .signature_id = "S1", .file_name = "Tờ khai.pdf"};
  }
  SigningRequestRecord row() { return setup_.service->store->list_recent_requests(1).value().at(0); }

  SigningSetup setup_;
  Runtime runtime_;
};

TEST_F(PdfSigning, keeps_a_record_without_the_document) {
  const auto result = runtime_.run(sign_pdf_for_origin(caller(), request())).value();
  EXPECT_THAT(std::string(as_text(result.pdf)), StartsWith("%PDF-1.7\n%"));
  EXPECT_EQ(row().description, "Sign PDF Tờ khai.pdf");
  EXPECT_EQ(row().digest_sha256, hex_upper(sha256(as_bytes("%PDF-1.7"))));
  EXPECT_EQ(row().result_json,
            R"({"signingRequestId":")" + row().id + R"(","fileName":"Tờ khai-signed.pdf","byteLength":)" +
                std::to_string(result.pdf.size()) + R"(,"companyName":")" + result.company_name +
                R"(","pageNumber":1,"fieldName":"S1","certificate":)" +
                write_json(certificate_identity_json(result.certificate)) +
                R"(,"algorithm":"RSASSA-PKCS1-v1_5/SHA-256"})");
  EXPECT_EQ(runtime_.run(sign_website_pdf(caller(), request().pdf, "a.pdf"))->field_name, "c1");
}

TEST_F(PdfSigning, takes_one_document_at_a_time) {
  setup_.user->follow([](auto&) { return std::nullopt; });
  auto first = runtime_.spawn([](Caller caller, PdfSigningRequest request) -> Task<> {
    co_await sign_pdf_for_origin(caller, std::move(request));
  }(caller(), request()));
  ASSERT_TRUE(setup_.user->wait_for_dialogs(1));
  auto second = request();
  second.pdf.clear();  // not even looked at
  EXPECT_EQ(runtime_.run(sign_pdf_for_origin(caller(), std::move(second))).error(),
            service_error("token_busy", "another PDF signing request is already in progress"));
  setup_.user->answer(setup_.user->dialogs().front().id, refusal());
  runtime_.run(first.finished().wait());
  EXPECT_EQ(runtime_.run(sign_pdf_for_origin(caller(), {})).error().code, "invalid_pdf");
  setup_.user->follow([](auto&) { return approval(SigningSetup::PIN); });
  EXPECT_TRUE(runtime_.run(sign_pdf_for_origin(caller(), request())));
}

TEST_F(PdfSigning, for_a_stranger_holds_up_only_strangers) {
  const auto sign_as = [this](bool is_known) -> Task<std::string> {
    trust(co_await asio::this_coro::executor, is_known);
    const auto result = co_await sign_pdf_for_origin(caller(), request());
    co_return result ? "signed" : result.error().code;
  };
  for (const auto& [is_known, second_is_known, outcome] : {std::tuple{true, true, "token_busy"},
                                                           {true, false, "token_busy"},
                                                           {false, true, "signed"},
                                                           {false, false, "token_busy"}}) {
    const Caller other = caller();  // another website, or a program
    const auto first = PdfSigningLock::take(other, is_known);
    EXPECT_EQ(runtime_.run(sign_as(second_is_known)), outcome) << is_known << second_is_known;
    other.cancellation->fire();
    EXPECT_EQ(runtime_.run(sign_as(second_is_known)), "signed") << "nobody waits for the first any more";
  }
}

TEST_F(PdfSigning, asks_nobody_about_a_document_that_cannot_be_signed) {
  setup_.backend->preparation_failure = service_error("token_not_found", "PDF is encrypted");
  EXPECT_EQ(runtime_.run(sign_pdf_for_origin(caller(), request())).error(),
            service_error("invalid_pdf", "PDF is encrypted"));
  EXPECT_THAT(setup_.user->dialogs(), IsEmpty());
  EXPECT_THAT(setup_.service->store->list_recent_requests(1).value(), IsEmpty());
}

TEST_F(PdfSigning, adds_a_timestamp_where_it_is_wanted_and_configured) {
  struct Case {
    TimestampMode mode;
    const char* server;
    std::optional<bool> answer;
    bool timestamp;
  };
  for (const Case& c :
       {Case{TimestampMode::automatic, "http://tsa", {}, true},
        Case{TimestampMode::automatic, " ", {}, false}, Case{TimestampMode::never, "http://tsa", true, false},
        Case{TimestampMode::operator_choice, "http://tsa", {}, true},
        Case{TimestampMode::operator_choice, "http://tsa", false, false},
        Case{TimestampMode::operator_choice, "", true, false}}) {
    setenv("VEZUZ_IZEV_TSA_URL", c.server, 1);
    setup_.user->follow([&](auto&) {
      auto answer = approval(SigningSetup::PIN);
      answer.timestamp = c.answer;
      return answer;
    });
    auto asked = request();
    asked.timestamp_mode = c.mode;
    const auto result = runtime_.run(sign_pdf_for_origin(caller(), std::move(asked))).value();
    EXPECT_EQ(result.algorithm.ends_with("+RFC3161"), c.timestamp) << int(c.mode) << c.server;
    EXPECT_EQ(setup_.user->dialogs().back().kind == ConfirmationKind::pdf_signing,
              c.mode == TimestampMode::operator_choice);
  }
}

}  // namespace
}  // namespace vezuz_izev
