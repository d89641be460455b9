#pragma once

#include <string>

#include "base/result.h"

namespace pelora::platform::gtk {

// Any thread; waits for nobody. Fails when the desktop can't be reached.
Result<> showNotification(const std::string& program, const std::string& title, const std::string& body);

}  // namespace pelora::platform::gtk
