#include "platform/gtk/appearance.h"

#include <gtk/gtk.h>

#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

constexpr char portal[] = "org.freedesktop.portal.Desktop";
constexpr char path[] = "/org/freedesktop/portal/desktop";
constexpr char interface[] = "org.freedesktop.portal.Settings";
constexpr char group[] = "org.freedesktop.appearance";
constexpr char setting[] = "color-scheme";

void apply(GVariant* value) {
  if (::g_variant_is_of_type(value, G_VARIANT_TYPE_VARIANT)) {  // once or twice, depending on the portal
    g_autoptr(GVariant) inner = ::g_variant_get_variant(value);
    return apply(inner);
  }
  if (!::g_variant_is_of_type(value, G_VARIANT_TYPE_UINT32)) return;
  gboolean dark = ::g_variant_get_uint32(value) == 1;
  ::g_object_set(::gtk_settings_get_default(), "gtk-application-prefer-dark-theme", dark, nullptr);
}

void onSettingRead(GObject* bus, GAsyncResult* result, gpointer) {
  g_autoptr(GVariant) reply = ::g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, nullptr);
  if (!reply) return;  // no portal: GTK's own settings hold
  g_autoptr(GVariant) value = ::g_variant_get_child_value(reply, 0);
  apply(value);
}

void onSettingChanged(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* change,
                      gpointer) {
  const char *changedGroup = "", *changedSetting = "";
  g_autoptr(GVariant) value = nullptr;
  ::g_variant_get(change, "(&s&sv)", &changedGroup, &changedSetting, &value);
  if (std::string_view(changedGroup) == group && std::string_view(changedSetting) == setting) apply(value);
}

}  // namespace

void followAppearance() {
  auto onConnected = [](GObject*, GAsyncResult* result, gpointer) {
    auto* bus = ::g_bus_get_finish(result, nullptr);
    if (!bus) return;
    ::g_dbus_connection_signal_subscribe(bus, portal, interface, "SettingChanged", path, group,
                                         G_DBUS_SIGNAL_FLAGS_NONE, &onSettingChanged, nullptr, nullptr);
    ::g_dbus_connection_call(bus, portal, path, interface, "Read", ::g_variant_new("(ss)", group, setting), nullptr,
                             G_DBUS_CALL_FLAGS_NONE, -1, nullptr, &onSettingRead, nullptr);
  };
  ::g_bus_get(G_BUS_TYPE_SESSION, nullptr, onConnected, nullptr);
}

bool isDark() {
  gboolean preferred = false;
  char* theme = nullptr;
  ::g_object_get(::gtk_settings_get_default(), "gtk-application-prefer-dark-theme", &preferred, "gtk-theme-name",
                 &theme, nullptr);
  return taken(theme).ends_with("-dark") || preferred;
}

}  // namespace pelora::platform::gtk
