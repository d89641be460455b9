#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "base/queue.h"
#include "bridge/account.h"
#include "bridge/bridge.h"

namespace pelora::wiki {

// How much a pass of the synchronisation has copied, or why not.
struct Passed {
  Result<std::int64_t> documents = 0, spaces = 0;
};

// Lets one pass run at a time in the whole process. Any thread may ask for one.
class Passes {
 public:
  using Work = std::function<Passed(const Context& context)>;

  explicit Passes(Bridge& bridge) : bridge_(bridge) {}

  // Gives the outcome of a pass that began after `since`. Waits for the end of one that runs, or ends it if it is for
  // another account. All who wait share the next one.
  Passed run(const Context& context, Clock::time_point since, const Work& work);

  // Never waits.
  struct Progress {
    bool running = false;
    std::optional<Passed> last;  // for the account for which a pass was last asked
  };
  Progress progress() const;

 private:
  void endThatOfAnotherAccount();

  Bridge& bridge_;
  TaskLock lock_;
  Clock::time_point lastBegan_;  // the one of progress_.last; for whoever has the turn

  mutable std::mutex mutex_;
  Account account_;  // for which a pass was last asked
  Context running_;
  Progress progress_;
};

}  // namespace pelora::wiki
