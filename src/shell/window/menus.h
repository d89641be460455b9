#pragma once

#include "shell/shell.h"

namespace pelora::shell {

// The menu bar and the tray icon with its menu, and what their entries do. Main thread.
Result<> installMenus(Shell& shell);

Commands menuCommands();  // open_diagnostics_folder

}  // namespace pelora::shell
