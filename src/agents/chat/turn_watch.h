#pragma once

#include <atomic>
#include <functional>
#include <string_view>

#include "agents/adapters/stall_watch.h"
#include "base/tasks.h"
#include "bridge/generations.h"

namespace pelora::agents {

struct WatchTimes {
  Duration between = 15s;   // words to those who watch
  Duration silence = 300s;  // so long is borne
  Duration whole = 24h;     // of work; most turns have a limit of their own
};

// Stands by while an agent works: tells those who watch that it does, and ends it when nothing has been heard of it for
// too long, or it never comes to an end. While a tool works or the user is asked, no time passes. Any thread may call.
class TurnWatch {
 public:
  // Until it's destroyed. When the agent is too silent, `turn` is cancelled; when it takes too long, that times out.
  TurnWatch(const Context& turn, Generation& generation, std::string_view agent, std::function<bool()> waitsForUser,
            WatchTimes times = {});

  void heard() { clock_.progress(); }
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
