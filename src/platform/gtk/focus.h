#pragma once

#include <string>

namespace pelora::platform::gtk {

// Desktops let a window take the focus only when the user has asked for it. What the user did outside
// of this program's windows is told here; the next window that is created or brought forward takes it.
void setActivation(std::string activation);
std::string takeActivation();

}  // namespace pelora::platform::gtk
