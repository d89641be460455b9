#pragma once

#include <string>
#include <string_view>

namespace pelora::platform::gtk {

// "CmdOrCtrl+Shift+N" as GTK writes it: "<Control><Shift>N". Empty when it names no keys.
std::string toGTKAccelerator(std::string_view accelerator);

}  // namespace pelora::platform::gtk
