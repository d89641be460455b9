#pragma once

#include "agents/runs/agent_run.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// What a run's branch changes since it left its base, as a patch that looks the same for every user. Who only reads it
// has no use for the content of binary files; git needs that to apply them. Models judge its last lines: lock files are
// left out there, and all changed files are listed at the end.
enum class PatchFor { reading, applying, judging };
Result<std::string> patchOf(const Config& config, const Context& context, const RunRecord& run, PatchFor use);

}  // namespace pelora::agents
