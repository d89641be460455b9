#pragma once

#include <webkit2/webkit2.h>

#include <functional>
#include <string>

#include "base/result.h"

namespace pelora::platform::gtk {

// Puts what pages let the user download into the folder for that, under names that no file has. `done` hears of each.
void keepDownloads(WebKitWebContext* context, std::function<void(Result<std::string> path)> done);

// Whether one is on its way. It ends with the program.
bool isDownloading();

}  // namespace pelora::platform::gtk
