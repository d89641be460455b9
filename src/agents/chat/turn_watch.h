#pragma once

#include <atomic>
#include <functional>
#include <string_view>

#include "agents/turns/stall_watch.h"
#include "base/tasks.h"
#include "bridge/generations.h"

namespace pelora::agents {

struct WatchTimes {
  Duration between = 15s;   // words to those who watch
  Duration silence = 300s;  // so long is borne
};

// Stands by while an agent's program works: tells those who watch that it does, and ends it when nothing has been heard
// of it for too long. Any thread may call.
class TurnWatch {
 public:
  // Until it's destroyed. `turn` is cancelled when the agent is too silent. While it `waitsForUser`, it isn't.
  TurnWatch(const Context& turn, Generation& generation, std::string_view agent, std::function<bool()> waitsForUser,
            WatchTimes times = {});

  void heard() { clock_.progress(); }
  bool stalled() const { return stalled_; }

 private:
  void watch(const Context& context);

  const Context turn_;
  Generation& generation_;
  const std::string_view name_;
  const std::function<bool()> waitsForUser_;
  const WatchTimes times_;
  const Clock::time_point start_ = Clock::now();
  StallWatch clock_;
  std::atomic<bool> stalled_ = false;
  Tasks tasks_;  // last: it uses the others
};

}  // namespace pelora::agents
