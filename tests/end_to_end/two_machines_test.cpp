#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sched.h>

#include <csignal>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "tests/end_to_end/desk.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/page.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/sample_pdf.hpp"

// Two real agents with a cable between them, and a person at each window. This program runs on the requester,
// which has neither a token nor a PC/SC daemon; see second_machine.sh.
namespace vezuz_izev {
namespace {

using namespace testing;
using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::StartsWith;

constexpr std::string_view TOKEN_PIN = "12345678";
constexpr std::string_view TEMPORARY_PIN = "tam-4711";
constexpr std::size_t LARGEST_PDF = 25 << 20;

// While it lives, this thread and what it starts have the holder's network and screen.
class AtTheHolder {
 public:
  AtTheHolder() { go_to(open_network(std::getenv("FIRST_MACHINE")), std::getenv("FIRST_DISPLAY")); }
  ~AtTheHolder() { go_to(own_network_, own_display_.c_str()); }

 private:
  static Descriptor open_network(std::string_view process) {
    return Descriptor(open(fmt::format("/proc/{}/ns/net", process).c_str(), O_RDONLY | O_CLOEXEC));
  }
  static void go_to(const Descriptor& network, const char* display) {
    EXPECT_EQ(setns(network.get(), CLONE_NEWNET), 0);
    setenv("DISPLAY", display, 1);
  }

  Descriptor own_network_ = open_network("thread-self");
  std::string own_display_ = std::getenv("DISPLAY");
};

std::string shell(const std::string& line) {
  Companion running(shell_with_module(line));
  running.wait();
  return running.output();
}

Task<WebSocket> open_from_a_portal(Bytes localhost_certificate) {
  TcpConnection connection = (co_await TcpConnection::open("127.0.0.1", 27015, 30s)).value();
  (co_await connection.start_tls(PinnedServer{std::move(localhost_certificate), "localhost"}, 30s)).value();
  const HttpHeaders origin{{"Origin", "https://dichvucong.gdt.gov.vn"}};
  co_return (co_await open_websocket(std::move(connection), "localhost:27015", "/v1/ws", 30s, 2 * LARGEST_PDF,
                                     origin))
      .value();
}

class TwoMachines : public ::testing::Test {
 protected:
  void TearDown() override {
    if (HasFailure()) fmt::print("the requester said:\n{}\n", agent.output());
  }

  std::string make_link() const {
    person.wait_for_window();
    for (const char* key : {"Tab", "Return", "Down", "Down", "Down", "Down"}) person.press(key);
    person.answer_dialog("Return");  // the menu, which has to be seen to go before the form takes keys
    person.answer_dialog("Return");  // the form, as it is offered
    person.answer_dialog("Return", TEMPORARY_PIN);

    person.wait_for_dialog();
    person.press("Return");  // copies the link
    std::string link;
    wait_until([&] { return (link = shell("xclip -out -selection clipboard")).starts_with("http"); });
    person.answer_dialog("Escape");
    return link;
  }

  std::string open_at_the_holder(const std::string& link) const {
    const AtTheHolder there;
    person.wait_for_window();
    RawClient browser(20002);
    browser.send(
        fmt::format("GET {} HTTP/1.1\r\nHost: 127.0.0.1:20002\r\n\r\n", link.substr(link.find("/pair"))));
    person.agree();
    person.answer_dialog("Return", TOKEN_PIN);
    return browser.read("</html>", 30s);
  }

  // The module's own dialog comes first, then the share's, which the person answers with the key.
  std::string sign_in_a_program(const char* key) const {
    Companion signing(shell_with_module("printf 'Hóa đơn 1.000 ₫' >invoice; " END_TO_END_FOLDER
                                        "/sign_with_module.py \"$module\" invoice <<<''"));
    person.answer_dialog("Return");
    person.answer_dialog(key, TEMPORARY_PIN);
    signing.wait();
    return signing.output() + verdict_on("invoice.sig");
  }

  // With the certificate that the program was shown.
  static std::string verdict_on(std::string_view signature_file) {
    return shell(
        fmt::format("openssl x509 -in invoice.cer -noout -pubkey | openssl dgst -sha256 -verify /dev/stdin "
                    "-signature {} invoice",
                    signature_file));
  }

  Page open_portal() {
    const std::string der = shell("openssl x509 -outform der -in $(find . -name localhost.cert.pem)");
    Page page(runtime, runtime.run(open_from_a_portal(copy_bytes(as_bytes(der)))));
    page.next();  // the greeting
    return page;
  }

  const int tls_files = Companion({program("make-local-tls")}).wait();
  Companion agent{{program("vezuz_izev")}};
  Person person;
  Runtime runtime;
};

TEST_F(TwoMachines, a_program_and_a_portal_sign_with_the_token_on_the_other_one) {
  const std::string link = make_link();
  ASSERT_THAT(link, StartsWith("http://127.0.0.1:20002/pair?request="));
  ASSERT_THAT(open_at_the_holder(link), HasSubstr("Đã chấp nhận yêu cầu ghép nối"));
  ASSERT_TRUE(
      wait_until([] { return shell("p11tool --provider \"$module\" --list-tokens").contains("REMOTE"); }));

  ASSERT_THAT(sign_in_a_program("Escape"), HasSubstr("CKR_FUNCTION_REJECTED"));
  ASSERT_THAT(sign_in_a_program("Return"), HasSubstr("Verified OK"));

  Page portal = open_portal();
  const std::string digest = base64(sha256(as_bytes("Hóa đơn 1.000 ₫")));
  portal.send(write_json(JsonObject{{"type", "sign_digest"}, {"requestId", "1"}, {"digestBase64", digest}}));
  person.answer_dialog("Return", TEMPORARY_PIN);
  const std::string signature = text_at(portal.reply(), {"data", "signatureBase64"});
  shell(fmt::format("base64 -d <<<'{}' >portal.sig", signature));
  EXPECT_THAT(verdict_on("portal.sig"), HasSubstr("Verified OK"));

  const Bytes pdf = large_pdf(LARGEST_PDF);
  ASSERT_EQ(pdf.size(), LARGEST_PDF);
  portal.send(write_json(JsonObject{
      {"type", "sign_pdf"}, {"requestId", "2"}, {"fileName", "Tờ khai.pdf"}, {"byteLength", pdf.size()}}));
  person.agree();  // the portal may talk to the agent
  portal.next();
  portal.send_binary(std::string(as_text(pdf)));
  person.answer_dialog("Return", TEMPORARY_PIN);
  const std::string reply = portal.next();
  ASSERT_THAT(reply, HasSubstr("Tờ khai-signed.pdf"));
  EXPECT_TRUE(pdf_verifiers_accept(as_bytes(portal.next())));

  agent.signal(SIGTERM);  // as when the machine is shut down
  const AtTheHolder there;
  person.wait_for_dialog();  // says that the share has ended
}

}  // namespace
}  // namespace vezuz_izev
