#pragma once

#include <string_view>

#include "base/files.h"
#include "shell/shell.h"

namespace pelora::shell {

// Looks for a newer release of the web application and puts it into the cache as the active one:
// fetched, verified, unpacked and checked, or not at all. Pages are told by the web-bundle events.
// What they see changes later, by applyWebBundleUpdate(). Takes up to a minute or two; a second call
// waits for the first.
Result<> updateWebBundle(Shell& shell);

// Unpacks a release into `folder`. Names that lead out of it are left out; an archive that unpacks to
// more than any release needs is refused.
Result<> extractBundleZip(std::string_view archive, const fs::path& folder);

}  // namespace pelora::shell
