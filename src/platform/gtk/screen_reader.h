#pragma once

#include <webkit2/webkit2.h>

namespace pelora::platform::gtk {

// Runs in a page, and finds what helpScreenReader() tells.
extern const char screenReaderScript[];

// Gives a screen reader what it needs and web views don't offer by themselves.
void helpScreenReader(WebKitWebView* view);

}  // namespace pelora::platform::gtk
