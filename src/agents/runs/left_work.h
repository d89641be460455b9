#pragma once

#include "agents/runs/run_registry.h"
#include "agents/runs/run_worker.h"
#include "runtime/store.h"

namespace pelora::agents {

// What earlier runs have left in the folder where the next one works. Any thread may call.
class LeftWork {
 public:
  LeftWork(Bridge& bridge, runtime::Store& store, RunRegistry& runs, const AgentTurns& turns)
      : bridge_(bridge), store_(store), runs_(runs), turns_(turns) {}

  // Two can't work in one folder at once. So `run`, which has begun and is yet to work, waits here for those that have
  // begun before it, and for who promotes or discards their work. What a killed bridge has left there is committed.
  void awaitEarlierRuns(const Context& context, AgentRun& run, Generation& generation);

  // Commits what the run's agent had not committed when the bridge was killed; nothing for other runs. Where another
  // one is already at work again, it goes with that one's changes. Only `next` and those after it don't count: they
  // wait.
  void collect(const Context& context, AgentRun& run, const AgentRun* next = nullptr);

  // After the start: the same for all runs.
  void collectAll(const Context& context);

  // The same for those in containers, once these are gone. Their engine may begin later, or hang.
  void collectFromContainers(const Context& context);

 private:
  Result<> collectInCheckout(const Context& context, AgentRun& run, const Emit& tell);

  Bridge& bridge_;
  runtime::Store& store_;
  RunRegistry& runs_;
  const AgentTurns& turns_;
};

// The file whose time tells when the bridge was killed (guardAgainstKill).
fs::path killNoteOf(const Config& config);

}  // namespace pelora::agents
