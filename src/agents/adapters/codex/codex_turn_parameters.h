#pragma once

#include <string>
#include <vector>

#include "agents/adapters/turn_needs.h"
#include "base/json_value.h"
#include "runtime/protocol/execution_request.h"

// What codex is told about a turn.
namespace pelora::agents {

// Fails for a permission posture under which codex doesn't work reliably.
Result<> checkCodexPosture(const runtime::ExecutionRequest& request);

// For "thread/start", or for "thread/resume" with the thread that goes on. `workingDirectory` is for requests that name
// none.
json::Raw codexThreadParameters(const runtime::ExecutionRequest& request, const std::string& threadID,
                                const std::string& workingDirectory, const TurnTools& tools);

// For "turn/start".
json::Raw codexTurnParameters(const runtime::ExecutionRequest& request, const std::string& threadID,
                              const std::vector<TurnFile>& images);

// The bridge as tool server, among codex's settings.
json::Value codexToolServer(const TurnTools& tools);

}  // namespace pelora::agents
