#pragma once

#include <optional>
#include <string>

#include "base/files.h"
#include "shell/shell.h"

// Which copy of the web application the windows show. A release that has been downloaded in the
// meantime waits until it is applied, or until the next start.
namespace pelora::shell {

// The folder of the release in use; none while it is the copy built into the program. Chosen when it
// is first asked for.
std::optional<fs::path> servedBundleRoot(Shell& shell);
std::optional<std::string> servedVersion(Shell& shell);

// Chooses anew. Pages that are open keep what they have loaded.
void refreshServedBundle(Shell& shell);

// Changes to the newest release in the cache; "no pending update" when it is in use already.
Result<> applyWebBundleUpdate(Shell& shell);

// Looks for an update once, on a thread of its own. Not without an address to look at.
void checkWebBundleInBackground(Shell& shell);

// The same for a user who asks for it: then applies what there is, and reloads the main window.
void checkWebBundleNow(Shell& shell);

// web_bundle_status, web_bundle_check_now, web_bundle_apply_update
Commands bundleCommands();

}  // namespace pelora::shell
