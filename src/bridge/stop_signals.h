#pragma once

#include "base/tasks.h"

namespace pelora {

// Ends a context when the process is told to stop, by SIGINT or SIGTERM. The same signal once more
// ends the process at once. One for the whole process.
class StopSignals {
 public:
  explicit StopSignals(const Context& context);

 private:
  Tasks watcher_;
};

}  // namespace pelora
