#pragma once

#include "platform/platform.h"
#include "shell/pages/events.h"
#include "shell/updates/self_update.h"
#include "shell/web/bundles.h"

namespace pelora::shell {

// The menu bar and the tray icon with its menu, and what their entries do. Main thread.
Result<> installMenus(platform::Platform& platform, PageEvents& events, WebBundles& bundles, SelfUpdate& updates,
                      Tasks& tasks);

}  // namespace pelora::shell
