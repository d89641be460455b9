#pragma once

#include <string>

#include "base/result.h"

namespace pelora::platform::gtk {

// Any thread. Waits for the desktop, a few seconds at most.
Result<> showNotification(const std::string& program, const std::string& title, const std::string& body);

}  // namespace pelora::platform::gtk
