#pragma once

#include "agents/cli/launcher.h"
#include "agents/runs/left_work.h"
#include "agents/runs/run_registry.h"
#include "agents/runs/run_worker.h"
#include "bridge/room.h"
#include "runtime/store.h"

namespace pelora::agents {

// The runs in which agents work on the user's repositories. They go on when the client leaves that has asked for them;
// everybody can follow them, and look at what they leave on their branches. Any thread may call.
class Runs {
 public:
  // Also knows the runs of earlier processes.
  Runs(Bridge& bridge, Launcher& launcher, Broker& broker, chat::Answers& answers, runtime::Store& store,
       AgentTurns turns);

  Room room();

  // Begins a run that has its workspace and branch. It ends with `life`, at the latest with the bridge. Fails with
  // errors::exists when another agent works in the same checkout. In a worktree it waits for those that are at work.
  Result<> start(const Context& life, std::shared_ptr<AgentRun> run);

  // The same with other work than an agent's one turn, also for a run that has ended and goes on; then the caller holds
  // its `lifecycle`. The work ends soon after its context and tells how the run is to end, which carryOut() sees to.
  // Its AI session, if it has one, begins with `first`.
  using Work = std::function<RunEnding(const Context& context, const std::shared_ptr<Generation>& generation)>;
  Result<> start(const Context& life, std::shared_ptr<AgentRun> run, std::vector<runtime::EventEnvelope> first,
                 Work work);

  // False when it isn't running. It ends soon after, with its changes committed.
  bool stopCodeAgentRun(const Context& context, AgentRun& run);

  // To be asked before anybody looks at the workspace of a run that has ended, while its `lifecycle` is free: what a
  // killed bridge has left there is committed first, as it would be later on.
  void collectLeftWork(const Context& context, AgentRun& run) { leftWork_.collect(context, run); }

  // In whose name the agent of a running run asks.
  std::optional<Asker> whoAsks(std::string_view runID) const;

  RunRegistry& registry() { return registry_; }
  const AgentTurns& turns() const { return turns_; }

 private:
  void handleRun(http::Request& request, http::ResponseWriter& reply);
  void handleRuns(http::Request& request, http::ResponseWriter& reply);
  void handlePatch(http::Request& request, http::ResponseWriter& reply);
  void handleStop(http::Request& request, http::ResponseWriter& reply);
  void handleAttach(http::Request& request, http::ResponseWriter& reply);
  std::shared_ptr<AgentRun> find(std::string_view id) const;

  Bridge& bridge_;
  Launcher& launcher_;
  Broker& broker_;
  chat::Answers& answers_;
  runtime::Store& store_;
  const AgentTurns turns_;
  RunRegistry registry_;
  LeftWork leftWork_;
};

}  // namespace pelora::agents
