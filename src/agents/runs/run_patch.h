#pragma once

#include "agents/runs/agent_run.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// The changes of a run's branch since it left its base, as a patch that is independent of the user's settings. One that
// is very long lacks the content of binary files.
Result<std::string> patchOf(const Config& config, const Context& context, const RunRecord& run);

// The same of one commit, for models: the list of changed files, then the patch without lock files. It is read in the
// user's repository, where the worktree's attributes don't count.
Result<std::string> judgedPatchOf(const Context& context, const RunRecord& run, const std::string& commit);

// As much of it as a model has room for, in bytes. Long files lose their middle, so that each has its share, and it
// says what is missing.
std::string patchWithin(std::size_t room, std::string_view patch);

}  // namespace pelora::agents
