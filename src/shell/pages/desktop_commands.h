#pragma once

#include "platform/platform.h"
#include "shell/pages/call.h"
#include "shell/pages/events.h"
#include "shell/settings.h"

namespace pelora::shell {

// What pages may ask of the desktop itself, each named "plugin:<group>|<command>". No other command
// of that form is allowed.
Commands desktopCommands(platform::Platform& platform, const ShellSettings& settings, PageEvents& events);

}  // namespace pelora::shell
