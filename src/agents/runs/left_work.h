#pragma once

#include "agents/runs/run_registry.h"
#include "agents/runs/run_worker.h"
#include "runtime/store.h"

namespace pelora::agents {

// Makes runs that share a folder follow one another, and commits what agents had left there when the bridge was killed.
// Any thread may call.
class LeftWork {
 public:
  LeftWork(Bridge& bridge, runtime::Store& store, RunRegistry& runs, const AgentDrivers& drivers)
      : bridge_(bridge), store_(store), runs_(runs), drivers_(drivers) {}

  // Called by a run that has begun, before it works: waits for those that began before it in the same folder, and for
  // whoever promotes or discards their work. Collects what is left of them.
  void awaitEarlierRuns(const Context& context, AgentRun& run, Generation& generation);

  // Commits what the run's agent had not committed when the bridge was killed. Does nothing for other runs, or while
  // another one works in the folder, whose commit then includes it. `next` is a run that waits for this.
  void collect(const Context& context, AgentRun& run, const AgentRun* next = nullptr);

  // After the start: the same for all runs.
  void collectAll(const Context& context);

  // The same for those in containers, once these are gone. Their engine may begin later, or hang.
  void collectFromContainers(const Context& context);

 private:
  Result<> collectInCheckout(const Context& context, AgentRun& run, const Emit& emit);

  Bridge& bridge_;
  runtime::Store& store_;
  RunRegistry& runs_;
  const AgentDrivers& drivers_;
};

// The file whose time tells when the bridge was killed (guardAgainstKill).
fs::path killNoteOf(const Config& config);

}  // namespace pelora::agents
