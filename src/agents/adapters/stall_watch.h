#pragma once

#include <mutex>
#include <optional>

#include "base/context.h"

namespace pelora::agents {

// Notices when a turn makes no progress for long, or never comes to its end. While the user is asked, no time passes.
// Any thread may call.
class StallWatch {
 public:
  struct Limits {
    Duration idle = 120s, whole = 600s;
  };
  explicit StallWatch(Limits limits)
      : limits_(limits), idleUntil_(Clock::now() + limits.idle), until_(Clock::now() + limits.whole) {}

  void progress();

  // Whether a tool is at work, which may take long without a word.
  void setBusy(bool busy);

  // No time passes as long as there is one, such as while the user is asked something.
  class Pause {
   public:
    explicit Pause(StallWatch& watch) : watch_(watch) { watch_.pause(); }
    ~Pause() { watch_.resume(); }
    Pause(const Pause&) = delete;
    Pause& operator=(const Pause&) = delete;

   private:
    StallWatch& watch_;
  };

  // Waits for the limit that is reached first. None when the context ended before.
  enum class Stall { idle, endless };
  std::optional<Stall> await(const Context& context);

 private:
  void pause();
  void resume();

  const Limits limits_;
  std::mutex mutex_;
  bool busy_ = false;
  int pauses_ = 0;
  Clock::time_point pausedAt_, idleUntil_, until_;
};

}  // namespace pelora::agents
