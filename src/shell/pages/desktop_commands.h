#pragma once

#include "shell/pages/call.h"

namespace pelora::shell {

// What pages may ask of the desktop itself, each named "plugin:<group>|<command>". No other command
// of that form is allowed.
Commands pageCommands();

}  // namespace pelora::shell
