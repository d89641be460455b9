#pragma once

#include "agents/runs/run_registry.h"
#include "bridge/bridge.h"

// The records of runs on the disk, by which the next process knows them: `run-7.json` beside the worktree `run-7`. In
// the worktree the file would get in the way of the repository's own, and agents would write there. That of a turn in
// the user's checkout lies in the same place, without a worktree.
namespace pelora::agents {

// Fails with "run has no worktree" before there is one. Work in clones that belong to others gets no manifest.
Result<> persistRunManifest(const Config& config, const RunRecord& run);
void forgetManifest(const fs::path& worktree);

// The number in "run-7"; 0 for anything else.
std::uint64_t runIDNumber(std::string_view id);

// Finished more than two weeks ago, and nobody is to decide how it goes on.
bool isOld(const RunRecord& run);

// Makes the runs of earlier processes known.
void restoreCodeAgentRuns(const Config& config, RunRegistry& runs);

}  // namespace pelora::agents
