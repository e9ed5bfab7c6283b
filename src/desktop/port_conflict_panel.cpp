#include "desktop/port_conflict_panel.hpp"

#include <fmt/format.h>

#include "desktop/display_text.hpp"
#include "desktop/drawing.hpp"
#include "foundation/files.hpp"

namespace vezuz_izev {
namespace {

constexpr int FORCE_STOP_BUTTON = 100;  // apart from the tabs' numbers

bool draw_conflicts(const PortConflicts& conflicts, bool can_be_stopped) {
  const Card card({.fill = palette::CONFLICT_CARD, .stroke = palette::CONFLICT_CARD_STROKE});
  text("CẢNH BÁO XUNG ĐỘT CỔNG", {.size = 17, .face = Face::bold, .colour = palette::CONFLICT_HEADING});
  text("Các tiến trình dưới đây đang chiếm cổng cần thiết của ứng dụng:");
  bool some_can_be_ended = false;
  for (const auto& [port, pid, command] : conflicts) {
    const std::string name = displayable_line(command);
    text(pid == 0 ? fmt::format("• Chương trình của người dùng {} — cổng {}", name, port)
                  : fmt::format("• {} (PID {}) — cổng {}", name, pid, port),
         {.colour = palette::CONFLICT_TEXT});
    some_can_be_ended |= pid != 0;
  }
  space(8);
  return button(FORCE_STOP_BUTTON, "BẮT BUỘC DỪNG",
                {.fill = palette::ACTION_RED,
                 .text_size = 15,
                 .height = 40,
                 .width = pt(170),
                 .enabled = can_be_stopped && some_can_be_ended});
}

Result<std::filesystem::path> own_executable() {
  // The kernel's mark on a file that a newer version has replaced meanwhile.
  constexpr std::string_view REPLACED = " (deleted)";
  std::error_code error;
  std::string path = std::filesystem::read_symlink("/proc/self/exe", error);
  if (path.ends_with(REPLACED) && !is_file(path)) path.resize(path.size() - REPLACED.size());
  if (!error && ::access(path.c_str(), X_OK) != 0) error.assign(errno, std::generic_category());
  if (error)
    return failure("restart_failed",
                   fmt::format("Không tìm được ứng dụng để khởi động lại: {}", error.message()));
  return path;
}

}  // namespace

void read_port_conflicts(DesktopApp& app) {
  if (!app.port_watch) return;
  app.port_watch->set_paused(!app.window_visible);  // nothing but the panel tells of them
  app.port_conflicts = app.port_watch->conflicts();
}

bool port_conflict_panel(const DesktopApp& app) {
  bool pressed = false;
  if (!app.port_conflicts.empty()) {
    pressed = draw_conflicts(app.port_conflicts, !app.stopping_programs);
    space(12);
  }
  if (app.restart_error) text(*app.restart_error, {.colour = palette::RED});
  return pressed;
}

void force_stop_and_restart(DesktopApp& app) {
  app.stopping_programs = true;
  app.last_acts.submit([&app, conflicts = app.port_conflicts]() -> Background::Completion {
    force_stop(conflicts);
    return [&app, program = own_executable()] {
      app.stopping_programs = false;
      if (!program) {
        app.restart_error = program.error().message;
        return;
      }
      app.program_to_restart = *program;
      app.quitting = true;
    };
  });
}

}  // namespace vezuz_izev
