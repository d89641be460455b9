#pragma once

#include "agents/cli/launcher.h"
#include "agents/runs/run_registry.h"
#include "agents/runs/run_worker.h"
#include "bridge/room.h"
#include "runtime/store.h"

namespace pelora::agents {

// The runs in which agents work on the user's repositories. They outlive the request that began them, and any client
// can follow them. Any thread may call.
class Runs {
 public:
  // Restores the runs of earlier processes.
  Runs(Bridge& bridge, Launcher& launcher, Broker& broker, chat::Answers& answers, runtime::Store& store,
       AgentDrivers drivers);

  Room room();

  // Starts a run, which ends with `life` or the bridge at the latest. Fails with errors::exists when another agent
  // works in the same checkout. In a worktree it waits for those before it.
  Result<> start(const Context& life, std::shared_ptr<AgentRun> run);

  // Starts a run that does other work than a single turn, or resumes one; then the caller holds its `lifecycle`. `work`
  // returns soon after its context has ended. The run's AI session, if any, gets the events `first` first.
  using Work = std::function<RunEnding(const Context& context, const std::shared_ptr<Generation>& generation)>;
  Result<> start(const Context& life, std::shared_ptr<AgentRun> run, std::vector<runtime::EventEnvelope> first,
                 Work work);

  // False when it isn't running. Its changes are still committed.
  bool stopCodeAgentRun(const Context& context, AgentRun& run);

  // To be called before the workspace of an ended run is read, without holding its `lifecycle`: commits what the agent
  // had not committed when the bridge was killed. Does nothing while another run works in the folder, whose commit then
  // includes it. `next` is a run that waits for this.
  void collectLeftWork(const Context& context, AgentRun& run, const AgentRun* next = nullptr);

  // For questions of a running agent to the user.
  std::optional<Asker> whoAsks(std::string_view runID) const;

  RunRegistry& registry() { return registry_; }
  const AgentDrivers& drivers() const { return drivers_; }

 private:
  void handleRun(http::Request& request, http::ResponseWriter& reply);
  void handleRuns(http::Request& request, http::ResponseWriter& reply);
  void handlePatch(http::Request& request, http::ResponseWriter& reply);
  void handleStop(http::Request& request, http::ResponseWriter& reply);
  void handleAttach(http::Request& request, http::ResponseWriter& reply);
  std::shared_ptr<AgentRun> find(std::string_view id) const;

  // Runs that share a folder follow one another. Called by one that has begun, before it works: waits for those that
  // began before it in the same folder, and for whoever promotes or discards their work, and collects what is left.
  void awaitEarlierRuns(const Context& context, AgentRun& run, Generation& generation);
  void collectAllLeftWork(const Context& context);
  // The same for runs in containers, once these are gone. Their engine may begin later, or hang.
  void collectFromContainers(const Context& context);
  Result<> collectInCheckout(const Context& context, AgentRun& run, const Emit& emit);

  Bridge& bridge_;
  Launcher& launcher_;
  Broker& broker_;
  chat::Answers& answers_;
  runtime::Store& store_;
  const AgentDrivers drivers_;
  RunRegistry registry_;
};

// The file whose time tells when the bridge was killed (guardAgainstKill).
fs::path killNoteOf(const Config& config);

}  // namespace pelora::agents
