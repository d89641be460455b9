#pragma once

#include <gdk/gdk.h>

#include <string>
#include <string_view>

namespace pelora::platform::gtk {

struct Keys {
  guint key = 0;  // 0: none
  GdkModifierType modifiers{};
};

// Reads "CmdOrCtrl+Shift+N".
Keys toKeys(std::string_view accelerator);

}  // namespace pelora::platform::gtk
