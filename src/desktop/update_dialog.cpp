#include "desktop/update_dialog.hpp"

#include <fmt/format.h>

#include <cstdio>

#include "desktop/dialog.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

constexpr int UPDATE_BUTTON = 100;  // apart from the menu button's number

enum class UpdateChoice { none, later, open };

struct ChoiceButton {
  UpdateChoice choice;
  std::string_view label;
  Shade fill, letters;
};
constexpr ChoiceButton CHOICES[] = {
    {UpdateChoice::later, "ĐỂ LẦN SAU", palette::CONTROL, palette::CONTROL_TEXT},
    {UpdateChoice::open, "MỞ BỘ CÀI", palette::ACCEPT, palette::WHITE},
};

UpdateChoice update_ready_dialog(const StagedUpdate& update, const std::optional<std::string>& error,
                                 bool enabled) {
  const Dialog dialog({.layer = Layer::update, .title = "Bản cập nhật đã sẵn sàng", .width = 560});
  text(fmt::format("CÓ BẢN MỚI {}", update.version),
       {.size = 22, .face = Face::bold, .colour = palette::NOTICE_GREEN});
  space(12);
  text(fmt::format("Ứng dụng đã tự tải và kiểm tra SHA-256 của bộ cài {}.", update.asset_name));
  text(fmt::format("Phiên bản hiện tại: {}. Bạn có muốn mở bộ cài mới ngay bây giờ không?",
                   settings::BUILD_VERSION));
  if (error) {
    space(8);
    text(fmt::format("Không thể mở bộ cài: {}", *error), {.colour = palette::UPDATE_ERROR});
  }
  space(18);

  UpdateChoice chosen = enabled && take_key(Key::escape) ? UpdateChoice::later : UpdateChoice::none;
  in_columns(std::size(CHOICES), std::size(CHOICES), 10, [&](std::size_t at) {
    const auto& [choice, label, fill, letters] = CHOICES[at];
    const float width = ImGui::GetContentRegionAvail().x;
    if (button(static_cast<int>(at), label,
               {.fill = fill,
                .label = letters,
                .height = 46,
                .width = width,
                .enabled = enabled,
                .agrees = choice == UpdateChoice::open}))
      chosen = choice;
  });
  return chosen;
}

// Verifying reads the whole installer.
void install_update(DesktopApp& app) {
  app.opening_installer = true;
  app.last_acts.submit([&app, update = *app.update_ready]() -> Background::Completion {
    return [&app, opened = open_installer(update)] {
      app.opening_installer = false;
      if (opened)
        app.quitting = true;
      else
        app.update_error = opened.error().message;
    };
  });
}

}  // namespace

void look_for_update(DesktopApp& app, std::filesystem::path state_path) {
  app.update_check.submit([&app, state_path = std::move(state_path)]() -> Background::Completion {
    auto found = run_auto_update(state_path);
    if (!found)
      std::fputs(fmt::format("automatic update check failed: {}\n", found.error().message).c_str(), stderr);
    if (!found || !*found) return {};
    return [&app, update = std::move(**found)] {
      app.update_notice =
          fmt::format("Đã tải an toàn bản {}. Nhấn Cập nhật ở thanh trạng thái để cài đặt.", update.version);
      app.update_ready = update;
      app.show_update_dialog = false;
      app.update_error.reset();
    };
  });
}

bool update_button(const StagedUpdate& update) {
  // The blanks are the place of a "↻", which the fonts lack.
  const bool pressed =
      button(UPDATE_BUTTON, fmt::format("       CẬP NHẬT {}", update.version),
             {.fill = palette::ACTION_GREEN, .text_size = 15, .radius = 7, .height = UPDATE_BUTTON_HEIGHT});
  const ImVec2 corner = ImGui::GetItemRectMin();
  draw_icon(*ImGui::GetWindowDrawList(), Icon::renew,
            {corner.x + pt(24), corner.y + pt(UPDATE_BUTTON_HEIGHT / 2)}, pt(18), ink(palette::WHITE));
  tooltip("Mở bộ cài đã tải và xác minh SHA-256");
  return pressed;
}

void open_update_dialog(DesktopApp& app) {
  app.show_update_dialog = true;
  app.update_notice.reset();
  app.update_error.reset();
}

void show_update_ready_dialog(DesktopApp& app) {
  if (!app.show_update_dialog || !app.update_ready || app.approvals.current()) return;
  const UpdateChoice choice =
      update_ready_dialog(*app.update_ready, app.update_error, !app.opening_installer);
  if (choice == UpdateChoice::open) install_update(app);
  if (choice != UpdateChoice::later) return;
  app.show_update_dialog = false;
  app.update_error.reset();
}

}  // namespace vezuz_izev
