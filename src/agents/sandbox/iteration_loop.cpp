/*
 * Repeats an agent's work until its text contains the completion marker, an iteration fails or the
 * limit is reached. Each iteration has a child context of its own and a watching task, which
 * cancels it after too long a silence. For this, the work must pass the agent's text through
 * withoutMarker, which sets the flag that runLoop reads, and report signs of life with noteOutput.
 */
#include "agents/sandbox/iteration_loop.h"

#include <algorithm>

#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::string_view completionMarker = "<promise>COMPLETE</promise>";

constexpr std::string_view continuation =
    "Continue working on the task below. Review what has already been changed in the working tree and finish the "
    "remaining work.\n\n";
constexpr std::string_view instructions =
    "When, and only when, the task is fully complete, print exactly this on its own line as your final output:\n"
    "<promise>COMPLETE</promise>\n"
    "If work remains, describe what is left instead of printing the signal.\n"
    "Do not run git commit or git push; your working-tree changes are collected automatically.\n";

}  // namespace

std::string SandboxIteration::withoutMarker(std::string_view piece) {
  held_ += piece;
  for (auto at = held_.find(completionMarker); at != held_.npos; at = held_.find(completionMarker)) {
    complete_ = true;
    held_.erase(at, completionMarker.size());
  }
  // Finds the longest end of the text that could begin a marker. Of "Done.<prom" it returns
  // "Done." and holds "<prom" for the next piece. At 0 the loop ends, as every text ends with the
  // empty one.
  auto begun = std::min(held_.size(), completionMarker.size());  // of another one
  while (!held_.ends_with(completionMarker.substr(0, begun))) --begun;
  auto shown = held_.substr(0, held_.size() - begun);
  held_.erase(0, shown.size());
  return shown;
}

Result<int> runLoop(const Context& context, LoopLimits limits, const SandboxWork& run,
                    const std::function<void(std::string_view text)>& emit) {
  int last = limits.iterations > 0 ? std::min(limits.iterations, 10) : 5;
  auto idle = limits.idle > 0s ? limits.idle : 600s;
  for (int number = 1; number <= last; ++number) {
    if (context.ended()) return fail(context.cause());
    emit(fmt::format("\n[sandbox] iteration {}/{}\n", number, last));
    auto working = context.child();
    SandboxIteration iteration(working, number);
    Tasks watching(working);
    TRY(watching.start("sandbox watch", [&](const Context& own) {
      while (!iteration.awaitSilence(idle)) {
        if (own.ended()) return;
      }
      working.cancel(Error("sandbox: agent produced no output within the idle timeout"));
    }));
    auto done = run(working, iteration);
    // The cause of the cancelling, such as the idle timeout, replaces whatever the interrupted
    // work returned. This must come before the cancel() below, after which every iteration would
    // look cancelled. That one ends the watching task.
    if (working.ended()) done = fail(working.cause());
    working.cancel();
    // Asked before `done`, so an agent that printed the marker has finished even if its call then
    // failed or fell silent.
    if (iteration.isComplete()) return number;
    TRY(std::move(done));
  }
  return fail("sandbox: the agent did not signal completion within {} iterations", last);
}

std::string iterationPrompt(std::string_view task, int number) {
  return fmt::format("{}TASK:\n{}\n\n{}", number > 1 ? continuation : "", text::trim(task), instructions);
}

}  // namespace pelora::agents
