#pragma once

#include <string>

namespace pelora::platform::gtk {

// What a second start has got from the desktop as a sign that the user wants to see the program. The
// next window that is brought forward shows it.
void setActivation(std::string activation);
std::string takeActivation();

}  // namespace pelora::platform::gtk
