#pragma once

#include <atomic>
#include <functional>
#include <string_view>

#include "agents/adapters/stall_watch.h"
#include "base/tasks.h"
#include "bridge/generations.h"

namespace pelora::agents {

struct WatchTimes {
  Duration between = 15s;   // between two status messages
  Duration silence = 300s;  // after which the agent counts as stalled
  Duration whole = 30min;   // longest work
};

// Sends status messages to those who watch while an agent works, and ends its turn when it is silent for too long or
// never finishes. The time while a tool works or the user is asked doesn't count. Any thread may call.
class TurnWatch {
 public:
  // Watches until it's destroyed. `turn` is cancelled when the agent has stalled, and timed out when it takes too long.
  TurnWatch(const Context& turn, Generation& generation, std::string_view agent, std::function<bool()> waitsForUser,
            WatchTimes times = {});

  void progress() { clock_.progress(); }     // the agent isn't silent
  void setBusy(bool busy);                   // whether a tool is at work
  bool stalled() const { return stalled_; }  // it was too silent

 private:
  void watch(const Context& context);
  void hold(std::optional<StallWatch::Pause>& pause, bool isOn);

  const Context turn_;
  Generation& generation_;
  const std::string_view name_;
  const std::function<bool()> waitsForUser_;
  const WatchTimes times_;
  const Clock::time_point start_ = Clock::now();
  StallWatch clock_;
  std::mutex mutex_;
  std::optional<StallWatch::Pause> busy_, asking_;
  std::atomic<bool> stalled_ = false;
  Tasks tasks_;  // last: it uses the others
};

}  // namespace pelora::agents
