#include "desktop/session_bus.hpp"

#include <fmt/format.h>
#include <gio/gio.h>

#include <algorithm>
#include <array>
#include <thread>

#include "async/process.hpp"
#include "desktop/display_text.hpp"
#include "foundation/encoding.hpp"
#include "foundation/owned.hpp"

namespace vezuz_izev {
namespace {

constexpr int CALL_TIME_LIMIT_MS = 5000;
constexpr std::size_t LONGEST_NOTIFICATION = 600;
constexpr int NOTIFICATION_TIME_MS = 8000;

constexpr auto LOOK_INTERVAL = std::chrono::milliseconds(100);  // at whether a chooser is still wanted

constexpr const char* PORTAL = "org.freedesktop.portal.Desktop";
constexpr const char* XML_FILTER_NAME = "Tệp XML";
constexpr const char* XML_PATTERN = "*.[xX][mM][lL]";

using Connection = Owned<GDBusConnection, g_object_unref>;
using Variant = Owned<GVariant, g_variant_unref>;
using GText = Owned<char, g_free>;

// The texts themselves belong to the variant that they were read from.
struct TextListReleaser {
  void operator()(const char** list) const { g_free(static_cast<void*>(list)); }
};
using TextList = std::unique_ptr<const char*, TextListReleaser>;

std::unexpected<ServiceError> bus_failure(GError* error) {
  g_dbus_error_strip_remote_error(error);
  std::string reason = error->message;
  g_error_free(error);
  return failure("session_bus", std::move(reason));
}

Result<Connection> connect_to_session_bus() {
  GError* error = nullptr;
  Connection connection(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &error));
  if (!connection) return bus_failure(error);
  return connection;
}

struct Method {
  const char* service;
  const char* object;
  const char* interface;
  const char* name;
};

Result<Variant> call(const Connection& bus, const Method& method, GVariant* arguments) {
  GError* error = nullptr;
  Variant reply(g_dbus_connection_call_sync(bus.get(), method.service, method.object, method.interface,
                                            method.name, arguments, nullptr, G_DBUS_CALL_FLAGS_NONE,
                                            CALL_TIME_LIMIT_MS, nullptr, &error));
  if (!reply) return bus_failure(error);
  return reply;
}

Result<Variant> call_notifications(const Connection& bus, const char* method, GVariant* arguments) {
  constexpr const char* NAME = "org.freedesktop.Notifications";
  return call(bus, {NAME, "/org/freedesktop/Notifications", NAME, method}, arguments);
}

bool reads_markup(const Variant& capabilities) {
  const Variant names(g_variant_get_child_value(capabilities.get(), 0));
  const TextList list(g_variant_get_strv(names.get(), nullptr));
  return g_strv_contains(list.get(), "body-markup");
}

// Waits for the answer of one portal request, or for the portal to go away.
class PortalRequest {
 public:
  explicit PortalRequest(const Connection& bus) : bus_(bus), context_(g_main_context_new()) {
    g_main_context_push_thread_default(context_);
    std::string sender = g_dbus_connection_get_unique_name(bus_.get()) + 1;
    std::ranges::replace(sender, '.', '_');
    object_ = "/org/freedesktop/portal/desktop/request/" + sender + "/" + token_;
    subscriptions_ = {listen(PORTAL, INTERFACE, "Response", object_.c_str(), nullptr, take_response),
                      listen("org.freedesktop.DBus", "org.freedesktop.DBus", "NameOwnerChanged", nullptr,
                             PORTAL, take_new_owner)};
  }
  ~PortalRequest() {
    for (const guint subscription : subscriptions_)
      g_dbus_connection_signal_unsubscribe(bus_.get(), subscription);
    while (g_main_context_iteration(context_, false)) {
    }
    g_main_context_pop_thread_default(context_);
    g_main_context_unref(context_);
  }
  PortalRequest(const PortalRequest&) = delete;
  PortalRequest& operator=(const PortalRequest&) = delete;

  const char* token() const { return token_.c_str(); }

  // To be called when the portal has taken the request. Empty when the person cancelled it, or it is no
  // longer wanted.
  const Variant& wait_for_results(const std::function<bool()>& is_wanted) {
    while (!answered_ && is_wanted())
      if (!g_main_context_iteration(context_, false)) std::this_thread::sleep_for(LOOK_INTERVAL);
    if (!answered_) std::ignore = call(bus_, {PORTAL, object_.c_str(), INTERFACE, "Close"}, nullptr);
    return results_;
  }

 private:
  static constexpr const char* INTERFACE = "org.freedesktop.portal.Request";

  static void take_response(GDBusConnection*, const char*, const char*, const char*, const char*,
                            GVariant* parameters, gpointer self) {
    std::uint32_t outcome = 0;
    GVariant* results = nullptr;
    g_variant_get(parameters, "(u@a{sv})", &outcome, &results);
    Variant owned(results);
    auto* request = static_cast<PortalRequest*>(self);
    request->answered_ = true;
    if (outcome == 0) request->results_ = std::move(owned);
  }
  static void take_new_owner(GDBusConnection*, const char*, const char*, const char*, const char*,
                             GVariant* parameters, gpointer self) {
    const char* owner = nullptr;
    g_variant_get_child(parameters, 2, "&s", &owner);
    if (!*owner) static_cast<PortalRequest*>(self)->answered_ = true;
  }

  guint listen(const char* sender, const char* interface, const char* signal, const char* object,
               const char* argument, GDBusSignalCallback callback) {
    return g_dbus_connection_signal_subscribe(bus_.get(), sender, interface, signal, object, argument,
                                              G_DBUS_SIGNAL_FLAGS_NONE, callback, this, nullptr);
  }

  const Connection& bus_;
  GMainContext* context_;
  std::string token_ = "direr" + hex_lower(random_uuid());
  std::string object_;
  std::array<guint, 2> subscriptions_;
  bool answered_ = false;
  Variant results_;
};

GVariant* chooser_options(const char* token, FileChooserMode mode) {
  GVariantBuilder options;
  g_variant_builder_init(&options, G_VARIANT_TYPE_VARDICT);
  g_variant_builder_add(&options, "{sv}", "handle_token", g_variant_new_string(token));
  if (mode == FileChooserMode::xml_document) {
    GVariantBuilder filters;
    g_variant_builder_init(&filters, G_VARIANT_TYPE("a(sa(us))"));
    g_variant_builder_open(&filters, G_VARIANT_TYPE("(sa(us))"));
    g_variant_builder_add(&filters, "s", XML_FILTER_NAME);
    g_variant_builder_open(&filters, G_VARIANT_TYPE("a(us)"));
    g_variant_builder_add(&filters, "(us)", 0U, XML_PATTERN);
    g_variant_builder_close(&filters);
    g_variant_builder_close(&filters);
    g_variant_builder_add(&options, "{sv}", "filters", g_variant_builder_end(&filters));
  }
  return g_variant_builder_end(&options);
}

std::optional<std::filesystem::path> first_chosen_file(const Variant& results) {
  if (!results) return {};
  const char** uris = nullptr;
  if (!g_variant_lookup(results.get(), "uris", "^a&s", &uris)) return {};
  const TextList list(uris);
  if (!list || !*list) return {};
  const GText path(g_filename_from_uri(*list, nullptr, nullptr));
  if (!path) return {};
  return path.get();
}

// An error where no portal offers a file chooser.
Result<std::optional<std::filesystem::path>> choose_with_portal(FileChooserMode mode,
                                                                const std::function<bool()>& is_wanted) {
  const auto bus = connect_to_session_bus();
  if (!bus) return pass_on(bus);
  PortalRequest request(*bus);
  const auto opened = call(
      *bus, {PORTAL, "/org/freedesktop/portal/desktop", "org.freedesktop.portal.FileChooser", "OpenFile"},
      g_variant_new("(ss@a{sv})", "", "", chooser_options(request.token(), mode)));
  if (!opened) return pass_on(opened);
  return first_chosen_file(request.wait_for_results(is_wanted));
}

std::optional<std::filesystem::path> choose_with_zenity(FileChooserMode mode,
                                                        const std::function<bool()>& is_wanted) {
  Command command{.arguments = {"setpriv", "--pdeathsig", "KILL", "zenity", "--file-selection"},
                  .time_limit = LOOK_INTERVAL,
                  .is_extended = is_wanted};
  if (mode == FileChooserMode::xml_document)
    command.arguments.push_back(fmt::format("--file-filter={} | {}", XML_FILTER_NAME, XML_PATTERN));
  const auto outcome = run_command(command);
  if (!outcome || !outcome->succeeded() || outcome->output.empty()) return {};
  std::string path = outcome->output;
  if (path.ends_with('\n')) path.pop_back();
  return path;
}

}  // namespace

Result<> show_error_notification(std::string_view text) {
  const auto bus = connect_to_session_bus();
  if (!bus) return pass_on(bus);
  const auto capabilities = call_notifications(*bus, "GetCapabilities", nullptr);
  if (!capabilities) return pass_on(capabilities);

  std::string body = shorten_text(displayable(text), LONGEST_NOTIFICATION);
  if (reads_markup(*capabilities)) body = GText(g_markup_escape_text(body.c_str(), -1)).get();
  const auto shown =
      call_notifications(*bus, "Notify",
                         g_variant_new("(susssasa{sv}i)", "Direr", 0U, "dialog-error", "Lỗi ký số",
                                       body.c_str(), nullptr, nullptr, NOTIFICATION_TIME_MS));
  if (!shown) return pass_on(shown);
  return {};
}

std::optional<std::filesystem::path> choose_file(FileChooserMode mode,
                                                 const std::function<bool()>& is_wanted) {
  if (const auto chosen = choose_with_portal(mode, is_wanted)) return *chosen;
  return choose_with_zenity(mode, is_wanted);
}

}  // namespace vezuz_izev
