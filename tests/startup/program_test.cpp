#include "async/process.hpp"
#include "startup/command_line.hpp"
#include "tests/support/home.hpp"

// The program itself, as far as it gets without a screen.
namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;

class Program : public testing::HomeTest {
 protected:
  // It runs in the machine's own network here.
  Program() {
    set("VEZUZ_IZEV_TELEMETRY_DISABLED", "1");
    set("VEZUZ_IZEV_AUTO_UPDATE_DISABLED", "1");
  }

  static CommandOutcome start(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), fs::read_symlink("/proc/self/exe").parent_path() / "vezuz_izev");
    const auto outcome =
        run_command({.arguments = std::move(arguments), .time_limit = std::chrono::seconds(20)});
    EXPECT_TRUE(outcome);
    return outcome ? *outcome : CommandOutcome{};
  }
};

TEST_F(Program, explains_itself_after_registering_its_module) {
  const auto module = home / "module.so";
  write(module, "ELF");
  set("VEZUZ_IZEV_PKCS11_MODULE", module);
  const auto help = start({"--help"});
  EXPECT_EQ(help.exit_code, 0);
  EXPECT_EQ(help.output, std::string(USAGE_TEXT) + "\n");
  EXPECT_EQ(help.error_output, "");
  EXPECT_TRUE(fs::exists(home / ".config/pkcs11/modules/vezuz-izev.module"));
}

TEST_F(Program, answers_a_wrong_option_with_the_usage_text) {
  const auto outcome = start({"--port", "0"});
  EXPECT_EQ(outcome.exit_code, 2);
  EXPECT_EQ(outcome.output, "");
  EXPECT_EQ(outcome.error_output,
            "port must be an integer from 1 to 65535\n\n" + std::string(USAGE_TEXT) + "\n");
}

TEST_F(Program, does_not_start_without_its_local_tls_files) {
  const auto outcome = start({});
  EXPECT_EQ(outcome.exit_code, 1);
  EXPECT_EQ(outcome.error_output,
            "Không thể nạp bundle TLS EPayment247 mặc định: "
            "không tìm thấy bundle TLS EPayment247 tại certs/epayment247-localhost\n"
            "Hãy chạy lệnh sau để tạo lại các file TLS, rồi mở lại ứng dụng:\n'" +
                (fs::read_symlink("/proc/self/exe").parent_path() / "make-local-tls").native() + "'\n");
}

}  // namespace
}  // namespace vezuz_izev
