#pragma once

#include "agents/runs/run_registry.h"
#include "bridge/bridge.h"

// The records of runs on the disk, by which the next process knows them: `run-7.json` beside the worktree `run-7`. In
// the worktree the file would get in the way of the repository's own, and agents would write there.
namespace pelora::agents {

// Fails with "run has no worktree" before there is one. The user's checkout gets no manifest.
Result<> persistRunManifest(const Config& config, const RunRecord& run);
void forgetManifest(const fs::path& worktree);  // when the worktree has gone

// With the folder in which it was found as the run's worktree, and "stopped" instead of "running".
std::optional<RunRecord> readManifest(const fs::path& worktree);

// The number in "run-7"; 0 for anything else.
std::uint64_t runIDNumber(std::string_view id);

// Finished so long ago that its worktree may go once nothing in it is missing elsewhere.
bool isOld(const RunRecord& run);

// Makes the runs of earlier processes known, but for the old ones.
void restoreCodeAgentRuns(const Config& config, RunRegistry& runs);

}  // namespace pelora::agents
