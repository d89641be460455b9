#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "agents/turns/agent_driver.h"
#include "base/queue.h"

namespace pelora::agents {

// A run that this process knows. Any thread may call.
class AgentRun {
 public:
  explicit AgentRun(RunRecord record, RunInputs inputs = {});

  const std::string id;
  std::atomic<std::uint64_t> place = 0;  // in the order in which runs begin; 0 before the registry has given it one

  RunRecord record() const;
  // Checks the record without copying it: reports of builds make it large. `check` only reads.
  bool is(const std::function<bool(const RunRecord& record)>& check) const;
  // `change` only writes into the record, which is locked meanwhile.
  void update(const std::function<void(RunRecord& record)>& change);

  std::shared_ptr<const RunInputs> inputs() const;
  void setInputs(RunInputs inputs);

  // Marks the run as running, for the first time or again. Its task works with the returned context, which stop() ends.
  Context begin(const Context& parent);

  // False when the run isn't running. Its task, which may not have begun yet, ends soon after and notes the new state
  // itself. The caller also withdraws the run's questions to the user (Broker::cancelGen).
  bool stop();

  // Whether stop() was called and the task hasn't ended yet. Its agent may still be at work.
  bool isStopping() const;
  // Both return false when `context` ended first. awaitStop() waits only if the run is stopping.
  bool awaitEnd(const Context& context) const;
  bool awaitStop(const Context& context) const;

  // Held while something depends on whether the run is running: by its task as it ends, and to resume, promote or
  // discard the run.
  TaskLock lifecycle;

  // Whoever still works with the former ones keeps them.
  std::shared_ptr<const RunCredentials> installCredentialState(RunCredentials credentials);
  std::shared_ptr<const RunCredentials> credentials() const;  // perhaps empty, never null
  // After the turn that used them: drops the keys, unless there are newer ones. Addresses and names of models stay.
  void releaseCredentialState(const std::shared_ptr<const RunCredentials>& credentials);

 private:
  mutable std::mutex mutex_;
  RunRecord record_;
  std::shared_ptr<const RunInputs> inputs_;
  std::shared_ptr<const RunCredentials> credentials_;
  std::optional<Context> task_;
  bool stopped_ = false;  // before there was a task
  Event over_;            // it isn't running any more
};

}  // namespace pelora::agents
