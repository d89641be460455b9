#pragma once

#include <webkit2/webkit2.h>

#include <string>

#include "platform/gtk/loop.h"

namespace pelora::platform::gtk {

// Any thread. Waits for the desktop, a few seconds at most.
Result<> showNotification(const std::string& title, const std::string& body);

// The view would show none any more once the desktop has taken over a tenth of a second to answer.
void showForPage(Loop& loop, WebKitNotification* notification);

}  // namespace pelora::platform::gtk
