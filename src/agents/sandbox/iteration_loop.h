#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "base/context.h"

// Calls an agent again and again until it says that the task is done.
namespace pelora::agents {

struct LoopLimits {
  int iterations = 0;  // 5 by default, 10 at most
  Duration idle = {};  // without any output; 10 min by default
};

// One call of the agent. Any thread may use it.
class SandboxIteration {
 public:
  SandboxIteration(const Context& context, int number) : number(number), output_(context) {}

  const int number;  // from 1

  void noteOutput() { output_.wake(); }  // of any kind

  // Gets the agent's text piece by piece and returns it without the marker that says that the task is done. The last
  // bytes are held back if they may be the beginning of a marker, until rest() is called.
  std::string withoutMarker(std::string_view piece);
  std::string rest() { return std::exchange(held_, {}); }
  bool isComplete() const { return complete_; }
  bool awaitSilence(Duration limit) { return !output_.waitAtMost(limit); }

 private:
  Waiter output_;
  std::string held_;  // of what was said
  std::atomic<bool> complete_ = false;
};

// Does one iteration.
using SandboxWork = std::function<Result<>(const Context& context, SandboxIteration& iteration)>;

// Returns the number of iterations. `emit` gets a line before each.
Result<int> runLoop(const Context& context, LoopLimits limits, const SandboxWork& run,
                    const std::function<void(std::string_view text)>& emit);

// The agent's prompt for an iteration.
std::string iterationPrompt(std::string_view task, int number);

}  // namespace pelora::agents
