#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "agents/runs/run_changes.h"
#include "agents/turns/run_events.h"
#include "chat/answers.h"

namespace pelora::agents {

// How a run ends, and what its followers are told.
struct RunEnding {
  RunState state;
  std::optional<Error> error = {};
  std::optional<runtime::EventEnvelope> event = {};  // the last one; a completed run needs none
  std::string lastWords = {};                        // the end of its text, before its error
};

// The ending of a run that failed.
RunEnding failedRun(Error error);

// Passes text on to those who follow the run, here or elsewhere.
Emit emitterOf(std::shared_ptr<Generation> generation, std::shared_ptr<const RunInputs> inputs);

// Runs `work` and ends the run, also when that throws. The run's `lifecycle` is held from the first of these steps to
// the last, so that others see it either running or completely ended:
//  1. The record gets its final state, and so does the manifest, for the next process.
//  2. The run's followers get its last words, its error and its last event.
//  3. The agent's answer is stored in the conversation, and the stream ends.
//  4. Keys and sign-ins are dropped. Only builds keep the sealed ones, to be resumed.
//  5. `onFinished` of its inputs is called.
using RunWork = std::function<RunEnding()>;
void carryOut(Bridge& bridge, chat::Answers& answers, AgentRun& run, const std::shared_ptr<Generation>& generation,
              const RunWork& work);

}  // namespace pelora::agents
