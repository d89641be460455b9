#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "base/queue.h"
#include "bridge/account.h"
#include "bridge/bridge.h"

namespace pelora::wiki {

// What a pass of the synchronisation took over, or why not.
struct Passed {
  Result<std::int64_t> documents = 0, spaces = 0;
};

// Lets one pass run at a time in the whole process. Any thread may ask for one.
class Passes {
 public:
  using Work = std::function<Passed(const Context& context)>;

  explicit Passes(Bridge& bridge) : bridge_(bridge) { last_.offer({}); }

  // Gives the outcome of a pass that began after `since`. Waits for one that is running, unless that is for
  // another account and so of no use any more. Those who wait share the next.
  Passed run(const Context& context, Clock::time_point since, const Work& work);

  // Never waits.
  struct Progress {
    bool running = false;
    std::optional<Passed> last;  // for the account for which a pass was last asked
  };
  Progress progress() const;

 private:
  struct Last {
    Clock::time_point began = Clock::time_point::min();
    Passed outcome;
  };

  void endThatOfAnotherAccount();

  Bridge& bridge_;
  Queue<Last> last_{1};  // taken out while a pass runs

  mutable std::mutex mutex_;
  Account account_;  // for which a pass was last asked
  Context running_;
  Progress progress_;
};

}  // namespace pelora::wiki
