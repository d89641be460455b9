#pragma once

#include "agents/runs/run_registry.h"
#include "bridge/bridge.h"

// Runs on the disk, for the next process: `run-7.record` beside the worktree `run-7`, where no agent writes and no file
// of the repository can bear the name. Turns in the user's checkout have such a file without a worktree, as have runs
// that went on in an earlier one's.
namespace pelora::agents {

// Not ".json": for Node.js, `require()` of the folder `run-7` would mean a file `run-7.json` beside it.
inline constexpr std::string_view manifestEnd = ".record";

// Fails with "run has no worktree" before there is one. Runs in clones that belong to others get no manifest.
Result<> persistRunManifest(const Config& config, const RunRecord& run);
bool hasManifest(const fs::path& worktree);  // be it legible or not
void forgetManifest(const Config& config, const RunRecord& run);

inline constexpr Duration timeInSight = 14 * 24h;

// Whether it finished longer ago, and nobody has yet to decide how it goes on.
bool isOld(const RunRecord& run, Duration age = timeInSight);

// Registers the runs of earlier processes.
void restoreCodeAgentRuns(const Config& config, RunRegistry& runs);

}  // namespace pelora::agents
