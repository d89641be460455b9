#pragma once

#include "shell/pages/call.h"

namespace pelora::shell {

// What the program tells pages about itself: desktop_shell_info, desktop_runtime_info,
// is_msix_install_cmd.
Commands shellInfoCommands();

}  // namespace pelora::shell
