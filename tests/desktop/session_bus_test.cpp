#include "desktop/session_bus.hpp"

#include <gio/gio.h>
#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr const char* INTERFACES = R"(<node>
  <interface name="org.freedesktop.Notifications">
    <method name="GetCapabilities"><arg type="as" direction="out"/></method>
    <method name="Notify">
      <arg type="s" direction="in"/><arg type="u" direction="in"/><arg type="s" direction="in"/>
      <arg type="s" direction="in"/><arg type="s" direction="in"/><arg type="as" direction="in"/>
      <arg type="a{sv}" direction="in"/><arg type="i" direction="in"/><arg type="u" direction="out"/>
    </method>
  </interface>
  <interface name="org.freedesktop.portal.FileChooser">
    <method name="OpenFile">
      <arg type="s" direction="in"/><arg type="s" direction="in"/><arg type="a{sv}" direction="in"/>
      <arg type="o" direction="out"/>
    </method>
  </interface>
</node>)";

// A session bus of the test's own with a desktop that answers on a thread of its own.
class Desktop : public testing::Test {
 protected:
  void SetUp() override {
    bus_ = g_test_dbus_new(G_TEST_DBUS_NONE);
    g_test_dbus_up(bus_);
  }
  void TearDown() override {
    if (server_.joinable()) {
      g_main_loop_quit(loop_);
      server_.join();
      g_main_loop_unref(loop_);
    }
    g_test_dbus_down(bus_);
    g_object_unref(bus_);
  }

  using Answer =
      std::function<GVariant*(GDBusConnection*, const char* sender, const std::string& method, GVariant*)>;

  void offer(const char* name, const char* object, std::size_t interface, Answer answer) {
    answer_ = std::move(answer);
    GMainContext* context = g_main_context_new();
    loop_ = g_main_loop_new(context, false);
    std::promise<void> ready;
    server_ = std::thread([=, this, &ready] {
      g_main_context_push_thread_default(context);
      GDBusConnection* connection = g_dbus_connection_new_for_address_sync(
          g_test_dbus_get_bus_address(bus_),
          static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                            G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
          nullptr, nullptr, nullptr);
      GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(INTERFACES, nullptr);
      const GDBusInterfaceVTable calls{.method_call = take_call};
      g_dbus_connection_register_object(connection, object, node->interfaces[interface], &calls, this,
                                        nullptr, nullptr);
      g_variant_unref(g_dbus_connection_call_sync(
          connection, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
          g_variant_new("(su)", name, 0U), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
      ready.set_value();
      g_main_loop_run(loop_);
      g_dbus_connection_close_sync(connection, nullptr, nullptr);
      g_object_unref(connection);
      g_dbus_node_info_unref(node);
      g_main_context_pop_thread_default(context);
      g_main_context_unref(context);
    });
    ready.get_future().wait();
  }

 private:
  static void take_call(GDBusConnection* connection, const char* sender, const char*, const char*,
                        const char* method, GVariant* arguments, GDBusMethodInvocation* invocation,
                        gpointer self) {
    g_dbus_method_invocation_return_value(
        invocation, static_cast<Desktop*>(self)->answer_(connection, sender, method, arguments));
  }

  GTestDBus* bus_ = nullptr;
  GMainLoop* loop_ = nullptr;
  std::thread server_;
  Answer answer_;
};

bool wanted() {
  return true;
}

TEST_F(Desktop, shows_errors_without_reading_markup_into_them) {
  std::string body;
  offer("org.freedesktop.Notifications", "/org/freedesktop/Notifications", 0,
        [&](auto*, auto*, const std::string& method, GVariant* arguments) {
          if (method == "GetCapabilities") {
            const char* capabilities[] = {"body", "body-markup", nullptr};
            return g_variant_new("(^as)", capabilities);
          }
          const char* text = nullptr;
          g_variant_get_child(arguments, 4, "&s", &text);
          body = text;
          return g_variant_new("(u)", 1U);
        });
  EXPECT_TRUE(show_error_notification("Ký <b>hỏng</b> & dừng"));
  EXPECT_EQ(body, "Ký &lt;b&gt;hỏng&lt;/b&gt; &amp; dừng");
  EXPECT_TRUE(show_error_notification(std::string(2000, 'x')));
  EXPECT_EQ(character_count(body), 600);
}

// What the portal calls a request.
std::string handle_of(std::string sender, GVariant* arguments) {
  g_autoptr(GVariant) options = g_variant_get_child_value(arguments, 2);
  const char* token = nullptr;
  g_variant_lookup(options, "handle_token", "&s", &token);
  std::ranges::replace(sender, '.', '_');
  return "/org/freedesktop/portal/desktop/request/" + sender.substr(1) + "/" + token;
}

TEST_F(Desktop, lets_the_person_choose_a_file) {
  std::uint32_t outcome = 0;
  std::string filter;
  offer("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", 1,
        [&](GDBusConnection* connection, std::string sender, auto&, GVariant* arguments) {
          g_autoptr(GVariant) options = g_variant_get_child_value(arguments, 2);
          g_autoptr(GVariant) filters = g_variant_lookup_value(options, "filters", nullptr);
          g_autofree char* printed = filters ? g_variant_print(filters, false) : g_strdup("");
          filter = printed;
          const std::string handle = handle_of(std::move(sender), arguments);
          const char* files[] = {"file:///home/k%E1%BA%BF%20to%C3%A1n/t%E1%BB%9D%20khai.xml", nullptr};
          GVariantBuilder results;
          g_variant_builder_init(&results, G_VARIANT_TYPE_VARDICT);
          g_variant_builder_add(&results, "{sv}", "uris", g_variant_new_strv(files, -1));
          g_dbus_connection_emit_signal(connection, nullptr, handle.c_str(), "org.freedesktop.portal.Request",
                                        "Response", g_variant_new("(ua{sv})", outcome, &results), nullptr);
          return g_variant_new("(o)", handle.c_str());
        });
  EXPECT_EQ(choose_file(FileChooserMode::xml_document, wanted), "/home/kế toán/tờ khai.xml");
  EXPECT_NE(filter.find("Tệp XML"), std::string::npos);
  outcome = 1;  // cancelled
  EXPECT_EQ(choose_file(FileChooserMode::any_file, wanted), std::nullopt);
  EXPECT_EQ(filter, "");
}

GDBusMessage* note_close(GDBusConnection*, GDBusMessage* message, int, gpointer closed) {
  if (g_strcmp0(g_dbus_message_get_member(message), "Close") == 0)
    *static_cast<std::string*>(closed) = g_dbus_message_get_path(message);
  return message;
}

TEST_F(Desktop, closes_a_chooser_that_nobody_waits_for_any_more) {
  std::string opened, closed;
  offer("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", 1,
        [&](GDBusConnection* connection, std::string sender, auto&, GVariant* arguments) {
          g_dbus_connection_add_filter(connection, note_close, &closed, nullptr);
          opened = handle_of(std::move(sender), arguments);
          return g_variant_new("(o)", opened.c_str());
        });
  EXPECT_EQ(choose_file(FileChooserMode::any_file, [] { return false; }), std::nullopt);
  EXPECT_EQ(closed, opened);
  EXPECT_NE(closed, "");
}

TEST_F(Desktop, without_a_portal_has_zenity_for_that) {
  const auto folder = std::filesystem::temp_directory_path() / new_uuid();
  std::filesystem::create_directory(folder);
  std::ofstream(folder / "zenity") << "#!/bin/sh\nprintf '/tmp/%s\\n' \"$2\"\n";
  std::filesystem::permissions(folder / "zenity", std::filesystem::perms::owner_all);
  const std::string path = std::getenv("PATH");
  setenv("PATH", (folder.native() + ":" + path).c_str(), 1);
  EXPECT_EQ(choose_file(FileChooserMode::xml_document, wanted),
            "/tmp/--file-filter=Tệp XML | *.[xX][mM][lL]");
  setenv("PATH", path.c_str(), 1);
  std::filesystem::remove_all(folder);
  EXPECT_FALSE(show_error_notification("nobody shows it"));
}

}  // namespace
}  // namespace vezuz_izev
