#include <X11/Xlib.h>
#include <gdk/gdkx.h>
#include <keybinder.h>

#include "platform/gtk/menus.h"
#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

struct Shortcut {
  std::function<void(bool pressed)> handler;
  bool held = false;

  // Keys that are held repeat their press.
  void press() {
    if (!std::exchange(held, true)) handler(true);
  }
  void release() {
    if (std::exchange(held, false)) handler(false);
  }
};

bool startListening() {
  ::keybinder_init();
  ::keybinder_set_use_cooked_accelerators(false);  // else Shift+N would have to be written as a capital N alone
  return true;
}

// While the keys of a shortcut are down the root window gets whatever happens to them.
GdkFilterReturn watchRelease(GdkXEvent* event, GdkEvent*, gpointer shortcut) {
  if (static_cast<XEvent*>(event)->type == KeyRelease) static_cast<Shortcut*>(shortcut)->release();
  return GDK_FILTER_CONTINUE;
}

}  // namespace

Result<> Menus::registerShortcut(std::string accelerator, std::function<void(bool pressed)> handler) {
  auto keys = toKeys(accelerator);
  if (keys.key == 0) return fail("{} names no keys", accelerator);
  if (!::keybinder_supported()) return fail("this desktop has no global shortcuts for programs");
  [[maybe_unused]] static const bool ready = startListening();

  auto shortcut = std::make_unique<Shortcut>(Shortcut{std::move(handler)});
  auto onPress = [](const char*, void* shortcut) { static_cast<Shortcut*>(shortcut)->press(); };
  auto name = taken(::gtk_accelerator_name(keys.key, keys.modifiers));
  if (!::keybinder_bind(name.c_str(), onPress, shortcut.get())) return fail("{} is taken", accelerator);
  ::gdk_window_add_filter(::gdk_get_default_root_window(), &watchRelease, shortcut.release());
  return {};
}

}  // namespace pelora::platform::gtk
