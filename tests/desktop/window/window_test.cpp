#include <fmt/format.h>
#include <gio/gio.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "async/process.hpp"
#include "desktop/desktop.hpp"
#include "remote/remote.hpp"
#include "tests/support/screen.hpp"
#include "tests/support/sleeping.hpp"
#include "tests/support/software_backend.hpp"
#include "tests/support/waiting.hpp"

// The real window, on a screen nobody else sees. The person types with xdotool and uses the tray's menu.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

using testing::pixels_on_screen;
using testing::something_takes_keys;
using testing::wait_until;

CommandOutcome shell(const std::string& script) {
  return run_command({.arguments = {"sh", "-c", script}, .time_limit = 20s}).value();
}

void while_the_window_stands_still(const std::string& hand) {
  shell(fmt::format("kill -STOP {0}; xdotool{1}; kill -CONT {0}", getpid(), hand));
}
std::string move_to(const Shade& button) {
  const auto [x, y] = testing::place_on_screen(button);
  return fmt::format(" mousemove {} {}", x, y);
}

bool window_is_visible() {
  return shell("xdotool search --onlyvisible --class test-window").succeeded();
}

// The tray's menu as the desktop's panel reads it.
class TrayMenu {
 public:
  struct Entry {
    std::int32_t id = 0;
    bool enabled = true;
  };

  TrayMenu() : bus_(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)) {}
  ~TrayMenu() { g_object_unref(bus_); }

  std::map<std::string, Entry> entries() const {
    const char* no_properties[] = {nullptr};
    GVariant* layout = call("GetLayout", g_variant_new("(ii^as)", 0, -1, no_properties));
    std::map<std::string, Entry> found;
    if (!layout) return found;
    GVariantIter* children = nullptr;
    g_variant_get(layout, "(u(ia{sv}av))", nullptr, nullptr, nullptr, &children);
    for (GVariant* child = nullptr; g_variant_iter_next(children, "v", &child); g_variant_unref(child)) {
      Entry entry;
      GVariant* properties = g_variant_get_child_value(child, 1);
      const char* label = "";
      gboolean enabled = true;
      g_variant_get_child(child, 0, "i", &entry.id);
      g_variant_lookup(properties, "label", "&s", &label);
      g_variant_lookup(properties, "enabled", "b", &enabled);
      entry.enabled = enabled;
      found[label] = entry;
      g_variant_unref(properties);
    }
    g_variant_iter_free(children);
    g_variant_unref(layout);
    return found;
  }
  void choose(const std::string& label) const {
    if (GVariant* done = call(
            "Event", g_variant_new("(isvu)", entries().at(label).id, "clicked", g_variant_new_int32(0), 0U)))
      g_variant_unref(done);
  }

 private:
  GVariant* call(const char* method, GVariant* arguments) const {
    return g_dbus_connection_call_sync(bus_, g_dbus_connection_get_unique_name(bus_),
                                       "/org/ayatana/NotificationItem/vezuz_izev/Menu",
                                       "com.canonical.dbusmenu", method, arguments, nullptr,
                                       G_DBUS_CALL_FLAGS_NONE, 20000, nullptr, nullptr);
  }
  GDBusConnection* bus_;
};

// Digits that the test looks for must not be found in its own question: they are handed over each one higher.
bool starts_with_coded(std::span<const char> memory, std::string_view coded, std::size_t character_size) {
  if (memory.size() < coded.size() * character_size) return false;
  for (std::size_t i = 0; i < coded.size(); ++i)
    if (memory[i * character_size] != coded[i] - 1) return false;
  return true;
}

// Whether the digits stand anywhere in what this process can write, in characters of one, two or four bytes.
bool memory_holds(std::string_view coded) {
  std::ifstream maps("/proc/self/maps");
  std::ifstream memory("/proc/self/mem", std::ios::binary);
  std::vector<char> copy;
  for (std::string line; std::getline(maps, line);) {
    std::size_t start = 0, end = 0;
    char access[5];
    if (std::sscanf(line.c_str(), "%zx-%zx %4s", &start, &end, access) != 3 || access[1] != 'w') continue;
    constexpr std::size_t LARGEST_REGION = std::size_t{1} << 30;  // a sanitizer reserves terabytes for itself
    if (end - start > LARGEST_REGION) continue;
    copy.resize(end - start);
    memory.clear();
    memory.seekg(static_cast<std::streamoff>(start))
        .read(copy.data(), static_cast<std::streamsize>(copy.size()));
    const std::span<const char> region(copy.data(), static_cast<std::size_t>(memory.gcount()));
    for (auto at = region.begin(); (at = std::find(at, region.end(), coded[0] - 1)) != region.end(); ++at)
      for (const std::size_t character_size : {1, 2, 4})
        if (starts_with_coded({at, region.end()}, coded, character_size)) return true;
  }
  return false;
}

class Window : public ::testing::Test {
 protected:
  Window() {
    service_->store = SignerStore::open(":memory:").value();
    service_->backend = std::make_shared<testing::SoftwareBackend>("");
  }

  // Runs the window here while the person acts elsewhere, and ends it from the tray.
  void run(const std::function<void()>& person) {
    std::jthread thread([&] {
      EXPECT_TRUE(wait_until(window_is_visible));
      shell("xdotool search --onlyvisible --class test-window windowfocus --sync");
      person();
      const TrayMenu menu;
      EXPECT_TRUE(wait_until([&] { return menu.entries().contains("Thoát"); }));
      menu.choose("Thoát");
    });
    const auto ended = run_native_ui({.commands = commands_,
                                      .service = service_,
                                      .remote_sharing = std::make_shared<RemoteSharingState>(service_),
                                      .icon = load_application_icon().value(),
                                      .viri_driver_enabled = false});
    EXPECT_TRUE(ended) << ended.error().message;
  }

  auto ask(ConfirmationRequest request) {
    return UiHandle(commands_).request_confirmation(std::move(request));
  }
  static std::optional<ConfirmationAnswer> answer_of(OneShot<ConfirmationAnswer>::Receiver& receiver) {
    EXPECT_TRUE(wait_until([&] { return receiver.settled().fired(); }));
    return receiver.take();
  }

  std::shared_ptr<UiCommandQueue> commands_ = std::make_shared<UiCommandQueue>();
  std::shared_ptr<SigningService> service_ = std::make_shared<SigningService>();
};

TEST_F(Window, hides_and_comes_back_from_the_tray) {
  const std::string tray = shell("trayer >/dev/null 2>&1 & echo $!").output;
  run([] {
    const TrayMenu menu;
    EXPECT_TRUE(wait_until([&] { return menu.entries().contains("Trạng thái: Chưa cắm token"); }));
    EXPECT_TRUE(wait_until([&] { return !menu.entries().at("Hiện cửa sổ").enabled; }));
    const auto hide = [&] {  // again where the tray has just started
      menu.choose("Ẩn cửa sổ");
      return !window_is_visible();
    };
    EXPECT_TRUE(wait_until(hide));
    EXPECT_TRUE(wait_until([&] { return !menu.entries().at("Ẩn cửa sổ").enabled; }));
    EXPECT_TRUE(testing::falls_asleep("/proc/self")) << "hidden, the window's thread keeps waking";
    menu.choose("Hiện cửa sổ");
    EXPECT_TRUE(wait_until(window_is_visible));
    shell("xdotool search --onlyvisible --class test-window windowunmap");  // as desktops do with what is
                                                                            // minimised
    EXPECT_TRUE(wait_until([&] { return menu.entries().at("Hiện cửa sổ").enabled; }));
  });
  EXPECT_FALSE(commands_->send(ShowWindow{})) << "somebody would wait for ever";
  shell("kill " + tray);
}

TEST_F(Window, leaves_room_for_its_frame) {
  static constexpr int SCREEN_HEIGHT = 768, FRAME_HEIGHT = 28;
  run([] {
    const auto edges = shell(
        "eval $(xdotool search --onlyvisible --class test-window getwindowgeometry --shell) && "
        "echo $Y $((Y + HEIGHT))");
    int top = 0, bottom = 0;
    std::istringstream(edges.output) >> top >> bottom;
    EXPECT_GE(top, FRAME_HEIGHT);
    EXPECT_LE(bottom, SCREEN_HEIGHT);
  });
}

TEST_F(Window, shows_a_dialog_with_letters_that_it_has_not_drawn_before) {
  run([&] {
    auto receiver = ask({.content = "Hóa đơn № 7"});
    EXPECT_TRUE(wait_until([] { return pixels_on_screen(palette::ACCEPT) > 5000; }));
    EXPECT_GT(pixels_on_screen(palette::DIALOG_HEADING), 100) << "there are no letters";
  });
}

TEST_F(Window, takes_no_key_just_after_it_was_raised_or_got_the_focus) {
  run([&] {
    auto receiver = ask({.kind = ConfirmationKind::pkcs11_signing});
    ASSERT_TRUE(wait_until(something_takes_keys));
    shell("xdotool windowfocus 0");
    const auto raise = [&] {
      commands_->send(ShowWindow{});
      commands_->wake();
      return !something_takes_keys();
    };
    EXPECT_TRUE(wait_until(raise));
    ASSERT_TRUE(wait_until(something_takes_keys));
    const auto focus = [] {
      shell("xdotool windowfocus 0 search --onlyvisible --class test-window windowfocus");
      return !something_takes_keys();
    };
    EXPECT_TRUE(wait_until(focus));
  });
}

TEST_F(Window, takes_no_click_for_a_yes_that_was_meant_for_what_lay_above_it) {
  run([&] {
    auto share = ask({.grants_access = true, .kind = ConfirmationKind::remote_pairing});
    ASSERT_TRUE(wait_until([] { return pixels_on_screen(palette::ACCEPT) > 5000; }));
    const auto button = testing::place_on_screen(palette::ACCEPT);
    const std::string move_to_button = fmt::format("xdotool mousemove {} {}", button.first, button.second);
    const auto cover = testing::cover_screen(button);
    shell(move_to_button);
    ASSERT_TRUE(wait_until(something_takes_keys));
    // One process does both, so that no busy machine puts a rest between them.
    shell("xdotool search --name '^cover$' windowunmap click 1 sleep 1.2 click 1 sleep 3");
    EXPECT_FALSE(share.settled().fired());
    shell("xdotool click 1");
    const auto answer = answer_of(share);
    EXPECT_TRUE(answer && answer->approved);
  });
}

TEST_F(Window, takes_each_click_where_it_was_made_however_late_it_is) {
  run([&] {
    auto share = ask({.grants_access = true, .kind = ConfirmationKind::remote_pairing});
    ASSERT_TRUE(wait_until(something_takes_keys));
    const std::string refuse = move_to(palette::REFUSE), accept = move_to(palette::ACCEPT);
    while_the_window_stands_still(accept + " mousedown 1" + refuse + " mouseup 1");
    while_the_window_stands_still(refuse + " mousedown 1" + accept + " mouseup 1");
    while_the_window_stands_still(refuse + " click 1" + accept);
    const auto answer = answer_of(share);
    EXPECT_TRUE(answer && !answer->approved);
  });
}

// The hand rests where the dialog comes, and no frame is drawn while it moves.
TEST_F(Window, sees_the_way_of_a_quick_hand_however_late_it_is) {
  const ConfirmationRequest share{
      .grants_access = true, .kind = ConfirmationKind::remote_pairing, .asker_is_known = true};
  run([&] {
    auto first = ask(share);
    ASSERT_TRUE(wait_until([] { return pixels_on_screen(palette::ACCEPT) > 5000; }));
    const std::string accept = move_to(palette::ACCEPT);
    shell("xdotool" + accept + " key Escape");
    EXPECT_FALSE(answer_of(first).value().approved);
    ASSERT_TRUE(wait_until(std::not_fn(something_takes_keys)));
    auto second = ask(share);
    ASSERT_TRUE(wait_until(something_takes_keys));
    while_the_window_stands_still(" mousemove_relative -- -90 0" + accept + " click 1");
    const auto answer = answer_of(second);
    EXPECT_TRUE(answer && answer->approved);
  });
}

TEST_F(Window, takes_the_pin_from_the_keyboard_and_forgets_it) {
  const char* const type_pin =
      "xdotool type --delay 20 $(printf '%s%s' 739105 28461); xdotool keydown 7 sleep 0.8 keyup 7";
  const std::string_view coded_pin = "84:216395728";
  const std::vector<ConfirmationChoice> certificates = {{"a", "An"}, {"b", "Bình"}, {"c", "Chi"}};
  run([&] {
    auto first = ask({.choices = certificates, .pin_required = true});
    ASSERT_TRUE(wait_until(something_takes_keys));
    shell(std::string("xdotool key Down; ") + type_pin);
    EXPECT_TRUE(wait_until([&] { return memory_holds(coded_pin); })) << "the search finds nothing at all";
    shell("xdotool key Return");
    {
      const auto answer = answer_of(first);
      ASSERT_TRUE(answer && answer->approved);
      EXPECT_EQ(answer->selected_id, "b");
      EXPECT_EQ(answer->pin.value().size(), coded_pin.size());
    }
    ASSERT_TRUE(wait_until(std::not_fn(something_takes_keys)));
    auto refused = ask({.pin_required = true});
    ASSERT_TRUE(wait_until(something_takes_keys));
    shell(std::string(type_pin) + "; xdotool key Escape");
    EXPECT_FALSE(answer_of(refused).value().approved);
    EXPECT_TRUE(wait_until([&] { return !memory_holds(coded_pin); }));
  });
}

TEST_F(Window, writes_a_digit_for_each_press_although_all_come_in_one_moment) {
  run([&] {
    auto receiver = ask({.pin_required = true});
    ASSERT_TRUE(wait_until(something_takes_keys));
    shell("xdotool type --delay 0 1122333444; xdotool key Return");
    EXPECT_TRUE(answer_of(receiver).value().pin.value().view() == "1122333444");
  });
}

TEST_F(Window, leaves_a_pasted_pin_where_no_other_program_finds_it) {
  const auto some_window_shows = [](const std::string& text) {
    return shell(
               "for window in $(xwininfo -root -tree | grep -o '0x[0-9a-f]*'); do xprop -id $window; done | "
               "grep -q " +
               text)
        .succeeded();
  };
  run([&] {
    auto receiver = ask({.pin_required = true});
    ASSERT_TRUE(wait_until(something_takes_keys));
    shell("printf ' %s%s \\n' 739105 284617 | xclip -selection clipboard >/dev/null 2>&1");
    const auto paste = [&] {  // again where a busy machine hands the text over too late
      shell("xdotool key ctrl+a ctrl+v Return sleep 0.5");
      return receiver.settled().fired();
    };
    EXPECT_TRUE(wait_until(paste));
    ASSERT_EQ(answer_of(receiver).value().pin.value().size(), 12);
    EXPECT_TRUE(some_window_shows("Direr")) << "the search finds nothing at all";
    EXPECT_FALSE(some_window_shows("$(printf '%s%s' 739105 284617)"));
  });
}

}  // namespace
}  // namespace vezuz_izev

int main(int argc, char** argv) {
  ::testing::InitGoogleTest(&argc, argv);
  vezuz_izev::join_desktop_session().value();
  return RUN_ALL_TESTS();
}
