#pragma once

#include <string>

#include "base/result.h"

namespace pelora::platform::gtk {

// Any thread. Fails when there is nobody to show it.
Result<> showNotification(const std::string& program, const std::string& title, const std::string& body);

}  // namespace pelora::platform::gtk
