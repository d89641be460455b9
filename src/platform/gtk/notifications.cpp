#include "platform/gtk/notifications.h"

#include <gio/gio.h>

#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

constexpr int limit = 2000;  // ms

Result<GVariant*> call(GDBusConnection* bus, const char* method, GVariant* arguments) {
  constexpr char service[] = "org.freedesktop.Notifications", path[] = "/org/freedesktop/Notifications";
  GError* error = nullptr;
  auto* reply = ::g_dbus_connection_call_sync(bus, service, path, service, method, arguments, nullptr,
                                              G_DBUS_CALL_FLAGS_NONE, limit, nullptr, &error);
  if (!reply) return fail(taken(error));
  return reply;
}

// Some desktops read the text as markup, others show it as it stands.
bool readsMarkup(GDBusConnection* bus) {
  auto reply = call(bus, "GetCapabilities", nullptr);
  if (!reply) return false;
  g_autofree const char** capabilities = nullptr;
  ::g_variant_get(*reply, "(^a&s)", &capabilities);
  bool reads = ::g_strv_contains(capabilities, "body-markup");
  ::g_variant_unref(*reply);
  return reads;
}

}  // namespace

Result<> showNotification(const std::string& program, const std::string& title, const std::string& body) {
  GError* error = nullptr;
  auto* bus = ::g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &error);
  if (!bus) return fail(taken(error));
  auto text = readsMarkup(bus) ? taken(::g_markup_escape_text(body.data(), gssize(body.size()))) : body;
  auto* hints = ::g_variant_new_parsed("{'desktop-entry': <%s>}", ::g_get_prgname());
  auto* arguments =
      ::g_variant_new("(susssas@a{sv}i)", program.c_str(), 0u, "", title.c_str(), text.c_str(), nullptr, hints, -1);
  auto shown = call(bus, "Notify", arguments);
  ::g_object_unref(bus);
  if (!shown) return fail(shown.error());
  ::g_variant_unref(*shown);
  return {};
}

}  // namespace pelora::platform::gtk
