#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "agents/turns/agent_turn.h"
#include "base/queue.h"

namespace pelora::agents {

// A run that this process knows. Any thread may call.
class AgentRun {
 public:
  explicit AgentRun(RunRecord record, RunInputs inputs = {});

  const std::string id;
  std::atomic<std::uint64_t> place = 0;  // in the order in which runs begin; 0 before the registry has given it one

  RunRecord record() const;
  // The same without a copy, which takes its time where builds have left long reports. `check` only reads.
  bool is(const std::function<bool(const RunRecord& record)>& check) const;
  // `change` only writes into the record: others wait for it.
  void update(const std::function<void(RunRecord& record)>& change);

  std::shared_ptr<const RunInputs> inputs() const;
  void setInputs(RunInputs inputs);

  // Its task begins, for the first time or again, and works with this context, which stop() ends.
  Context begin(const Context& parent);

  // False when the run isn't running. Its task, which may be yet to begin, sees the end and tells the new state itself;
  // what it has asked the user is to be taken back, too (Broker::cancelGen).
  bool stop();

  // Whether its task was told to end and hasn't yet. Its agent may still be at work.
  bool isStopping() const;
  // Both are false when `context` ended first. The second waits for a run that is stopping, and for no other.
  bool awaitEnd(const Context& context) const;
  bool awaitStop(const Context& context) const;

  // Held by whoever does something that depends on whether the run is running: its task when it ends, and all who
  // resume, promote or discard it.
  Turns lifecycle;

  // Those of an earlier turn stay as they are for whoever still works with them.
  std::shared_ptr<const RunCredentials> installCredentialState(RunCredentials credentials);
  std::shared_ptr<const RunCredentials> credentials() const;  // perhaps empty, never null
  // At the end of the turn that used them. Newer ones stay, and of these the addresses and models of their services.
  void releaseCredentialState(const std::shared_ptr<const RunCredentials>& credentials);

 private:
  mutable std::mutex mutex_;
  RunRecord record_;
  std::shared_ptr<const RunInputs> inputs_;
  std::shared_ptr<const RunCredentials> credentials_;
  std::optional<Context> task_;
  bool stopped_ = false;  // before there was a task
  Context over_;          // ends when the run isn't running any more
};

}  // namespace pelora::agents
