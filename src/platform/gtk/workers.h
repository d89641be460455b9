#pragma once

#include <functional>

namespace pelora::platform::gtk {

// Runs `work` on one of a few threads that nobody waits for.
void runOnWorker(std::function<void()> work);

}  // namespace pelora::platform::gtk
