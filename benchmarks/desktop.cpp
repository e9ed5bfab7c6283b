#include <benchmark/benchmark.h>
#include <imgui.h>

#include "desktop/desktop_app.hpp"
#include "desktop/drawing.hpp"
#include "foundation/encoding.hpp"

// What a frame of the window costs before the graphics card gets it. A screen shows one in 16 ms.
namespace vezuz_izev {
namespace {

struct NoShell final : DesktopShell {
  void show_window(bool) override {}
  void ask_for_attention(bool) override {}
  void hide_window() override {}
  void set_status(const std::string&) override {}
  void copy_to_clipboard(const std::string&) override {}
};

// A hundred requests in the history, five tokens, and as many dialogs as may wait.
struct BusyWindow {
  BusyWindow() {
    ImGui::CreateContext();
    ImGui::GetIO().DisplaySize = {1520, 760};
    ImGui::GetIO().IniFilename = nullptr;
    load_fonts(1);
    apply_theme(false);
    service->store = SignerStore::open(":memory:").value();
    for (int i = 0; i < 100; ++i)
      std::ignore = service->store->insert_signing_request(
          {.id = new_uuid(), .origin = "https://thuedientu.gdt.gov.vn"});
    change_tokens();
  }
  ~BusyWindow() { ImGui::DestroyContext(); }

  void change_tokens() {
    std::vector<TokenCertificateEntry> tokens;
    tokens.reserve(5);
    for (int i = 0; i < 5; ++i)
      tokens.push_back({.token_id = std::to_string(i),
                        .display_name = "Công ty Cổ phần Thử Nghiệm",
                        .certificate_der = Bytes(2000)});
    diff_token_inventory(service->tokens, invalidate_token_registry(service->tokens), std::move(tokens));
  }
  void draw() {
    ImGui::NewFrame();
    update_desktop_app(app);
    ImGui::Render();
  }

  std::shared_ptr<SigningService> service = std::make_shared<SigningService>();
  NoShell shell;
  DesktopApp app{.ui_commands = std::make_shared<UiCommandQueue>(),
                 .service = service,
                 .remote_sharing = std::make_shared<RemoteSharingState>(service),
                 .token_monitor = std::make_shared<TokenMonitorShared>(),
                 .shell = shell};
};

void frame_with_history(benchmark::State& state) {
  BusyWindow window;
  window.app.selected_tab = MainTab::history;
  while (window.app.history.empty()) window.draw();
  for (auto unused : state) window.draw();
}
BENCHMARK(frame_with_history)->Unit(benchmark::kMicrosecond);

void frame_in_which_everything_happens(benchmark::State& state) {
  BusyWindow window;
  UiHandle ui(window.app.ui_commands);
  for (auto unused : state) {
    std::vector<OneShot<ConfirmationAnswer>::Receiver> waiting;
    waiting.reserve(ApprovalQueue::MOST_DIALOGS);
    for (std::size_t i = 0; i < ApprovalQueue::MOST_DIALOGS; ++i)
      waiting.push_back(
          ui.request_confirmation({.id = std::to_string(i), .content = "Tờ khai", .pin_required = true}));
    window.change_tokens();
    window.app.history_tick.reset();
    window.draw();
  }
}
BENCHMARK(frame_in_which_everything_happens)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vezuz_izev
