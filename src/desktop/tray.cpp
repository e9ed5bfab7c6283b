#include "desktop/tray.hpp"

#include <dlfcn.h>
#include <fmt/format.h>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include <cstdlib>
#include <map>

#include "foundation/owned.hpp"

namespace vezuz_izev {
namespace {

constexpr const char* ICON_NAME = "direr";

struct MenuItem {
  const char* id;  // none for a separator
  const char* label = nullptr;
  std::optional<TrayCommand> command = {};
};
constexpr const char* STATUS = "vezuz_izev.status";
constexpr const char* SHOW_WINDOW = "vezuz_izev.show-window";
constexpr const char* HIDE_WINDOW = "vezuz_izev.hide-window";
constexpr MenuItem MENU[] = {
    {STATUS, "Trạng thái: Đang chạy"},
    {nullptr},
    {SHOW_WINDOW, "Hiện cửa sổ", TrayCommand::show_window},
    {HIDE_WINDOW, "Ẩn cửa sổ", TrayCommand::hide_window},
    {nullptr},
    {"vezuz_izev.quit", "Thoát", TrayCommand::quit},
};

struct AppIndicator;

// The indicator library has two names and no place in Debian's build of GTK programs, so it is found at run
// time.
struct IndicatorLibrary {
  AppIndicator* (*create)(const char* id, const char* icon_name, int category, const char* icon_directory);
  void (*set_status)(AppIndicator*, int status);
  void (*set_menu)(AppIndicator*, GtkMenu*);
  void (*set_title)(AppIndicator*, const char*);
};
constexpr int APPLICATION_STATUS = 0;
constexpr int ACTIVE = 1;

Result<IndicatorLibrary> load_indicator_library() {
  void* library = nullptr;
  for (const char* name : {"libayatana-appindicator3.so.1", "libappindicator3.so.1"})
    if (!library) library = dlopen(name, RTLD_NOW | RTLD_LOCAL);
  if (!library) return failure("tray", dlerror());

  IndicatorLibrary indicator{};
  const auto load = [library](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, name));
    return function != nullptr;
  };
  if (!load(indicator.create, "app_indicator_new_with_path") ||
      !load(indicator.set_status, "app_indicator_set_status") ||
      !load(indicator.set_menu, "app_indicator_set_menu") ||
      !load(indicator.set_title, "app_indicator_set_title"))
    return failure("tray", dlerror());
  return indicator;
}

// The desktop reads the icon from a file. Nobody else may put one in its place.
class IconDirectory {
 public:
  static Result<std::unique_ptr<IconDirectory>> create(const RgbaImage& icon) {
    std::string path = std::string(g_get_user_runtime_dir()) + "/direr-tray-XXXXXX";
    if (!mkdtemp(path.data())) return failure("tray", fmt::format("{}: {}", path, g_strerror(errno)));
    auto directory = std::unique_ptr<IconDirectory>(new IconDirectory(path));
    GdkPixbuf* image = gdk_pixbuf_new_from_data(icon.pixels.data(), GDK_COLORSPACE_RGB, true, 8, icon.width,
                                                icon.height, icon.width * 4, nullptr, nullptr);
    GError* error = nullptr;
    const bool saved =
        gdk_pixbuf_save(image, (path + "/" + ICON_NAME + ".png").c_str(), "png", &error, nullptr);
    g_object_unref(image);
    if (saved) return directory;
    std::string reason = error->message;
    g_error_free(error);
    return failure("tray", std::move(reason));
  }
  ~IconDirectory() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  IconDirectory(const IconDirectory&) = delete;
  IconDirectory& operator=(const IconDirectory&) = delete;

  const char* path() const { return path_.c_str(); }

 private:
  explicit IconDirectory(std::string path) : path_(std::move(path)) {}
  std::string path_;
};

constexpr const char* TRAY_SERVICE = "org.kde.StatusNotifierWatcher";
constexpr int TRAY_TIME_LIMIT_MS = 300;  // the window waits for the answer

// Nothing where there is no such service.
std::optional<bool> tray_service_has_tray() {
  const Owned<GDBusConnection, g_object_unref> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
  if (!bus) return {};
  const Owned<GVariant, g_variant_unref> answer(g_dbus_connection_call_sync(
      bus.get(), TRAY_SERVICE, "/StatusNotifierWatcher", "org.freedesktop.DBus.Properties", "Get",
      g_variant_new("(ss)", TRAY_SERVICE, "IsStatusNotifierHostRegistered"), G_VARIANT_TYPE("(v)"),
      G_DBUS_CALL_FLAGS_NO_AUTO_START, TRAY_TIME_LIMIT_MS, nullptr, nullptr));
  if (!answer) return {};
  GVariant* value = nullptr;
  g_variant_get(answer.get(), "(v)", &value);
  return g_variant_get_boolean(Owned<GVariant, g_variant_unref>(value).get());
}

bool x11_has_tray() {
  GdkDisplay* display = gdk_display_get_default();
  return GDK_IS_X11_DISPLAY(display) &&
         XGetSelectionOwner(GDK_DISPLAY_XDISPLAY(display),
                            gdk_x11_get_xatom_by_name_for_display(display, "_NET_SYSTEM_TRAY_S0"));
}

class IndicatorTray final : public Tray {
 public:
  IndicatorTray(const IndicatorLibrary& library, std::unique_ptr<IconDirectory> icon,
                std::function<void(TrayCommand)> on_command)
      : library_(library), icon_(std::move(icon)), on_command_(std::move(on_command)) {
    menu_ = GTK_MENU(g_object_ref_sink(gtk_menu_new()));
    for (const MenuItem& item : MENU)
      gtk_menu_shell_append(GTK_MENU_SHELL(menu_),
                            item.id ? tray_menu_item(item) : gtk_separator_menu_item_new());
    gtk_widget_show_all(GTK_WIDGET(menu_));

    set_window_visible(true);

    // Where it finds no tray, the library makes an icon in the manner of X11, which GTK cannot elsewhere.
    if (GDK_IS_X11_DISPLAY(gdk_display_get_default()))
      publish();
    else
      tray_watch_ = g_bus_watch_name(
          G_BUS_TYPE_SESSION, TRAY_SERVICE, G_BUS_NAME_WATCHER_FLAGS_NONE,
          [](GDBusConnection*, const char*, const char*, gpointer tray) {
            static_cast<IndicatorTray*>(tray)->publish();
          },
          nullptr, this, nullptr);
  }
  ~IndicatorTray() override {
    if (tray_watch_) g_bus_unwatch_name(tray_watch_);
    if (indicator_) g_object_unref(indicator_);
    gtk_widget_destroy(GTK_WIDGET(menu_));
    g_object_unref(menu_);
  }
  IndicatorTray(const IndicatorTray&) = delete;
  IndicatorTray& operator=(const IndicatorTray&) = delete;

  // As the library chooses: X11's own tray only where there is no service.
  bool is_in_sight() const override {
    const auto has_tray = tray_service_has_tray();
    return has_tray ? *has_tray : x11_has_tray();
  }

  void set_status(const std::string& status) override {
    if (status == shown_status_) return;  // each change travels over the session bus
    shown_status_ = status;
    gtk_menu_item_set_label(GTK_MENU_ITEM(items_.at(STATUS)), fmt::format("Trạng thái: {}", status).c_str());
  }

  void set_window_visible(bool visible) override {
    gtk_widget_set_sensitive(items_.at(SHOW_WINDOW), !visible);
    gtk_widget_set_sensitive(items_.at(HIDE_WINDOW), visible);
  }

 private:
  void publish() {
    if (indicator_) return;
    // On a desktop without a tray the library looks for the icon's directory among GTK's and, when it is not
    // there, reads on behind the list.
    gtk_icon_theme_append_search_path(gtk_icon_theme_get_default(), icon_->path());
    indicator_ = library_.create("vezuz_izev", ICON_NAME, APPLICATION_STATUS, icon_->path());
    library_.set_title(indicator_, "Direr");
    library_.set_menu(indicator_, menu_);
    library_.set_status(indicator_, ACTIVE);
  }

  GtkWidget* tray_menu_item(const MenuItem& item) {
    GtkWidget* widget = items_[item.id] = gtk_menu_item_new_with_label(item.label);
    gtk_widget_set_name(widget, item.id);
    gtk_widget_set_sensitive(widget, item.command.has_value());
    g_signal_connect(widget, "activate", G_CALLBACK(forward_tray_event), this);
    return widget;
  }

  static void forward_tray_event(GtkWidget* widget, IndicatorTray* tray) {
    const std::string_view id = gtk_widget_get_name(widget);
    for (const MenuItem& item : MENU)
      if (item.command && item.id == id) tray->on_command_(*item.command);
  }

  IndicatorLibrary library_;
  std::unique_ptr<IconDirectory> icon_;
  std::function<void(TrayCommand)> on_command_;
  GtkMenu* menu_;
  std::map<std::string_view, GtkWidget*> items_;
  AppIndicator* indicator_ = nullptr;
  guint tray_watch_ = 0;
  std::string shown_status_;
};

}  // namespace

Result<std::unique_ptr<Tray>> Tray::install(const RgbaImage& icon,
                                            std::function<void(TrayCommand)> on_command) {
  // GTK ends the program over a menu that has no screen.
  if (!gdk_display_get_default())
    return failure("tray", "could not create the tray menu: GTK has no display");
  const auto cannot = [](const ServiceError& error) {
    return failure("tray", "could not install the tray icon: " + error.message);
  };
  const auto library = load_indicator_library();
  if (!library) return cannot(library.error());
  auto directory = IconDirectory::create(icon);
  if (!directory) return cannot(directory.error());
  return std::make_unique<IndicatorTray>(*library, std::move(*directory), std::move(on_command));
}

}  // namespace vezuz_izev
