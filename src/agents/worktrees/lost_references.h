#pragma once

#include <functional>

#include "agents/worktrees/run_record.h"
#include "bridge/bridge.h"

// Agents tidy up, and the user's branches and stashes may be gone after a run, or begin elsewhere. The commits that
// nothing else has stay, as "refs/pelora-agent/kept/<branch>/<commit>".
namespace pelora::agents {

// Where that is written down which was there before a run.
inline constexpr std::string_view referenceNote = ".references";
fs::path referenceNoteOf(const Config& config, std::string_view runID);

void noteReferences(const Config& config, const Context& context, const RunRecord& run);

// Once the run has ended. The note goes. `tell` gets how the user has each back.
using TellLoss = std::function<void(std::string_view text)>;
Result<> keepLostReferences(const Context& context, const fs::path& note, const TellLoss& tell = {});

}  // namespace pelora::agents
