#pragma once

#include <atomic>

#include "agents/builds/build_request.h"
#include "agents/repositories/repositories.h"
#include "agents/roles/roles.h"
#include "agents/runs/runs.h"

namespace pelora::models {
class Models;
}

namespace pelora::agents {

// Called by threads of the build. During onFinished they hold the run's `lifecycle`: whoever stops, resumes or
// inspects the run there waits for ever.
struct BuildHooks {
  std::function<void(std::int64_t iteration)> onIteration;
  std::function<void(const RunRecord& finished)> onFinished;  // once, however it ends
};

// Builds: agents that work on a specification by themselves, iteration after iteration, until it is met. Each is a run
// and can be followed, stopped and looked at as one. Any thread may call.
class Builds {
 public:
  // `pause`: after a failure that may pass, before the next try. It doubles with each.
  Builds(Bridge& bridge, Launcher& launcher, models::Models& models, runtime::Store& store, Runs& runs,
         Repositories& repositories, Roles& roles, Duration pause = 1min)
      : bridge_(bridge),
        launcher_(launcher),
        models_(models),
        store_(store),
        runs_(runs),
        repositories_(repositories),
        roles_(roles),
        pause_(pause) {}

  Room room();

  // Gives the run when it has begun. It ends with `life`. `asking` is the context of somebody who may leave as soon as
  // the run has begun.
  Result<std::shared_ptr<AgentRun>> start(const Context& life, BuildRequest request, BuildHooks hooks = {},
                                          const std::optional<Context>& asking = {});

  // An attempt is carried out once, unless it is cut off or fails for a reason that may pass. Asked for again, it gives
  // the same run, and only `onFinished` is called: at its end, or soon if that was before.
  Result<std::shared_ptr<AgentRun>> resume(const Context& life, ResumeRequest request, BuildHooks hooks = {},
                                           const std::optional<Context>& asking = {});

 private:
  void handleBuild(http::Request& request, http::ResponseWriter& reply);
  void handleResume(http::Request& request, http::ResponseWriter& reply);
  void handleInterview(http::Request& request, http::ResponseWriter& reply);

  // Also checks and completes the request.
  Result<std::shared_ptr<AgentRun>> makeRun(const Context& context, BuildRequest& request);
  Result<> findRepository(const Context& context, BuildRequest& request);
  Result<> checkResume(const Context& context, const RunRecord& run, const ResumeRequest& request);
  Result<RunCredentials> renewCredentials(const Context& context, AgentRun& run);
  Result<std::shared_ptr<AgentRun>> joined(const std::shared_ptr<AgentRun>& run, const BuildHooks& hooks);

  Result<std::shared_ptr<AgentRun>> startWork(const Context& life, std::shared_ptr<AgentRun> run, RunInputs inputs,
                                              BuildRequest request, std::vector<runtime::EventEnvelope> opening,
                                              BuildHooks hooks, const RunRecord& before);
  void restoreResult(const RunRecord& before);

  Bridge& bridge_;
  Launcher& launcher_;
  models::Models& models_;
  runtime::Store& store_;
  Runs& runs_;
  Repositories& repositories_;
  Roles& roles_;
  const Duration pause_;
  std::atomic<std::uint64_t> drafts_ = 0;  // of interviews
};

}  // namespace pelora::agents
