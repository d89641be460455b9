#pragma once

#include "agents/run_record.h"
#include "bridge/generations.h"
#include "runtime/store.h"

// The events of a run, in the form of all AI turns: for its followers, and for the AI session that it belongs to.
namespace pelora::agents {

void recordEvent(Generation& generation, std::string kind, runtime::EventData data);
void recordProgress(Generation& generation, const std::string& what);        // "Running codex on the task"
void recordExpiredSession(Generation& generation, std::string_view thread);  // what the session is to people: "thread"

// What was said in the run's AI session, to begin the prompt of an agent that doesn't know it. To be called before the
// run's own events are stored there.
std::string conversationBefore(runtime::Store& store, const RunRecord& run);

// The same for a session without a run that could be followed. What can't be stored is only logged.
void appendCodeAgentRuntimeEvent(Bridge& bridge, runtime::Store& store, const std::string& sessionID,
                                 const std::string& segmentID, std::string kind, runtime::EventData data);

// Has everything that the generation records from now on stored in the run's AI session, if it has one, after the
// events `first`. Recording waits only when the disk falls far behind.
void bindCodeAgentRuntime(Bridge& bridge, runtime::Store& store, Generation& generation, const RunRecord& run,
                          std::vector<runtime::EventEnvelope> first);

runtime::EventEnvelope runEvent(std::string kind, runtime::EventData data);

}  // namespace pelora::agents
