#include "platform/gtk/accelerators.h"

#include "base/text.h"

namespace pelora::platform::gtk {

Keys toKeys(std::string_view accelerator) {
  Keys keys;
  for (auto part : text::split(accelerator, "+")) {
    int modifier = part == "CmdOrCtrl" || part == "Ctrl" ? GDK_CONTROL_MASK
                   : part == "Shift"                     ? GDK_SHIFT_MASK
                   : part == "Alt"                       ? GDK_MOD1_MASK
                                                         : 0;
    keys.modifiers = GdkModifierType(keys.modifiers | modifier);
    if (modifier == 0) keys.key = ::gdk_keyval_to_lower(::gdk_keyval_from_name(std::string(part).c_str()));
  }
  return keys.key == GDK_KEY_VoidSymbol ? Keys() : keys;
}

}  // namespace pelora::platform::gtk
