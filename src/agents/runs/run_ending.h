#pragma once

#include "agents/runs/run_changes.h"
#include "agents/turns/run_events.h"

namespace pelora::agents {

// How a run ends, and what is told of it.
struct RunEnding {
  std::string_view state;  // "done", "error" or "stopped"
  std::optional<Error> error = {};
  std::optional<runtime::EventEnvelope> event = {};  // the last one; a completed run needs none
  std::string lastWords = {};                        // the end of its text
  bool hasAnswer = true;                             // what the agent has said is kept in the conversation
};

// Ends a run for all who look at it: its record and manifest, the last event and words. The caller holds the run's
// `lifecycle` and ends the generation next. Fails when the manifest isn't written: for the next process, the run was
// killed then.
Result<> closeRun(Bridge& bridge, AgentRun& run, Generation& generation, const RunEnding& ending, const Emit& emit);

}  // namespace pelora::agents
