#pragma once

namespace pelora::platform::gtk {

// Makes windows and pages light or dark as the desktop is, now and when that changes.
void followAppearance();

bool isDark();

}  // namespace pelora::platform::gtk
