#include "platform/gtk/appearance.h"

#include <gtk/gtk.h>

#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

constexpr char portal[] = "org.freedesktop.portal.Desktop";
constexpr char path[] = "/org/freedesktop/portal/desktop";
constexpr char interface[] = "org.freedesktop.portal.Settings";
constexpr char group[] = "org.freedesktop.appearance";
constexpr char prefersDark[] = "gtk-application-prefer-dark-theme";
gboolean isWanted = false;  // by the user, whatever the theme is

// Pages are dark with this setting, or with a theme whose name ends in "-dark". Many dark ones have other names.
void apply() {
  auto* settings = ::gtk_settings_get_default();
  if (isDark()) ::g_object_set(settings, prefersDark, false, nullptr);  // for the theme's own colours
  g_autoptr(GtkStyleContext) theme = ::gtk_style_context_new();
  GdkRGBA paper{}, ink{};
  ::gtk_style_context_lookup_color(theme, "theme_bg_color", &paper);
  ::gtk_style_context_lookup_color(theme, "theme_fg_color", &ink);
  if (isWanted || ink.green > paper.green) ::g_object_set(settings, prefersDark, true, nullptr);
}

void ask(GDBusConnection* bus) {
  auto onAnswer = [](GObject* bus, GAsyncResult* result, gpointer) {
    g_autoptr(GVariant) answer = ::g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, nullptr);
    if (!answer) return;  // no portal: GTK's own settings hold
    // "(<<uint32 1>>,)", with one or two pairs of brackets, depending on the portal.
    isWanted = taken(::g_variant_print(answer, true)).find("<uint32 1>") != std::string::npos;
    apply();
  };
  ::g_dbus_connection_call(bus, portal, path, interface, "Read", ::g_variant_new("(ss)", group, "color-scheme"),
                           nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, onAnswer, nullptr);
}

}  // namespace

void followAppearance() {
  auto* settings = ::gtk_settings_get_default();
  ::g_object_get(settings, prefersDark, &isWanted, nullptr);
  connect(settings, "notify::gtk-theme-name", [](GtkSettings*, GParamSpec*) { apply(); });
  apply();
  auto onConnected = [](GObject*, GAsyncResult* result, gpointer) {
    auto* bus = ::g_bus_get_finish(result, nullptr);
    if (!bus) return;
    auto onChange = [](GDBusConnection* bus, auto...) { ask(bus); };
    ::g_dbus_connection_signal_subscribe(bus, portal, interface, "SettingChanged", path, group,
                                         G_DBUS_SIGNAL_FLAGS_NONE, onChange, nullptr, nullptr);
    ask(bus);
  };
  ::g_bus_get(G_BUS_TYPE_SESSION, nullptr, onConnected, nullptr);
}

bool isDark() {
  gboolean dark = false;
  ::g_object_get(::gtk_settings_get_default(), prefersDark, &dark, nullptr);
  return dark;
}

}  // namespace pelora::platform::gtk
