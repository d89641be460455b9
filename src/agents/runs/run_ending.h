#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "agents/runs/run_changes.h"
#include "agents/turns/run_events.h"
#include "chat/answers.h"

namespace pelora::agents {

// How a run ends, and what is told of it.
struct RunEnding {
  std::string_view state;  // "done", "error" or "stopped"
  std::optional<Error> error = {};
  std::optional<runtime::EventEnvelope> event = {};  // the last one; a completed run needs none
  std::string lastWords = {};                        // the end of its text, before its error
  bool hasAnswer = true;                             // what the agent has said is kept in the conversation
};

// That of a run that couldn't do its work.
RunEnding failedRun(Error error);

// Tells text to those who follow the run, here or elsewhere.
Emit emitterOf(std::shared_ptr<Generation> generation, std::shared_ptr<const RunInputs> inputs);

// Has the work of a run done that has begun, and ends the run, whatever becomes of that: one that throws has failed.
// From the first of these steps to the last, the run's `lifecycle` is held, so that others see it running or wholly
// ended:
//  1. The record tells the end, and the manifest, by which the next process knows it.
//  2. Those who follow the run hear its last words, its error and its last event.
//  3. The agent's answer is kept in the conversation, and the stream ends.
//  4. Keys and sign-ins go. Only builds keep what is sealed, to go on with it.
//  5. `onFinished` of its inputs is called.
using RunWork = std::function<RunEnding()>;
void carryOut(Bridge& bridge, chat::Answers& answers, AgentRun& run, const std::shared_ptr<Generation>& generation,
              const RunWork& work);

}  // namespace pelora::agents
