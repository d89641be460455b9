#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "base/context.h"

// An agent is asked again and again to go on with a task, until it says that this is done.
namespace pelora::agents {

struct LoopLimits {
  int iterations = 0;  // 5 by default, 10 at most
  Duration idle = {};  // without any output; 10 min by default
};

// What an agent does in one iteration. Any thread may tell.
class SandboxIteration {
 public:
  SandboxIteration(const Context& context, int number) : number(number), output_(context) {}

  const int number;  // from 1

  void noteOutput() { output_.wake(); }  // of any kind

  // Takes the agent's own text piece by piece, and returns it for people, without the marker by which the loop knows
  // that the task is done. The beginning of what may become one is held back; rest() gives it at the end.
  std::string withoutMarker(std::string_view piece);
  std::string rest() { return std::exchange(held_, {}); }
  bool isComplete() const { return complete_; }
  bool awaitSilence(Duration limit) { return !output_.waitAtMost(limit); }

 private:
  Waiter output_;
  std::string held_;  // of what was said
  std::atomic<bool> complete_ = false;
};

// What is done in each iteration.
using SandboxWork = std::function<Result<>(const Context& context, SandboxIteration& iteration)>;

// Tells how many iterations it took. `emit` gets a line before each.
Result<int> runLoop(const Context& context, LoopLimits limits, const SandboxWork& run,
                    const std::function<void(std::string_view text)>& emit);

// What the agent is told in an iteration.
std::string iterationPrompt(std::string_view task, int number);

}  // namespace pelora::agents
