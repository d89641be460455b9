#pragma once

#include "agents/runs/agent_run.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// What a run's branch changes since it left its base, as a patch that looks the same for every user. Who only reads it
// has no use for the content of binary files; git needs that to apply them.
enum class PatchFor { reading, applying };
Result<std::string> patchOf(const Config& config, const Context& context, const RunRecord& run, PatchFor use);

// The same of one commit for models, which judge the last lines of it: lock files are left out, and the changed files
// are listed at the end. The user's repository tells, so that nothing in a worktree has a say in it.
Result<std::string> judgedPatchOf(const Context& context, const RunRecord& run, const std::string& commit);

}  // namespace pelora::agents
