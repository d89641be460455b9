#include "platform/gtk/notifications.h"

#include <future>

#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

constexpr int limit = 2000;  // ms
constexpr char service[] = "org.freedesktop.Notifications", path[] = "/org/freedesktop/Notifications";

Result<GVariant*> call(const char* method, GVariant* arguments) {
  GError* error = nullptr;
  g_autoptr(GDBusConnection) bus = ::g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &error);
  if (!bus) return fail(taken(error));
  auto* reply = ::g_dbus_connection_call_sync(bus, service, path, service, method, arguments, nullptr,
                                              G_DBUS_CALL_FLAGS_NONE, limit, nullptr, &error);
  if (!reply) return fail(taken(error));
  return reply;
}

// Some desktops read the text as markup, others show it as it stands.
bool readsMarkup() {
  auto reply = call("GetCapabilities", nullptr);
  if (!reply) return false;
  g_autofree const char** capabilities = nullptr;
  ::g_variant_get(*reply, "(^a&s)", &capabilities);
  bool reads = ::g_strv_contains(capabilities, "body-markup");
  ::g_variant_unref(*reply);
  return reads;
}

// Gives its number. Clicks are told as actions.
Result<guint32> notify(const std::string& title, const std::string& body, std::vector<const char*> actions) {
  auto text = readsMarkup() ? taken(::g_markup_escape_text(body.data(), gssize(body.size()))) : body;
  auto* hints = ::g_variant_new_parsed("{'desktop-entry': <%s>}", ::g_get_prgname());
  actions.push_back(nullptr);
  auto* arguments = ::g_variant_new("(susss^as@a{sv}i)", ::g_get_application_name(), 0u, "", title.c_str(),
                                    text.c_str(), actions.data(), hints, -1);
  auto* shown = TRY(call("Notify", arguments));
  guint32 number = 0;
  ::g_variant_get(shown, "(u)", &number);
  ::g_variant_unref(shown);
  return number;
}

struct PageNotification {
  std::shared_ptr<WebKitNotification> notification;
  std::shared_future<guint32> number;
};

void onSignal(GDBusConnection*, const char*, const char*, const char*, const char* signal, GVariant* arguments,
              gpointer data) {
  auto [notification, number] = *static_cast<PageNotification*>(data);
  if (number.wait_for(0s) != std::future_status::ready) return;  // another program's
  guint32 meant = 0;
  ::g_variant_get_child(arguments, 0, "u", &meant);
  if (meant != number.get()) return;
  const std::string_view what(signal);
  if (what == "ActionInvoked") ::webkit_notification_clicked(notification.get());
  if (what == "NotificationClosed") ::webkit_notification_close(notification.get());
}

}  // namespace

Result<> showNotification(const std::string& title, const std::string& body) {
  TRY(notify(title, body, {}));
  return {};
}

void showForPage(Loop& loop, WebKitNotification* notification) {
  auto* bus = ::g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
  if (!bus) return;
  auto shown = std::make_shared<std::promise<guint32>>();
  auto number = shown->get_future().share();
  std::shared_ptr<WebKitNotification> kept(WEBKIT_NOTIFICATION(g_object_ref(notification)), &::g_object_unref);
  auto forget = [](gpointer data) { delete static_cast<PageNotification*>(data); };
  auto signals =
      ::g_dbus_connection_signal_subscribe(bus, nullptr, service, nullptr, path, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
                                           &onSignal, new PageNotification{kept, number}, forget);
  connect(notification, "closed", [&loop, bus, signals, number](WebKitNotification*) {
    ::g_dbus_connection_signal_unsubscribe(bus, signals);
    loop.runOnWorker([number] { (void)call("CloseNotification", ::g_variant_new("(u)", number.get())); });
  });
  loop.runOnWorker([shown, title = std::string(::webkit_notification_get_title(notification)),
                    body = std::string(::webkit_notification_get_body(notification))] {
    shown->set_value(notify(title, body, {"default", ""}).value_or(0));
  });
}

}  // namespace pelora::platform::gtk
