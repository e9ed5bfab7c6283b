#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sched.h>

#include <fstream>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "net/client.hpp"
#include "tests/end_to_end/desk.hpp"
#include "tests/support/invoice_service.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/sample_pdf.hpp"
#include "tests/support/screen.hpp"
#include "tests/support/workbench.hpp"

// The real agent with all its endpoints. Each makes one signature through the window and the PC/SC daemon,
// and an outside tool judges it. The pairing endpoint needs two agents: see two_machines_test.cpp.
namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::AssertionResult;

constexpr std::string_view PIN = "12345678";
constexpr std::string_view MESSAGE = "Thanh toán 100.000 ₫";
const std::string DIGEST = base64(sha256(as_bytes(MESSAGE)));
const std::string DOCUMENT = R"(<HDon xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">)"
                             R"(<DLHDon Id="data"><Ten>Thanh toán 100.000 ₫</Ten></DLHDon><DSCKS/></HDon>)";

// ---- What portals' pages and programs do

class Clients {
 public:
  Page open(std::uint16_t port, std::string path, std::string origin,
            Transport transport = Transport::plain) {
    std::optional<PinnedServer> pin;
    if (transport == Transport::tls) pin = PinnedServer{local_authority(), "localhost"};
    return open_page(runtime_, port, std::move(path), {{"Origin", std::move(origin)}}, pin);
  }

  static Json call(std::string method, std::string url, HttpHeaders headers = {}, JsonObject body = {}) {
    OutgoingRequest request{
        .method = std::move(method), .url = std::move(url), .headers = std::move(headers)};
    if (request.method == "POST") request.body = write_json(std::move(body));
    request.headers.set("Content-Type", "application/json");
    return parse_json(fetch_now(request).value().body).value();
  }

  void read_certificate() {
    Page page = open(11984, "/plugin", "https://app.viri.example");
    certificate_ = inner(page.ask(R"({"action":"GetCertInfo"})"), "data");
  }
  // The token's, as one of the plug-ins tells it: "CertBase64" or "SerialNumber".
  std::string certificate(std::string_view fact) const { return text_at(certificate_, {fact}); }

  // A reply's member that holds JSON as a text.
  static Json inner(const std::string& reply, std::string_view key) {
    return parse_json(text_at(parse_json(reply).value(), {key})).value();
  }

  AssertionResult openssl_accepts(const std::string& signature, std::string_view message = MESSAGE,
                                  std::string_view digest = "sha256") {
    const Workbench bench;
    bench.write("certificate", decoded(certificate("CertBase64")));
    bench.write("signature", decoded(signature));
    bench.write("message", as_bytes(message));
    const auto outcome =
        bench.run(fmt::format("openssl x509 -inform DER -in certificate -noout -pubkey >key && openssl dgst "
                              "-{} -verify key -signature signature message",
                              digest));
    return AssertionResult(outcome.status == 0) << outcome.output;
  }

  static Bytes decoded(const std::string& text) {
    auto bytes = decode_base64(text);
    if (!bytes) throw std::runtime_error("no Base64: " + text.substr(0, 300));
    return std::move(*bytes);
  }

  InvoiceService invoices;

 private:
  static Bytes local_authority() {
    const Workbench bench;
    bench.run("openssl x509 -in ~/.local/share/vezuz_izev/certs/*/root-ca.cert.pem -outform DER -out root");
    return bench.read("root");
  }

  Runtime runtime_;
  Json certificate_;
};

AssertionResult main_api(Clients& clients) {
  Page page = clients.open(27015, "/v1/ws", "https://portal.example", Transport::tls);
  page.next();
  page.send(write_json(JsonObject{
      {"type", "sign_digest"}, {"requestId", "1"}, {"digestBase64", DIGEST}, {"description", MESSAGE}}));
  return clients.openssl_accepts(text_at(page.reply(), {"data", "signatureBase64"}));
}

// What stands before the callback's name in a reply.
Json payload(const std::string& reply) {
  return parse_json(reply.substr(0, reply.rfind("*done"))).value();
}

AssertionResult epayment247(Clients& clients) {
  Page page = clients.open(4000, "/cmcplugin", "https://pus.customs.gov.vn", Transport::tls);
  const JsonObject item{{"index", 0}, {"type", "xml"}, {"input", base64(as_bytes(DOCUMENT))}};
  const Json results =
      payload(page.ask(write_json(JsonObject{{"id", 4}, {"callback", "done"}, {"data", JsonArray{item}}})));
  const Json result = parse_json(text_at(results.array()->at(0), {})).value();
  return xmlsec_accepts(as_text(Clients::decoded(text_at(result, {"data"}))));
}

AssertionResult vnpt(Clients& clients) {
  Page page = clients.open(4433, "/plugin", "https://portal.example", Transport::tls);
  const std::string reply = page.ask(fmt::format(R"([9,"done",["{}"]])", DIGEST));
  return clients.openssl_accepts(text_at(payload(reply), {"data"}));
}

AssertionResult viri(Clients& clients) {
  Page page = clients.open(11984, "/plugin", "https://app.viri.example");
  const std::string reply =
      page.ask(write_json(JsonObject{{"action", "SignHash"},
                                     {"CurrentSerialNumber", clients.certificate("SerialNumber")},
                                     {"HashToSigns", std::vector{DIGEST}},
                                     {"DocumentType", 1}}));
  return clients.openssl_accepts(*Clients::inner(reply, "data").array()->at(0).text());
}

// The portal reads SignedInfo cut out of the document, and so does this.
AssertionResult tax_portal(Clients& clients) {
  Page page = clients.open(8768, "/plugin/sign", "https://dichvucong.gdt.gov.vn");
  page.send(write_json(JsonObject{{"CODE", "NTDT_CER_001"},
                                  {"GDT_SIGN_PATH", "/HDon/DLHDon"},
                                  {"BANK_SIGN_PATH", ""},
                                  {"BASE64_VALUE", base64(as_bytes(DOCUMENT))},
                                  {"TIN_VALID", "0101234567"},
                                  {"TIMEZONE_SIGNING", "Asia/Ho_Chi_Minh"},
                                  {"SERIAL_NUMBER", ""},
                                  {"DATE_SIGNING", "26/12/2026"}}));
  const std::string xml(as_text(Clients::decoded(text_at(page.reply(), {"SIGNED_CONTENT"}))));
  const auto content_of = [&](const std::string& name) {
    const std::size_t start = xml.find('<' + name + '>') + name.size() + 2;
    return xml.substr(start, xml.find("</" + name + '>') - start);
  };
  return clients.openssl_accepts(content_of("SignatureValue"),
                                 R"(<SignedInfo xmlns="http://www.w3.org/2000/09/xmldsig#">)" +
                                     content_of("SignedInfo") + "</SignedInfo>");
}

AssertionResult efy(Clients& clients) {
  Page page = clients.open(7889, "/", "https://ebhxh.efy.example");
  const JsonObject filing{{"IdSession", "7"},
                          {"SerialNumber", clients.certificate("SerialNumber")},
                          {"Name", "Tờ khai 600"},
                          {"NodeSign", "HDon/DSCKS"},
                          {"DateSign", "2026-12-26 08:30:00"},
                          {"Taxcode", "0101234567"},
                          {"Extension", "xml"},
                          {"Content", base64(as_bytes(DOCUMENT))}};
  page.send(write_json(JsonObject{{"SvcName", "efy_Sign"}, {"AppCode", "IHD"}, {"Data", filing}}));
  return xmlsec_accepts(as_text(Clients::decoded(text_at(page.reply(), {"Data", "Content"}))));
}

// What the hub calls the page back with.
Json invoke_hub(Clients& clients, std::uint16_t port, std::string origin, std::string invocation) {
  const Json negotiated = Clients::call("GET", fmt::format("http://localhost:{}/signalr/negotiate", port));
  Page page = clients.open(
      port,
      "/signalr/connect?transport=webSockets&connectionToken=" + text_at(negotiated, {"ConnectionToken"}),
      std::move(origin));
  page.send(std::move(invocation));
  while (true) {
    const Json frame = page.reply();
    if (const Json* calls = frame.find("M"); calls && !calls->array()->empty())
      return parse_json(*calls->array()->at(0).find("A")->array()->at(0).text()).value();
  }
}

AssertionResult older_invoice_hub(Clients& clients) {
  const Json answer = invoke_hub(
      clients, 19898, "https://a.d-erazado-com-vn.example",
      R"({"H":"InvoiceHub","M":"execCommand","A":["ResetPassByTokenAPI",{"mst":"0101234567"}],"I":0})");
  return clients.openssl_accepts(
      text_at(answer, {"sign"}),
      "<Data><MST>0101234567</MST><Account></Account><Signatures></Signatures></Data>", "sha1");
}

AssertionResult invoice_hub(Clients& clients) {
  invoke_hub(
      clients, 16080, "https://a.d-erazado-net.example",
      fmt::format(
          R"({{"H":"HandlerHub","M":"processMessage","I":0,"A":[[["","","https://{}/api/app/","u","p"],["SignInvoices",["{}"]]]]}})",
          InvoiceService::HOST, invoice_id(1)));
  return xmlsec_accepts(clients.invoices.last_upload().at(invoice_id(1) + ".xml"));
}

Bytes ask_signing_service(std::uint16_t port, std::string_view profile, std::string_view signature_type,
                          std::string_view media_type, ByteView document) {
  const JsonObject sent{{"ID", "d"},
                        {"b64Data", JsonObject{{"mimeType", media_type}, {"val", base64(document)}}}};
  const Json reply =
      Clients::call("POST", fmt::format("http://127.0.0.1:{}/v1/sign", port),
                    {{"X-Signer-Origin", "https://ketoan.example"}, {"X-Signer-File-Name", "hoa-don"}},
                    {{"profile", std::vector{fmt::format("urn:zarvo:profile:dss-x:{}:1", profile)}},
                     {"reqID", new_uuid()},
                     {"optInp", JsonObject{{"sigType", signature_type}}},
                     {"inDocs", JsonObject{{"doc", JsonArray{sent}}}}});
  if (!reply.find("optOutp")) throw std::runtime_error(write_json(reply));
  return Clients::decoded(
      text_at(reply.find("optOutp")->find("docWithSignature")->array()->at(0), {"doc", "b64Data", "val"}));
}

AssertionResult pdf_service(Clients&) {
  return pdf_verifiers_accept(ask_signing_service(20001, "pdf-pades-baseline-b", "urn:ietf:rfc:3369",
                                                  "application/pdf", cairo_pdf(2)));
}

AssertionResult xml_service(Clients&) {
  return xmlsec_accepts(as_text(ask_signing_service(20005, "xml-xades-baseline-b", "urn:ietf:rfc:3275",
                                                    "application/xml", as_bytes(DOCUMENT))));
}

AssertionResult pkcs11_bridge(Clients& clients) {
  Companion signer(shell_with_module(
      fmt::format("printf '{}' >message && " END_TO_END_FOLDER
                  "/sign_with_module.py \"$module\" message <<<{} >&/dev/null && base64 -w0 message.sig",
                  MESSAGE, PIN)));
  signer.wait();
  return clients.openssl_accepts(signer.output());
}

AssertionResult tax_hub(Clients& clients) {
  const Json reply = Clients::call("POST", "http://127.0.0.1:32001/api/hubclient/signxml",
                                   {{"Origin", "https://dichvucong.gdt.gov.vn"}},
                                   {{"requestId", new_uuid()},
                                    {"serinumber", clients.certificate("SerialNumber")},
                                    {"dataFile", base64(as_bytes(DOCUMENT))},
                                    {"dataBV", JsonArray{"DLHDon"}},
                                    {"cks", "HDon/DSCKS"}});
  return xmlsec_accepts(as_text(Clients::decoded(text_at(reply, {"data"}))));
}

// ---- The table, in the order in which the endpoints come up

struct Endpoint {
  const char* name;
  std::vector<std::uint16_t> ports;
  AssertionResult (*sign)(Clients& clients);
};

const std::vector<Endpoint> ENDPOINTS = {
    {"main_api", {27015}, main_api},
    {"epayment247", {4000, 4001, 4002, 4003}, epayment247},
    {"vnpt", {4433}, vnpt},
    {"viri", {11984}, viri},
    {"tax_portal", {8768}, tax_portal},
    {"efy", {7889}, efy},
    {"older_invoice_hub", {19898}, older_invoice_hub},
    {"invoice_hub", {16080}, invoice_hub},
    {"pdf_service", {20001}, pdf_service},
    {"xml_service", {20005}, xml_service},
    {"pkcs11_bridge", {20003}, pkcs11_bridge},
    {"tax_hub", {32001}, tax_hub},
};

void PrintTo(const Endpoint& endpoint, std::ostream* out) {
  *out << endpoint.name;
}

// Who listens on 127.0.0.1, oldest first: on one processor the kernel numbers sockets as they are made.
std::vector<std::uint16_t> listening_ports() {
  std::map<unsigned long, std::uint16_t> by_age;
  std::ifstream table("/proc/net/tcp");
  for (std::string line; std::getline(table, line);) {
    unsigned long inode = 0;
    std::uint16_t port = 0;
    if (std::sscanf(line.c_str(), "%*s 0100007F:%hx %*s 0A %*s %*s %*s %*s %*s %lu", &port, &inode) == 2)
      by_age[inode] = port;
  }
  std::vector<std::uint16_t> ports;
  for (const auto& [inode, port] : by_age) ports.push_back(port);
  return ports;
}

TEST(AllEndpoints, come_up_in_their_order) {
  ASSERT_EQ(Companion({program("make-local-tls")}).wait(), 0);
  const Companion agent({"taskset", "-c", std::to_string(sched_getcpu()), program("vezuz_izev")});
  std::vector<std::uint16_t> expected{20002};
  for (const Endpoint& endpoint : ENDPOINTS)
    expected.insert(expected.end(), endpoint.ports.begin(), endpoint.ports.end());

  std::vector<std::uint16_t> ports;
  wait_until([&] {
    ports = listening_ports();
    std::erase_if(ports, [&](auto port) { return std::ranges::count(expected, port) == 0; });
    return ports.size() == expected.size();
  });
  EXPECT_EQ(ports, expected) << agent.output();
}

// Each has an agent of its own: new websites that come one after the other wait.
class EveryEndpoint : public ::testing::TestWithParam<Endpoint> {
 protected:
  static void SetUpTestSuite() {
    ASSERT_TRUE(StandIn::is_possible());
    ASSERT_EQ(Companion({program("make-local-tls")}).wait(), 0);
    clients = std::make_unique<Clients>();
    const auto agent = start_agent();
    agree_until_over(std::async(std::launch::async, [] { clients->read_certificate(); }));
  }

  static void TearDownTestSuite() { clients.reset(); }

  static std::unique_ptr<Companion> start_agent() {
    auto agent = std::make_unique<Companion>(std::vector<std::string>{program("vezuz_izev")});
    person.wait_for_window();
    wait_until([] { return std::ranges::count(listening_ports(), std::end(ENDPOINTS)[-1].ports.front()); });
    return agent;
  }

  // Tells how many dialogs there were.
  static int agree_until_over(const auto& work) {
    const auto is_over = [&] { return work.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
    int dialogs = 0;
    for (; wait_until([&] { return is_over() || something_takes_keys(); }) && !is_over(); ++dialogs)
      person.agree(PIN);
    return dialogs;
  }

  static inline std::unique_ptr<Clients> clients;
  static inline Person person;
};

TEST_P(EveryEndpoint, signs_through_the_window) {
  const auto agent = start_agent();
  auto verdict = std::async(std::launch::async, GetParam().sign, std::ref(*clients));
  EXPECT_GT(agree_until_over(verdict), 0);
  EXPECT_TRUE(verdict.get()) << agent->output();
}

INSTANTIATE_TEST_SUITE_P(, EveryEndpoint, ::testing::ValuesIn(ENDPOINTS),
                         ::testing::PrintToStringParamName());

}  // namespace
}  // namespace vezuz_izev
