/*
 * Plays the desktop's tray and notification services on the session bus, so that tests can see
 * what the program sends them. The constructor registers both objects, claims their names and
 * starts a thread that serves the calls; onCall answers these and puts their content into the
 * queues. In the other direction, clickNotification emits the signals of a click, and choose reads
 * a tray icon's menu over the bus and clicks an entry.
 */
#include "platform/gtk/fake_desktop.h"

#include <thread>

namespace pelora::fakes {

namespace {

// The constructor pairs these interfaces with its paths by position, so the order must be the same
// in both.
constexpr char interfaces[] = R"(<node>
  <interface name='org.kde.StatusNotifierWatcher'>
    <method name='RegisterStatusNotifierItem'><arg type='s' direction='in'/></method>
    <property name='IsStatusNotifierHostRegistered' type='b' access='read'/>
  </interface>
  <interface name='org.freedesktop.Notifications'>
    <method name='GetCapabilities'><arg type='as' direction='out'/></method>
    <method name='Notify'>
      <arg type='s' direction='in'/><arg type='u' direction='in'/><arg type='s' direction='in'/>
      <arg type='s' direction='in'/><arg type='s' direction='in'/><arg type='as' direction='in'/>
      <arg type='a{sv}' direction='in'/><arg type='i' direction='in'/><arg type='u' direction='out'/>
    </method>
  </interface>
</node>)";

}  // namespace

Desktop::Desktop() : bus_(::g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)) {
  static const GDBusInterfaceVTable functions{&onCall, &onRead, nullptr, {}};
  auto* info = ::g_dbus_node_info_new_for_xml(interfaces, nullptr);
  const char* paths[] = {"/StatusNotifierWatcher", "/org/freedesktop/Notifications"};
  // GDBus delivers calls in the context that is the thread's default at registration, so this one
  // must be pushed before the objects are registered.
  auto* calls = ::g_main_context_new();  // the program's main thread waits for some answers
  ::g_main_context_push_thread_default(calls);
  for (int i = 0; i < 2; ++i) {
    ::g_dbus_connection_register_object(bus_, paths[i], info->interfaces[i], &functions, this, nullptr, nullptr);
    ::g_bus_own_name_on_connection(bus_, info->interfaces[i]->name, G_BUS_NAME_OWNER_FLAGS_NONE, nullptr, nullptr,
                                   nullptr, nullptr);
  }
  ::g_dbus_node_info_unref(info);
  ::g_main_context_pop_thread_default(calls);
  // The thread never ends and the callbacks hold a pointer to this object, so it has to live as
  // long as the process.
  std::thread([calls] { ::g_main_loop_run(::g_main_loop_new(calls, false)); }).detach();
}

void Desktop::onCall(GDBusConnection*, const char*, const char*, const char*, const char* method, GVariant* arguments,
                     GDBusMethodInvocation* call, gpointer given) {
  auto& desktop = *static_cast<Desktop*>(given);
  if (std::string_view(method) == "GetCapabilities")
    return ::g_dbus_method_invocation_return_value(call, ::g_variant_new_parsed("(['body-markup'],)"));
  if (std::string_view(method) == "Notify") {
    const char *title = "", *text = "";
    ::g_variant_get_child(arguments, 3, "&s", &title);
    ::g_variant_get_child(arguments, 4, "&s", &text);
    // Both texts point into the arguments, which may vanish with the reply, so they are copied
    // before it.
    auto notification = std::string(title) + ": " + text;
    ::g_dbus_method_invocation_return_value(call, ::g_variant_new("(u)", 1));  // a click is for who knows the number
    return (void)desktop.notifications.offer(std::move(notification));
  }
  // What remains is RegisterStatusNotifierItem. Here too the path is copied into the queue before
  // the reply.
  const char* path = "";
  ::g_variant_get(arguments, "(&s)", &path);
  desktop.trayIcons.offer(path);
  ::g_dbus_method_invocation_return_value(call, nullptr);
}

void Desktop::clickNotification() {
  // The token comes first, so that it is known when the action arrives. The 1 is the number that
  // Notify returned.
  for (auto* signal : {"ActivationToken", "ActionInvoked"}) {
    ::g_dbus_connection_emit_signal(bus_, nullptr, "/org/freedesktop/Notifications", "org.freedesktop.Notifications",
                                    signal, ::g_variant_new("(us)", 1, "default"), nullptr);
  }
}

GVariant* Desktop::onRead(GDBusConnection*, const char*, const char*, const char*, const char*, GError**, gpointer) {
  // The only property tells whether somebody shows tray icons.
  return ::g_variant_new_boolean(true);
}

GVariant* Desktop::callMenu(const std::string& trayIcon, const char* method, GVariant* arguments) {
  // The program shares this process's bus connection, so its menu is found under the connection's
  // own name.
  return ::g_dbus_connection_call_sync(bus_, ::g_dbus_connection_get_unique_name(bus_), (trayIcon + "/Menu").c_str(),
                                       "com.canonical.dbusmenu", method, arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
                                       nullptr, nullptr);
}

bool Desktop::choose(const std::string& trayIcon, const std::string& label) {
  // Asks for everything below the root entry 0, at any depth (-1) and with all properties.
  auto* layout = callMenu(trayIcon, "GetLayout", ::g_variant_new_parsed("(0, -1, @as [])"));
  if (!layout) return false;
  GVariantIter* entries = nullptr;
  GVariant* entry = nullptr;
  ::g_variant_get(layout, "(u(i@a{sv}av))", nullptr, nullptr, nullptr, &entries);
  while (::g_variant_iter_next(entries, "v", &entry)) {
    int number = 0;
    GVariant* properties = nullptr;
    const char* own = "";
    ::g_variant_get(entry, "(i@a{sv}av)", &number, &properties, nullptr);
    ::g_variant_lookup(properties, "label", "&s", &own);
    // An entry without a label, such as a separator, still has the empty text here.
    if (own != label) continue;
    callMenu(trayIcon, "Event", ::g_variant_new_parsed("(%i, 'clicked', <''>, @u 0)", number));
    return true;
  }
  return false;
}

}  // namespace pelora::fakes
