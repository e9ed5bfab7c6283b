#include "services/replies.hpp"
#include "signing/signing.hpp"
#include "tests/services/program.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::testing {
namespace {

using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

const ByteView PDF = as_bytes("%PDF-1.4");
constexpr std::string_view XML = "<a>1</a>";

class Frame : public ::testing::Test, protected Services<> {};

TEST_F(Frame, judges_the_host_before_the_path_and_the_method) {
  for (const auto& [method, path] :
       {std::pair{"GET", "/health"}, {"OPTIONS", "/v1/sign"}, {"GET", "/none"}}) {
    const auto response = pdf.request(method, path, headers_with({{"Host", "evil.example"}}));
    EXPECT_EQ(verdict(response),
              "421 Requester invalid_host: Host must be localhost or 127.0.0.1 with the listener port");
    EXPECT_FALSE(response.headers.first("vary"));
  }
  EXPECT_EQ(
      xml.request("GET", "/none", {{"Host", "127.0.0.1"}}).body,
      R"({"profile":["urn:zarvo:profile:dss-x:xml-xades-baseline-b:1"],"result":{"maj":"urn:oasis:names:tc:dss:1.0:)"
      R"(resultmajor:RequesterError","min":"urn:zarvo:resultminor:not_found","msg":{"lang":"vi","value":"not found"}}})");
  EXPECT_EQ(xml.request("GET", "/v1/sign").headers.first("allow"), "POST,OPTIONS");
}

TEST_F(Frame, says_how_it_is) {
  EXPECT_EQ(xml.request("GET", "/health").body, R"({"port":20005,"profile":")" + XML_PROFILE +
                                                    R"(","service":"xml-xades-signer","status":"ok"})");
  EXPECT_EQ(
      pdf.request("GET", "/health").body,
      R"({"maxPdfBytes":26214400,"output":"PAdES Baseline B","port":20001,"profile":")" + PDF_PROFILE +
          R"(","service":"pdf-signer","standard":"OASIS DSS-X 2.0 JSON","status":"ok","timestamping":false})");
}

TEST_F(Frame, echoes_the_canonical_origin_or_refuses_it_first) {
  const auto allowed =
      xml.request("OPTIONS", "/v1/sign", headers_with({{"Origin", "HTTPS://Ketoan.VN:443"}}));
  EXPECT_EQ(allowed.status, 204u);
  EXPECT_EQ(allowed.headers.first("access-control-allow-origin"), "https://ketoan.vn");
  EXPECT_EQ(allowed.headers.first("access-control-allow-headers"),
            "Content-Type, X-Signer-Origin, X-Signer-Token-Id, X-Signer-File-Name, X-Signer-Description");

  const std::string required = "Origin or X-Signer-Origin is required";
  const std::string not_bare = "origin must contain only an http(s) scheme, host and optional port";
  for (const auto& [changes, message] : std::initializer_list<std::pair<HttpHeaders, std::string>>{
           {{{"X-Signer-Origin", "-"}}, required},
           {{{"Origin", "http://é.vn"}}, required},
           {{{"Origin", "http://" + std::string(506, 'a')}}, required},
           {{{"Origin", "null"}}, "origin is not a valid absolute URL"},
           {{{"Origin", "http://localhost/app"}}, not_bare},
           {{{"Origin", "http://user@localhost"}}, not_bare},
           {{{"Origin", "ws://localhost"}}, not_bare},
       }) {
    EXPECT_EQ(verdict(xml.request("OPTIONS", "/v1/sign", headers_with(changes))),
              "400 Requester invalid_origin: " + message);
    const auto response = post(pdf, "{", changes);
    EXPECT_EQ(verdict(response), "403 Requester invalid_origin: " + message);
    EXPECT_FALSE(response.headers.first("access-control-allow-origin"));
  }
}

TEST_F(Frame, each_service_has_its_own_content_types) {
  for (const auto& [type, suits_xml, suits_pdf] :
       {std::tuple{"Application/JSON; charset=\"utf-8\"", true, true},
        {"application/json;nonsense", true, false},
        {"application/vnd.api+json", false, true},
        {"application/json ;x=y", false, false},
        {"text/json", false, false},
        {"-", false, false}}) {
    EXPECT_EQ(
        verdict(post(xml, xml_body(XML), {{"Content-Type", type}})),
        suits_xml ? "200" : "415 Requester unsupported_content_type: Content-Type must be application/json")
        << type;
    EXPECT_EQ(verdict(post(pdf, pdf_body(PDF), {{"Content-Type", type}})),
              suits_pdf
                  ? "200"
                  : "400 Requester invalid_json: Expected request with `Content-Type: application/json`")
        << type;
  }
}

TEST_F(Frame, an_oversized_body_is_413_on_one_port_and_400_on_the_other) {
  const std::string text = "Failed to buffer the request body: length limit exceeded";
  const auto plain = post(xml, "", {{"Content-Length", "25165825"}, {"X-Signer-Origin", "-"}});
  EXPECT_EQ(fmt::format("{} {}", plain.status, plain.body), "413 " + text);
  EXPECT_EQ(verdict(post(pdf, "", {{"Content-Length", "37049686"}})), "400 Requester invalid_json: " + text);
}

TEST_F(Frame, only_the_pdf_service_says_where_the_json_is_wrong) {
  const std::string records = "Failed to deserialize the JSON body into the target type: ";
  const std::string syntax = "Failed to parse the request body as JSON: ";
  for (const auto& [body, message] : std::initializer_list<std::pair<std::string, std::string>>{
           {"", syntax + "EOF while parsing a value at line 1 column 0"},
           {"{} x", syntax + "trailing characters at line 1 column 4"},
           {"[]",
            records + "invalid length 1, expected struct SignRequest with 4 elements at line 1 column 2"},
           {"{\"reqID\":\"a\",\n\"inDocs\":{}}", records + "inDocs: missing field `doc` at line 2 column 11"},
           {R"({"reqID":"a","reqID":"a"})", records + "duplicate field `reqID` at line 1 column 20"},
           {R"({"inDocs":{"doc":[{"b64Data":{"val":7}}]}})",
            records + "inDocs.doc[0].b64Data.val: invalid type: integer `7`, expected a string at line 1 "
                      "column 37"},
           {R"({"profile":null})",
            records + "profile: invalid type: null, expected a sequence at line 1 column 15"},
       }) {
    EXPECT_EQ(verdict(post(pdf, body)), "400 Requester invalid_json: " + message);
    const auto response = post(xml, body);
    EXPECT_EQ(verdict(response), "400 Requester invalid_json: request body is not valid DSS-X JSON");
    EXPECT_EQ(response.headers.first("access-control-allow-origin"), "http://localhost:3000");
  }
}

TEST_F(Frame, records_may_come_as_arrays_and_with_unknown_members) {
  EXPECT_EQ(verdict(post(xml, fmt::format(R"([["{}"],"r",[[["d",["{}","text/xml"]]]],["urn:ietf:rfc:3275"]])",
                                          XML_PROFILE, base64(as_bytes(XML))))),
            "200");
  EXPECT_EQ(verdict(post(xml, replaced(xml_body(XML), "\"sigType", R"("signatureId":7,"sigType)"))), "200");
}

TEST_F(Frame, refuses_the_first_bad_field_and_asks_nobody) {
  const std::string rule = " must contain 1-128 ASCII letters, digits, '.', '_', ':' or '-'";
  const std::string type = R"("sigType":"urn:ietf:rfc:3369")";
  // Each row spoils one more field, further up in the order.
  std::string body = pdf_body(PDF, "r1");
  for (
      const auto& [before, after, refusal] : std::initializer_list<std::array<std::string, 3>>{
          {"=\"}", "\"}", "invalid_base64: b64Data.val is not valid RFC 4648 Base64"},
          {"/PDF", "/pdf; a=b", "unsupported_media_type: b64Data.mimeType must be application/pdf"},
          {"d1", "d 1", "invalid_document_id: document ID" + rule},
          {"[{", R"([["",["",""]],{)", "invalid_document_count: exactly one input document is required"},
          {type, type + R"(,"signatureId":"")", "invalid_signature_id: optInp.signatureId" + rule},
          {type, type + R"(,"visualSignatureMode":"Manual")",
           R"(unsupported_visual_signature_mode: optInp.visualSignatureMode must be "manual" or "automatic")"},
          {"3369", "3275", R"(unsupported_signature_type: optInp.sigType must be "urn:ietf:rfc:3369")"},
          {"optInp", "other", "missing_signature_type: optInp.sigType is required"},
          {"\"profile", "\"Profile", "unsupported_profile: profile must be [\"" + PDF_PROFILE + "\"]"},
          {"r1", "số \\\"1", "invalid_request_id: reqID" + rule},
      }) {
    body = replaced(body, before, after);
    EXPECT_EQ(verdict(post(pdf, body)), "400 Requester " + refusal);
  }
  EXPECT_THAT(post(pdf, body).body, HasSubstr(R"("],"reqID":"số \"1","result":)"));
  EXPECT_EQ(verdict(post(xml, xml_body(""))),
            "400 Requester document_too_large: decoded XML must contain 1-16777216 bytes");
  EXPECT_EQ(verdict(post(xml, xml_body("<a>\xE9</a>"))),
            "400 Requester invalid_xml: XML document must be UTF-8");
  EXPECT_EQ(verdict(post(pdf, pdf_body({}))),
            "422 Requester invalid_pdf: PDF must be between 5 bytes and 26214400 bytes");
  EXPECT_THAT(user->dialogs(), IsEmpty());
}

TEST_F(Frame, answers_with_sorted_keys_and_the_stored_requests_identifier) {
  const auto response = post(pdf, pdf_body(PDF, "r1"));
  EXPECT_EQ(
      replaced(response.body, base64(document_in(response)), "…"),
      R"({"optOutp":{"docWithSignature":[{"doc":{"ID":"d1","b64Data":{"mimeType":"application/pdf","val":"…"}},)"
      R"("whichDoc":"d1"}]},"profile":[")" +
          PDF_PROFILE + R"("],"reqID":"r1","respID":")" + last_request().id +
          R"(","result":{"maj":"urn:oasis:names:tc:dss:1.0:resultmajor:Success"}})");
  EXPECT_EQ(response.headers.first("access-control-allow-origin"), "http://localhost:3000");
}

TEST_F(Frame, describes_the_request_by_its_headers) {
  const auto described = [&](const Listener& listener, const std::string& body,
                             const std::string& description) {
    const Json reply = parse_json(post(listener, body, {{"X-Signer-Description", description}}).body).value();
    for (const auto& row : service->store->list_recent_requests(9).value())
      if (row.id == text_at(reply, {"respID"})) return row.description.value();
    return write_json(reply);
  };
  EXPECT_EQ(described(xml, xml_body(XML), "UTF-8''5%20%E2%82%AB"), "Ký XML XAdES-B-B · hóa đơn · 5 ₫");
  EXPECT_EQ(described(xml, xml_body(XML), ""), "Ký XML XAdES-B-B · hóa đơn · ");
  EXPECT_EQ(described(xml, xml_body(XML), std::string(1025, 'a')), "Ký XML XAdES-B-B · hóa đơn");
  EXPECT_EQ(described(pdf, pdf_body(PDF), "-"), "Sign PDF hóa đơn");
  EXPECT_EQ(described(pdf, pdf_body(PDF), ""), "");
}

TEST_F(Frame, reads_the_file_name_before_the_choice_for_xml_and_after_it_for_pdf) {
  backend->plug_in(make_identity({.common_name = "Công ty B"}, 1), "2");
  const std::string refusal = "400 Requester invalid_file_name: ";
  for (const std::string& name :
       {std::string("-"), std::string(), std::string(256, 'a'), std::string("UTF-8''%FF")})
    EXPECT_EQ(verdict(post(xml, xml_body(XML), {{"X-Signer-File-Name", name}})),
              refusal + "x-signer-file-name is required and must be at most 255 characters");
  EXPECT_THAT(user->dialogs(), IsEmpty());

  EXPECT_EQ(verdict(post(pdf, pdf_body(PDF), {{"X-Signer-File-Name", "UTF-8''%0A.pdf"}})),
            refusal + "X-Signer-File-Name contains control characters");
  ASSERT_EQ(user->dialogs().size(), 1u);
  EXPECT_EQ(user->dialogs().back().title, "Chọn chứng thư ký PDF");
}

TEST_F(Frame, a_named_token_signs_without_a_choice) {
  const auto second = backend->plug_in(make_identity({.common_name = "Công ty B"}, 1), "2");
  EXPECT_EQ(verdict(post(xml, xml_body(XML), {{"X-Signer-Token-Id", second.token_id}})), "200");
  EXPECT_EQ(last_request().token_id, second.token_id);
  EXPECT_EQ(user->dialogs().size(), 1u);

  const HttpHeaders long_name{{"X-Signer-Token-Id", std::string(300, 'a')}};
  EXPECT_THAT(verdict(post(xml, xml_body(XML), long_name)), StartsWith("404 Requester token_not_found"));
  EXPECT_EQ(verdict(post(pdf, pdf_body(PDF), long_name)), "200");
}

TEST_F(Frame, a_website_is_allowed_to_connect_before_it_hears_whether_a_token_is_here) {
  const auto sign_with = [&](const Listener& listener, const std::string& token_id) {
    const auto body = &listener == &xml ? xml_body("<a></a>") : pdf_body(as_bytes("%PDF-"));
    return verdict(post(listener, body, {{"Origin", "https://portal.vn"}, {"X-Signer-Token-Id", token_id}}));
  };
  for (const Listener* listener : {&xml, &pdf}) {
    user->follow([](const auto&) { return refusal(); });
    for (const std::string& token_id : {token.token_id, std::string("viri:00")})
      EXPECT_THAT(sign_with(*listener, token_id), StartsWith("403 Requester website_not_paired")) << token_id;
  }
  user->follow([&](const auto& question) { return approval(question.pin_required ? PIN : ""); });
  EXPECT_THAT(sign_with(xml, "viri:00"), StartsWith("404 Requester token_not_found"));
  const auto earlier_dialogs = user->dialogs().size();
  EXPECT_EQ(sign_with(xml, token.token_id), "200");
  EXPECT_EQ(user->dialogs().size(), earlier_dialogs + 1) << "nobody is asked twice";
}

TEST_F(Frame, a_client_that_hangs_up_takes_its_dialog_along) {
  user->follow([](const auto&) { return std::nullopt; });
  std::size_t dialogs = 0;
  for (const auto& [port, body] : {std::pair{xml.port(), xml_body(XML)}, {pdf.port(), pdf_body(PDF)}}) {
    RawClient client(port);
    client.send(
        fmt::format("POST /v1/sign HTTP/1.1\r\nHost: localhost\r\nOrigin: http://localhost:3000\r\n"
                    "X-Signer-File-Name: a\r\nContent-Type: application/json\r\nContent-Length: {}\r\n\r\n{}",
                    body.size(), body));
    ASSERT_TRUE(user->wait_for_dialogs(++dialogs));
    if (port == pdf.port())
      EXPECT_EQ(verdict(post(pdf, pdf_body(PDF))),
                "500 Responder token_busy: another PDF signing request is already in progress");
    client.leave();
  }
  user->follow([](const auto&) { return refusal(); });
  EXPECT_EQ(verdict(post(pdf, pdf_body(PDF))),
            "403 Requester signing_rejected: local operator rejected the PDF signing request");
  EXPECT_TRUE(wait_until([&] {
    const auto rows = service->store->list_recent_requests(9).value();
    return user->open_dialogs() == 0 &&
           std::ranges::count(rows, "request_cancelled", &SigningRequestRecord::error_code) == 2;
  }));
}

TEST(SignErrors, get_their_status_by_code_and_service) {
  for (const auto& [code, for_xml, for_pdf] : {std::tuple{"invalid_pdf", 400u, 422u},
                                               {"invalid_origin", 400, 400},
                                               {"certificate_mismatch", 500, 500},
                                               {"no_eligible_token", 500, 500}}) {
    EXPECT_EQ(services::map_sign_error(services::XML_SERVICE, {code}).error().status, for_xml) << code;
    EXPECT_EQ(services::map_sign_error(services::PDF_SERVICE, {code}).error().status, for_pdf) << code;
  }
}

}  // namespace
}  // namespace vezuz_izev::testing
