#pragma once

#include <webkit2/webkit2.h>

namespace pelora::platform::gtk {

// People write as soon as they see a window. What they type before its first page can take it waits until then.
void keepEarlyKeys(GtkWindow* frame, WebKitWebView* page);

}  // namespace pelora::platform::gtk
