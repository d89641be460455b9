#pragma once

#include "agents/builds/build_loop.h"
#include "agents/builds/build_request.h"
#include "agents/runs/run_worker.h"

namespace pelora::agents {

// What a build needs. Nothing in the request is wrong or missing.
struct BuildTask {
  Bridge& bridge;
  Roles& roles;
  const AgentDrivers& drivers;
  const Context& context;  // the run's, from AgentRun::begin()
  std::shared_ptr<AgentRun> run;
  const BuildRequest& request;
  std::shared_ptr<Generation> generation;
  Duration pause;  // after a failure that may pass
  std::function<void(std::int64_t iteration)> onIteration;
};

// Does the work of a build, from its worktree to its report.
RunEnding workOnBuild(const BuildTask& task);

}  // namespace pelora::agents
