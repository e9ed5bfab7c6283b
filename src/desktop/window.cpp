#include <SDL.h>
#include <backends/imgui_impl_opengl3.h>
#include <backends/imgui_impl_opengl3_loader.h>
#include <backends/imgui_impl_sdl.h>
#include <fmt/format.h>
#include <gdk/gdkx.h>
#include <glib-unix.h>
#include <imgui.h>

#include <csignal>
#include <future>

#include "desktop/desktop.hpp"
#include "desktop/desktop_app.hpp"
#include "desktop/drawing.hpp"
#include "desktop/event_wait.hpp"
#include "desktop/keyboard.hpp"
#include "desktop/link_question.hpp"
#include "desktop/pointer.hpp"
#include "desktop/screens.hpp"
#include "desktop/update_dialog.hpp"
#include "desktop/window_manager.hpp"
#include "remote/remote.hpp"

namespace vezuz_izev {
namespace {

constexpr const char* TITLE = "Direr";

// What is pressed changes what is seen one or two frames later.
constexpr int FRAMES_AFTER_INPUT = 3;

std::unexpected<ServiceError> no_window(const char* step) {
  return failure("native_ui", fmt::format("{}: {}", step, SDL_GetError()));
}

bool is_under_wayland() {
  return SDL_GetCurrentVideoDriver() == std::string_view("wayland");
}

// Tells one picture from the next, so that a window in which nothing happens costs nothing.
std::size_t fingerprint(const ImDrawData& picture) {
  std::size_t print = 1;
  const auto add = [&print](const void* data, std::size_t size) {
    print = print * 31 + std::hash<std::string_view>()({static_cast<const char*>(data), size});
  };
  for (const ImDrawList* list :
       std::span(picture.CmdLists, static_cast<std::size_t>(picture.CmdListsCount))) {
    add(list->VtxBuffer.Data, static_cast<std::size_t>(list->VtxBuffer.size_in_bytes()));
    add(list->IdxBuffer.Data, static_cast<std::size_t>(list->IdxBuffer.size_in_bytes()));
    for (const ImDrawCmd& command : list->CmdBuffer) add(&command.ClipRect, sizeof command.ClipRect);
  }
  return print;
}

class NativeWindow final : public DesktopShell {
 public:
  static Result<std::unique_ptr<NativeWindow>> open(const RgbaImage& icon) {
    SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");  // the desktop keeps its effects
    SDL_SetHint(SDL_HINT_APP_NAME, TITLE);
    auto window = std::unique_ptr<NativeWindow>(new NativeWindow);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 0);

    const Screens& screens = window->place_.screens();
    const auto [width, height] = first_size(screens);
    const Size room = screens.rooms.front().size;
    window->comes_maximised_ = width == room.width || height == room.height;
    window->window_ = SDL_CreateWindow(
        TITLE, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, height,
        SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIDDEN | SDL_WINDOW_ALLOW_HIGHDPI);
    if (!window->window_) return no_window("SDL_CreateWindow");
    window->set_icon(icon);
    window->context_ = SDL_GL_CreateContext(window->window_);
    if (!window->context_) return no_window("SDL_GL_CreateContext");
    SDL_GL_SetSwapInterval(1);

    tell_held_keys_apart();
    ImGui::CreateContext();
    ImGui::GetIO().IniFilename = nullptr;
    ImGui_ImplSDL2_InitForOpenGL(window->window_, window->context_);
    ImGui_ImplOpenGL3_Init();
    return window;
  }

  ~NativeWindow() override {
    if (ImGui::GetCurrentContext()) {
      ImGui_ImplOpenGL3_Shutdown();
      ImGui_ImplSDL2_Shutdown();
      ImGui::DestroyContext();
    }
    if (context_) SDL_GL_DeleteContext(context_);
    if (window_) SDL_DestroyWindow(window_);
  }
  NativeWindow(const NativeWindow&) = delete;
  NativeWindow& operator=(const NativeWindow&) = delete;

  void use_tray(std::unique_ptr<Tray> tray) { tray_ = std::move(tray); }

  void show_window(bool request_attention) override {
    // Wayland has no request that brings a minimised window back, but a new one comes to the front.
    if (std::exchange(minimised_, false) && !has_focus() && is_under_wayland()) take_away();
    // Only when it was hidden here: on another workspace SDL would wait for it until the person goes there.
    if (std::exchange(hidden_, false)) {
      SDL_ShowWindow(window_);
      SDL_PumpEvents();  // now it is known where the desktop has put it
      keep_in_sight(place_.appear(area(), look_at_screens(), steady_time()));
      if (comes_maximised_) SDL_MaximizeWindow(window_);
    }
    const bool focused = has_focus();
    bring_to_person(window_);
    // Last: under Wayland both are one kind of request, and the later takes the earlier back.
    if (request_attention && !focused) SDL_FlashWindow(window_, SDL_FLASH_UNTIL_FOCUSED);
  }
  void ask_for_attention(bool asks) override {
    // Wayland has no way to take it back, and the desktop would then say nothing of the next question.
    if (!is_under_wayland()) SDL_FlashWindow(window_, asks ? SDL_FLASH_UNTIL_FOCUSED : SDL_FLASH_CANCEL);
  }
  void hide_window() override {
    if (tray_->is_in_sight()) return take_away();
    SDL_MinimizeWindow(window_);  // without a tray nothing would lead back to it
    minimised_ = true;
  }
  void set_status(const std::string& status) override { tray_->set_status(status); }
  void copy_to_clipboard(const std::string& text) override { SDL_SetClipboardText(text.c_str()); }

  SDL_Window* handle() const { return window_; }
  void forget_picture() { shown_picture_ = 0; }

  // In pixels, at the event that is being handled. ImGui asks for what holds now.
  ImVec2 pointer() const {
    const auto& place = pointer_.place();
    return place ? ImVec2(place->x * density_, place->y * density_) : ImVec2(-FLT_MAX, -FLT_MAX);
  }
  void follow_pointer(const SDL_Event& event) { pointer_.follow(event); }

  // Asks the X server, so once for all that is drawn until there is no more input.
  void follow_screens() {
    if (hidden_) return;
    const Screens screens = look_at_screens();
    if (const auto place = place_.follow(area(), is_maximised(), screens, steady_time()))
      keep_in_sight(*place);
    const bool all_are_off = screens.rooms.empty();  // whatever comes back tells of itself
    if (!all_are_off && screens != place_.screens()) redraw_within(WindowPlace::REST);
  }

  void run_frame(DesktopApp& app) {
    app.window_visible = is_in_sight();  // the desktop minimises it as well, and brings it back
    for (int tries = 0; tries < MOST_FRAME_TRIES; ++tries) {
      begin_frame(app);
      update_desktop_app(app);
      ImGui::Render();
      if (!take_redo_wish() && !fonts_lack_characters()) break;
    }
    const PendingDialog* dialog = app.approvals.current();
    const bool is_about_link = dialog && dialog->request.kind == ConfirmationKind::remote_pairing;
    link_question_.follow(app.approvals.turn(), is_about_link, app.clock());
  }

  void lose_focus(SteadyTime now) {
    if (link_question_.lost_focus(now) && !hidden_) show_window(true);
  }

  // The last frame, when there is something new to be seen in it.
  void show_picture() {
    tray_->set_window_visible(is_in_sight());
    // Nothing is drawn in the frame that minimises it, and the desktop shows the last picture in its
    // overview.
    if (!is_in_sight() || ImGui::GetDrawData()->TotalVtxCount == 0) return;
    const std::size_t picture = fingerprint(*ImGui::GetDrawData());
    if (std::exchange(shown_picture_, picture) == picture) return;
    const ImVec2 size = ImGui::GetIO().DisplaySize;
    const ImVec4 ground = ImGui::ColorConvertU32ToFloat4(ink(palette::GROUND));
    glViewport(0, 0, static_cast<int>(size.x), static_cast<int>(size.y));
    glClearColor(ground.x, ground.y, ground.z, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    ImGui_ImplOpenGL3_RenderDrawData(ImGui::GetDrawData());
    SDL_GL_SwapWindow(window_);
    // The first picture of a new size may still have been drawn into a buffer of the old one.
    const std::pair shown_size(size.x, size.y);
    if (std::exchange(shown_size_, shown_size) != shown_size) forget_picture();
  }

 private:
  NativeWindow() = default;

  void set_icon(const RgbaImage& icon) {
    SDL_Surface* surface =
        SDL_CreateRGBSurfaceWithFormatFrom(const_cast<std::uint8_t*>(icon.pixels.data()), icon.width,
                                           icon.height, 32, icon.width * 4, SDL_PIXELFORMAT_RGBA32);
    SDL_SetWindowIcon(window_, surface);
    SDL_FreeSurface(surface);
  }

  bool is_in_sight() const {
    return !(SDL_GetWindowFlags(window_) & (SDL_WINDOW_HIDDEN | SDL_WINDOW_MINIMIZED));
  }
  bool has_focus() const { return SDL_GetWindowFlags(window_) & SDL_WINDOW_INPUT_FOCUS; }
  bool is_maximised() const { return SDL_GetWindowFlags(window_) & SDL_WINDOW_MAXIMIZED; }

  void take_away() {
    if (!std::exchange(hidden_, true)) comes_maximised_ = is_maximised();
    withdraw(window_);
  }

  Area area() const {
    Area area;
    SDL_GetWindowPosition(window_, &area.x, &area.y);
    SDL_GetWindowSize(window_, &area.size.width, &area.size.height);
    return area;
  }

  void keep_in_sight(const Area& place) {
    set_smallest_size(window_, smallest_size(place_.screens()));
    if (place != area()) ask_for_place(window_, place);
  }

  // One unit of the layout is one pixel of the screen, so that letters stand exactly on pixels at every
  // scale.
  void begin_frame(const DesktopApp& app) {
    int width = 0, pixels = 0, pixel_rows = 0;
    SDL_GetWindowSize(window_, &width, nullptr);
    SDL_GL_GetDrawableSize(window_, &pixels, &pixel_rows);
    density_ = width > 0 ? static_cast<float>(pixels) / static_cast<float>(width) : 1;
    const float scale = density_ * place_.screens().scale;
    if (scale != scale_ || fonts_lack_characters()) {
      scale_ = scale;
      load_fonts(scale);
      apply_theme(app.is_dark());
      ImGui_ImplOpenGL3_NewFrame();  // makes what the renderer needs, but only the first time
      ImGui_ImplOpenGL3_DestroyFontsTexture();
      ImGui_ImplOpenGL3_CreateFontsTexture();
      forget_picture();
    }
    ImGui_ImplSDL2_NewFrame();
    ImGuiIO& io = ImGui::GetIO();
    io.DisplaySize = {static_cast<float>(pixels), static_cast<float>(pixel_rows)};
    io.DisplayFramebufferScale = {1, 1};
    io.MousePos = pointer();
    io.MouseDown[ImGuiMouseButton_Left] = pointer_.button_is_down();
    ImGui::NewFrame();
  }

  SDL_Window* window_ = nullptr;
  SDL_GLContext context_ = nullptr;
  std::unique_ptr<Tray> tray_;
  WindowPlace place_{look_at_screens()};
  bool comes_maximised_ = false;  // when it is shown the next time
  bool hidden_ = true;
  bool minimised_ = false;  // here; the person may have brought it back since
  LinkQuestion link_question_;
  Pointer pointer_;
  float density_ = 1;  // pixels in such a unit
  float scale_ = 0;
  std::size_t shown_picture_ = 0;
  std::pair<float, float> shown_size_;
};

void start_watching_tokens(const UiStartInputs& inputs, const std::shared_ptr<TokenMonitorShared>& monitor) {
  const TokenSource tokens{std::shared_ptr<TokenInventory>(inputs.service, &inputs.service->tokens),
                           inputs.service->backend};
  const auto start = [&](const char* failure_text, auto body) {
    try {
      std::thread(std::move(body)).detach();
      return true;
    } catch (const std::system_error& error) {
      publish_token_status(*monitor, invalidate_token_registry(*tokens.inventory),
                           {TokenMonitorStatus::Phase::failed, failure_text + error.code().message()});
      return false;
    }
  };
  start("Không khởi động được bộ đọc chứng thư: ", [=] { run_token_certificate_refresh(tokens, monitor); });
  if (!start("Không khởi động được bộ theo dõi USB Token: ",
             [=, with_viri_driver = inputs.viri_driver_enabled] {
               run_token_presence_supervisor(tokens, monitor, with_viri_driver);
             }))
    stop_token_monitor(*monitor);
}

// Under Wayland SDL asks the compositor for an input method's texts whenever the window gets the focus.
void refuse_composed_text() {
  SDL_StopTextInput();
  SDL_EventState(SDL_TEXTINPUT, SDL_ENABLE);  // what the keys themselves say is still wanted
}

void take_event(NativeWindow& window, DesktopApp& app, SDL_Event& event) {
  if (event.type == SDL_KEYDOWN || event.type == SDL_TEXTINPUT) {
    take_keystroke(app, read_keystroke(event));
    window.run_frame(app);
    return;
  }
  if (event.type == SDL_WINDOWEVENT) {
    window.forget_picture();
    if (event.window.event == SDL_WINDOWEVENT_CLOSE) app.close_requested = true;
    if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) {
      follow_keyboard(app, false);
      window.lose_focus(app.clock());
    }
    if (event.window.event == SDL_WINDOWEVENT_FOCUS_GAINED) {
      refuse_composed_text();
      follow_keyboard(app, true);
    }
    if (event.window.event == SDL_WINDOWEVENT_ENTER) app.input_guard.note_uncovered();
  }
  if (event.type == SDL_MOUSEBUTTONDOWN && !takes_click(app)) return;
  ImGui_ImplSDL2_ProcessEvent(&event);
  window.follow_pointer(event);
  app.input_guard.note_pointer(window.pointer());
  if (event.type == SDL_MOUSEBUTTONDOWN || event.type == SDL_MOUSEBUTTONUP) window.run_frame(app);
}

bool input_waits() {
  SDL_PumpEvents();
  return SDL_HasEvents(SDL_FIRSTEVENT, SDL_LASTEVENT);
}

void run_frames(NativeWindow& window, DesktopApp& app) {
  const EventWait events(window.handle());
  int frames_after_input = 0;
  while (!app.quitting) {
    while (input_waits()) {
      frames_after_input = FRAMES_AFTER_INPUT;
      for (SDL_Event event; SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_FIRSTEVENT, SDL_LASTEVENT) > 0;)
        take_event(window, app, event);
    }
    app.input_guard.note_rest(app.clock());
    window.follow_screens();
    window.run_frame(app);
    window.show_picture();

    const SteadyTime due = next_frame_time(app);
    // Drawing may have read input from the connection, which then has nothing more to tell.
    const bool at_once = frames_after_input > 0 || app.quitting || input_waits();
    frames_after_input = std::max(frames_after_input - 1, 0);
    events.sleep_until(at_once ? app.clock() : due);
  }
}

DesktopApp* running = nullptr;  // the window that a signal ends

// The machine is shut down, the terminal is closed, somebody presses Ctrl+C: there may be other machines to
// say goodbye to. These signals often come in pairs, so they stay caught when the window has gone.
void heed_end_signals() {
  for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
    struct sigaction given{};
    sigaction(signal, nullptr, &given);
    if (given.sa_handler == SIG_IGN) continue;  // as `nohup` wants it
    const auto end = [](gpointer) -> gboolean {
      if (running) running->quitting = true;
      return G_SOURCE_CONTINUE;
    };
    g_unix_signal_add(signal, end, nullptr);
  }
}

}  // namespace

Result<UiEnding> run_native_ui(UiStartInputs inputs) {
  auto dark = std::async(std::launch::async, [] { return detect_dark_mode(); });
  auto window = NativeWindow::open(inputs.icon);
  if (!window) return pass_on(window);
  DesktopApp app{.ui_commands = inputs.commands,
                 .service = inputs.service,
                 .remote_sharing = inputs.remote_sharing,
                 .token_monitor = std::make_shared<TokenMonitorShared>(),
                 .shell = **window,
                 .machine_name = machine_display_name(),
                 .system_dark = dark.get()};
  auto tray = Tray::install(inputs.icon, [&app](TrayCommand command) {
    app.tray_commands.push_back(command);
    app.ui_commands->wake();
  });
  if (!tray) return pass_on(tray);
  (*window)->use_tray(std::move(*tray));

  inputs.commands->set_waker(EventWait::wake);
  app.token_monitor->request_repaint = [commands = inputs.commands] { commands->wake(); };
  start_watching_tokens(inputs, app.token_monitor);
  if (inputs.taken_ports)
    app.port_watch.emplace(inputs.taken_ports, [commands = inputs.commands] { commands->wake(); });
  app.update_ready = inputs.staged_update;
  app.show_update_dialog = app.update_ready.has_value();
  if (inputs.update_state_path) look_for_update(app, *inputs.update_state_path);

  running = &app;
  heed_end_signals();
  (*window)->show_window(false);
  run_frames(**window, app);
  running = nullptr;

  stop_token_monitor(*app.token_monitor);
  app.approvals.refuse_all();
  inputs.commands->set_waker({});
  inputs.commands->close();
  return UiEnding{app.program_to_restart};
}

}  // namespace vezuz_izev
