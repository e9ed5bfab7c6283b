#include <fmt/format.h>
#include <gmock/gmock.h>

#include "tests/end_to_end/desk.hpp"
#include "tests/support/sleeping.hpp"

// The other road, with nothing played but the card: programs that are not ours, the module in them, the agent
// and its window, the PC/SC daemon.
namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::AllOf;
using ::testing::HasSubstr;

constexpr const char* SIGN = END_TO_END_FOLDER "/sign_with_module.py \"$module\" invoice";
constexpr const char* VERIFY =
    "openssl x509 -in invoice.cer -noout -pubkey | "
    "openssl dgst -sha256 -verify /dev/stdin -signature invoice.sig invoice";

class ModuleRoad : public ::testing::Test {
 protected:
  static void SetUpTestSuite() {
    ASSERT_EQ(Companion({program("make-local-tls")}).wait(), 0);
    agent = std::make_unique<Companion>(std::vector<std::string>{program("vezuz_izev")});
    person.wait_for_window();
    ASSERT_TRUE(wait_until(token_is_listed));
  }

  static void TearDownTestSuite() { agent.reset(); }

  static std::vector<std::string> shell(const std::string& line) {
    return shell_with_module("echo $RANDOM >invoice; " + line);
  }

  // What the line prints. The person answers its dialog with the key.
  static std::string run(const std::string& line, const char* key = nullptr) {
    Companion running(shell(line));
    if (key) person.answer_dialog(key);
    const bool ended = wait_until([&] { return running.has_ended(); });
    return running.output() + (ended ? "" : "(still running)");
  }

  static std::string sign(std::string_view pin, const char* key = nullptr, std::string_view setting = "") {
    return run(fmt::format("{} {} <<<{} && {}", setting, SIGN, pin, VERIFY), key);
  }

  static bool token_is_listed() {
    return run("p11tool --provider \"$module\" --list-tokens").contains("Token 0");
  }

  static inline std::unique_ptr<Companion> agent;
  static inline Person person;
};

TEST_F(ModuleRoad, a_program_sees_the_certificate_and_both_keys) {
  EXPECT_THAT(run("GNUTLS_PIN=12345678 p11tool --provider \"$module\" --login --list-all"),
              AllOf(HasSubstr("X.509 Certificate (RSA-2048)"), HasSubstr("Public key (RSA-2048)"),
                    HasSubstr("Private key (RSA-2048)"), HasSubstr("Label: VIRI-CA · Công ty Thử Nghiệm")));
}

TEST_F(ModuleRoad, a_program_gets_the_signature_that_the_person_approves_and_no_other) {
  EXPECT_THAT(sign("12345678", "Escape"), HasSubstr("CKR_FUNCTION_REJECTED"));
  EXPECT_THAT(sign("12345678", "Return"), HasSubstr("Verified OK"));
}

TEST_F(ModuleRoad, a_program_learns_of_a_wrong_pin_and_of_a_locked_token) {
  EXPECT_THAT(sign("99999999"), HasSubstr("CKR_PIN_INCORRECT"));
  tell_token("tries 0");
  EXPECT_THAT(sign("12345678"), HasSubstr("CKR_PIN_LOCKED"));
  tell_token("tries 5");
}

TEST_F(ModuleRoad, a_program_signs_standalone_on_the_token_that_the_agent_watches) {
  EXPECT_THAT(sign("12345678", nullptr, "VEZUZ_IZEV_PKCS11_STANDALONE=1"), HasSubstr("Verified OK"));
}

TEST_F(ModuleRoad, the_watcher_sleeps_while_nobody_touches_the_token) {
  for (const auto& thread :
       std::filesystem::directory_iterator(fmt::format("/proc/{}/task", agent->process()))) {
    std::string name;
    std::ifstream(thread.path() / "comm") >> name;
    if (!name.starts_with("pcsc-token")) continue;
    EXPECT_TRUE(falls_asleep(thread));
    return;
  }
  FAIL() << "nobody watches the token";
}

}  // namespace
}  // namespace vezuz_izev
