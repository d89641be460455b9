#include "platform/gtk/accelerators.h"

#include <gtk/gtk.h>

#include "base/text.h"

namespace pelora::platform::gtk {

std::string toGTKAccelerator(std::string_view accelerator) {
  std::string converted;
  for (auto part : text::split(accelerator, "+")) {
    if (part == "CmdOrCtrl" || part == "Ctrl") {
      converted += "<Control>";
    } else if (part == "Shift" || part == "Alt" || part == "Super") {
      converted += fmt::format("<{}>", part);
    } else {
      converted += part;
    }
  }
  guint key = 0;
  ::gtk_accelerator_parse(converted.c_str(), &key, nullptr);
  return key == 0 ? "" : converted;
}

}  // namespace pelora::platform::gtk
