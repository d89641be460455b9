#pragma once

#include <gio/gio.h>

#include <map>
#include <string>

#include "base/queue.h"

namespace pelora::fakes {

// The parts of a desktop that show tray icons and notifications.
class Desktop {
 public:
  Desktop();

  Queue<std::string> trayIcons{10};      // the object path of each
  Queue<std::string> notifications{10};  // title and text

  void clickNotification();

  // Chooses an entry of a tray icon's menu. False while there is none: an icon may come before its menu.
  bool choose(const std::string& trayIcon, const std::string& label);

 private:
  static void onCall(GDBusConnection*, const char*, const char*, const char*, const char* method, GVariant* arguments,
                     GDBusMethodInvocation* call, gpointer desktop);
  static GVariant* onRead(GDBusConnection*, const char*, const char*, const char*, const char*, GError**, gpointer);
  GVariant* callMenu(const std::string& trayIcon, const char* method, GVariant* arguments);

  GDBusConnection* const bus_;
};

}  // namespace pelora::fakes
