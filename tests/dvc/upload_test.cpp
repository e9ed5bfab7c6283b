#include "integrations/dvc/upload.hpp"

#include <fmt/format.h>

#include "tests/dvc/dvc_test.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::testing {
namespace {

constexpr char DECLARATION[] = "<R><D><maTKhai>842</maTKhai></D><S/></R>";
constexpr char UPLOADED[] = R"({"PIN_CODE":"842","CODE":"OFFLINE_XML_SIGN_003","SUCCESS":"TRUE"})";

// A form's body with "|" for its boundaries, and its parts' headers in short.
std::string outline(const HttpRequest& request) {
  const std::string_view type = request.headers.first("content-type").value();
  const std::string boundary = "--" + std::string(type.substr(type.find("boundary=") + 9));
  std::string body = "\r\n" + request.body;
  for (const auto& [from, to] : std::initializer_list<std::pair<std::string, std::string>>{
           {"\r\n" + boundary + "\r\nContent-Disposition: form-data; name=", "|"},
           {"\r\n" + boundary + "--\r\n", "|"},
           {"\r\n\r\n", "="}})
    for (std::size_t at; (at = body.find(from)) != body.npos;) body.replace(at, from.size(), to);
  return body;
}

std::string file_part(std::string_view name, std::string_view content) {
  return fmt::format("|\"uploadfile\"; filename=\"{}\"\r\nContent-Type: application/octet-stream={}|", name,
                     content);
}

struct TaxPortalUpload : TaxPortal {
  static constexpr unsigned SILENCE = 0;
  static constexpr char FRONT[] = R"(|"todo"=upload|"uploadedFileName"=hồ sơ 7)";

  TaxPortalUpload() { write(file, DECLARATION); }

  Task<HttpResponse> record(HttpRequest request) {
    {
      std::lock_guard lock(mutex);
      recorded.push_back(request);
    }
    if (status == SILENCE) {
      co_await request.client_gone->wait();
      was_hung_up_on = true;
    }
    co_return HttpResponse{.status = status, .headers = {{"location", "/upload"}}};
  }

  std::vector<HttpRequest> take_requests() {
    std::lock_guard lock(mutex);
    return std::exchange(recorded, {});
  }

  std::mutex mutex;
  std::vector<HttpRequest> recorded;
  std::atomic<unsigned> status = 200;
  std::atomic<bool> was_hung_up_on = false;
  Runtime portal_runtime;
  Listener portal{portal_runtime,
                  {.routes = {{"/upload", Method::post, std::bind_front(&TaxPortalUpload::record, this)}}}};
  const std::string url = fmt::format("http://127.0.0.1:{}/upload", portal.port());
};

TEST_F(TaxPortalUpload, a_declaration_is_chosen_signed_and_sent_in_chunks) {
  user->choose_file(file);
  page.send(R"({"CODE":"CHOOSE_FILE"})");
  const JsonObject chosen{{"URL_FILE_NAME", text_at(page.reply(), {"FULL_PATH_URL"})}};
  ASSERT_EQ(page.ask(signing(chosen)), SIGNED);
  const std::string content = read(file);
  const std::size_t chunk = (content.size() - 1) / 2;
  ASSERT_EQ(page.ask(upload(url, {{"CHUNKSIZE", fmt::format("+0{}", chunk)}})), UPLOADED);

  const auto requests = take_requests();
  ASSERT_EQ(requests.size(), 3);
  for (std::size_t number = 1; const HttpRequest& request : requests) {
    EXPECT_EQ(outline(request),
              fmt::format(R"({}|"chunkid"={}|"chunkamount"=3|"chunkbase"=tờ khai.xml|"chunkbasesize"={}{})",
                          FRONT, number, content.size(),
                          file_part(fmt::format("tờ khai.xml.{}", number),
                                    content.substr((number - 1) * chunk, chunk))));
    EXPECT_EQ(request.headers.first("user-agent"), "JFileUpload");
    EXPECT_EQ(request.headers.first("cookie"), "JSESSIONID=đ=1");
    EXPECT_EQ(request.headers.first("accept"), "*/*");
    EXPECT_EQ(request.headers.count("expect"), 0);
    ++number;
  }
}

TEST_F(TaxPortalUpload, what_fits_into_one_chunk_goes_as_a_plain_file) {
  status = 204;
  for (const char* size : {"40", "18446744073709551615"}) {
    EXPECT_EQ(page.ask(upload(url, {{"CHUNKSIZE", size}})), UPLOADED);
    const auto requests = take_requests();
    ASSERT_EQ(requests.size(), 1) << size;
    EXPECT_EQ(outline(requests[0]), FRONT + file_part("tờ khai.xml", DECLARATION));
  }
}

TEST_F(TaxPortalUpload, ends_at_the_first_chunk_that_is_not_accepted) {
  for (const auto& [answer, text] :
       {std::pair{302U, "302 Found"}, {202U, "202 Accepted"}, {599U, "599 <unknown status code>"}}) {
    status = answer;
    EXPECT_EQ(page.ask(upload(url, {{"CHUNKSIZE", "7"}})),
              failed(UPLOAD, fmt::format("the signed XML upload returned HTTP {}", text)));
    EXPECT_EQ(take_requests().size(), 1);
  }
  EXPECT_EQ(page.ask(upload(url, {{"COOKIE_VALUE", "a\r\nHost: b"}})),
            failed(UPLOAD, "the supplied upload cookie is invalid"));
  EXPECT_EQ(take_requests().size(), 0);
}

TEST_F(TaxPortalUpload, a_silent_service_is_given_up) {
  status = SILENCE;
  Listener impatient(runtime, tax_portal_rules(service, {.without_progress = Milliseconds(50)}));
  EXPECT_EQ(impatient.open("/plugin/sign").ask(upload(url)),
            failed(UPLOAD, "the signed XML upload request failed"));
}

TEST_F(TaxPortalUpload, ends_when_the_page_has_left) {
  status = SILENCE;
  page.send(upload(url));
  ASSERT_TRUE(wait_until([&] { return !take_requests().empty(); }));
  page.leave();
  EXPECT_TRUE(wait_until([&] { return was_hung_up_on.load(); }));
}

TEST(DeclarationCode, comes_from_a_whole_document) {
  const std::string none = "XML maTKhai/MSo document code was not found";
  for (const auto& [xml, outcome] : std::initializer_list<std::pair<std::string, std::string>>{
           {"<R><MSo>1</MSo><maTKhai/><maTKhai> </maTKhai><a:maTKhai> 01/<b>GT</b><![CDATA[GT]]> "
            "</a:maTKhai></R>",
            "01/GTGT"},
           {"<R><MSo>A&amp;B</MSo><MSo>2</MSo></R>", "A&B"},
           {"<R><matkhai>1</matkhai></R>", none},
           {"", none},
           {"<R><maTKhai>1</maTKhai>", "no element found at line 1 column 24"},
           {"<!DOCTYPE R><R/>", "DTD is not allowed"},
           {"<R>\xFF</R>", "the locally signed XML file must be UTF-8"},
       }) {
    const auto code = dvc::read_declaration_code(xml);
    EXPECT_EQ(code ? *code : code.error().message, outcome) << xml;
  }
}

}  // namespace
}  // namespace vezuz_izev::testing
