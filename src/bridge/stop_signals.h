#pragma once

#include "base/tasks.h"

namespace pelora {

// Whether the desktop shell has started this process. It holds the other end of the input and never writes there, so
// that closes however the shell ends. Programs that this one starts aren't told. Only before the first thread starts.
bool takeEndsWithInput();

// Ends a context when the process is told to stop, by SIGINT or SIGTERM, or by the end of its input. The same signal
// once more ends the process at once. One for the whole process, which goes when all work has ended.
class StopSignals {
 public:
  explicit StopSignals(const Context& context, bool endsWithInput = false);
  ~StopSignals();

 private:
  Tasks watcher_;
};

// Ends the process after that time, with all programs that it started, unless all work has ended by then. For when
// all contexts have ended: some work doesn't look at them, and nothing acknowledged waits to be stored.
void leaveAfter(Duration time);

}  // namespace pelora
