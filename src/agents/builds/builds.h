#pragma once

#include "agents/builds/build_request.h"
#include "agents/repositories/repositories.h"
#include "agents/roles/roles.h"
#include "agents/runs/runs.h"
#include "models/models.h"

namespace pelora::agents {

// For those who have started a build in this process. Called by the build's own thread.
struct BuildHooks {
  std::function<void(std::int64_t iteration)> onIteration;
  std::function<void(const RunRecord& finished)> onFinished;  // once, however it ends
};

// Builds: agents that work on a specification by themselves, iteration after iteration, until it is met. Each is a run
// and can be followed, stopped and looked at as one. Any thread may call.
class Builds {
 public:
  Builds(Bridge& bridge, Launcher& launcher, models::Models& models, runtime::Store& store, chat::Answers& answers,
         Runs& runs, Repositories& repositories, Roles& roles);

  Room room();

  // Gives the run when it has begun. It ends with `life`.
  Result<std::shared_ptr<AgentRun>> start(const Context& life, BuildRequest request, BuildHooks hooks = {});

  // An attempt that was carried out before gives its run as it stands, and `onFinished` is called at its end, or at
  // once.
  Result<std::shared_ptr<AgentRun>> resume(const Context& life, ResumeRequest request, BuildHooks hooks = {});

 private:
  Bridge& bridge_;
  Launcher& launcher_;
  models::Models& models_;
  runtime::Store& store_;
  chat::Answers& answers_;
  Runs& runs_;
  Repositories& repositories_;
  Roles& roles_;
};

}  // namespace pelora::agents
