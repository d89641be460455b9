#include <X11/Xlib.h>
#include <gdk/gdkx.h>
#include <keybinder.h>

#include "platform/gtk/accelerators.h"
#include "platform/gtk/menus.h"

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

// While the keys of a shortcut are down the root window gets whatever happens to them.
GdkFilterReturn watchRelease(GdkXEvent* event, GdkEvent*, gpointer shortcut) {
  if (static_cast<XEvent*>(event)->type == KeyRelease) static_cast<Shortcut*>(shortcut)->release();
  return GDK_FILTER_CONTINUE;
}

}  // namespace

Result<> Menus::registerShortcut(std::string accelerator, std::function<void(bool pressed)> handler) {
  auto keys = toGTKAccelerator(accelerator);
  if (keys.empty()) return fail("{} names no keys", accelerator);
  if (!::keybinder_supported()) return fail("this desktop has no global shortcuts for programs");
  static const bool initialised = (::keybinder_init(), true);
  (void)initialised;

  auto shortcut = std::make_unique<Shortcut>(Shortcut{std::move(handler)});
  auto onPress = [](const char*, void* shortcut) { static_cast<Shortcut*>(shortcut)->press(); };
  if (!::keybinder_bind(keys.c_str(), onPress, shortcut.get())) return fail("{} is taken", accelerator);
  ::gdk_window_add_filter(::gdk_get_default_root_window(), &watchRelease, shortcut.release());
  return {};
}

}  // namespace pelora::platform::gtk
