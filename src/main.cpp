#include <fmt/format.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <cstdio>

#include "desktop/desktop.hpp"
#include "foundation/user_directories.hpp"
#include "startup/startup.hpp"

namespace {

using namespace vezuz_izev;

enum ExitCode { ended = 0, not_started = 1, bad_option = 2 };

// A closed terminal is no reason to fail, so whether the line was written is not looked at.
template <class... Values>
void complain(fmt::format_string<Values...> text, Values&&... values) {
  std::fputs((fmt::format(text, std::forward<Values>(values)...) + '\n').c_str(), stderr);
}

Result<LocalhostTlsPair> prepare_local_tls() {
  auto pair = load_localhost_tls_pair();
  if (!pair) {
    complain("Không thể nạp bundle TLS EPayment247 mặc định: {}", pair.error().message);
    complain("{}", local_trust_advice(pair.error()));
    return pair;
  }
  if (const auto trusted = install_local_root_ca(); !trusted) {
    complain("Không thể cài root CA EPayment247 vào trust store cục bộ: {}", trusted.error().message);
    complain("{}", local_trust_advice(trusted.error()));
    return pass_on(trusted);
  }
  return pair;
}

// Pages and programs may hold thousands of idle connections; a desktop session's own limit is often 1024.
void allow_many_connections() {
  constexpr rlim_t ENOUGH = 16384;
  rlimit files{};
  if (getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur >= ENOUGH) return;
  files.rlim_cur = std::min(files.rlim_max, ENOUGH);
  setrlimit(RLIMIT_NOFILE, &files);
}

// A crash would write our memory to the disk, PINs included. Unlike 0, a limit of 1 also holds where the
// desktop has a program that collects crashes.
void leave_no_core_file() {
  constexpr rlimit TOO_SMALL{1, 1};
  setrlimit(RLIMIT_CORE, &TOO_SMALL);
}

ExitCode start(const std::vector<std::string>& arguments) {
  if (const auto registered = register_pkcs11_module(); !registered)
    complain("Không thể tự đăng ký PKCS#11 cho user hiện tại: {}", registered.error().message);

  auto command = parse_command_line(arguments, user_state_directory() / "vezuz_izev/client.sqlite");
  if (!command) {
    complain("{}\n\n{}", command.error(), USAGE_TEXT);
    return bad_option;
  }
  if (std::holds_alternative<HelpWanted>(*command)) {
    std::puts(std::string(USAGE_TEXT).c_str());
    return ended;
  }
  auto& [config, token_driver, reader] = std::get<StartOptions>(*command);

  const auto tls = prepare_local_tls();
  if (!tls) return not_started;
  config.localhost_tls = *tls;

  Descriptor further_starts = listen_for_further_starts();
  // Whoever gives options wants an agent of his own.
  const auto running =
      further_starts.get() < 0 && arguments.empty() ? show_running_instance() : RunningInstance::none;
  if (running == RunningInstance::shows_its_window) return ended;
  if (running == RunningInstance::another_users) {
    complain(
        "Một người dùng khác của máy này đang mở Direr. Hãy thoát Direr ở phiên của người đó, rồi mở lại.");
    return not_started;
  }

  if (const auto joined = join_desktop_session(); !joined) {
    complain("Direr requires an active GTK desktop session: {}", joined.error().message);
    return not_started;
  }
  const auto tokens = std::make_shared<DriverAdapter>(register_token_drivers(token_driver, reader));
  const auto ending = run_application(config, tokens, std::move(further_starts));
  if (!ending) {
    complain("Direr failed to start: {}", ending.error());
    return not_started;
  }
  if (!ending->program_to_restart) return ended;
  const auto restarted = restart_program(*ending->program_to_restart);
  if (!restarted) complain("Không thể khởi động lại ứng dụng: {}", restarted.error().message);
  return restarted ? ended : not_started;
}

}  // namespace

int main(int count, char** arguments) {
  leave_no_core_file();
  std::signal(SIGPIPE, SIG_IGN);  // a reader that has gone is an error to handle, not our end
  allow_many_connections();
  const ExitCode code = start({arguments + 1, arguments + count});

  // Some threads run to the very end and still use what static destructors would take away.
  std::fflush(nullptr);
  std::_Exit(code);
}
