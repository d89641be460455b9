#pragma once

#include "shell/pages/call.h"
#include "shell/settings.h"

namespace pelora::shell {

// What the program tells pages about itself: desktop_shell_info, desktop_runtime_info,
// is_msix_install_cmd.
Commands shellInfoCommands(const ShellSettings& settings);

}  // namespace pelora::shell
