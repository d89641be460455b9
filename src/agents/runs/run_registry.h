#pragma once

#include <atomic>
#include <map>

#include "agents/runs/agent_run.h"
#include "http/message.h"

namespace pelora::agents {

// All runs that this process knows, whoever started them. Any thread may call.
class RunRegistry {
 public:
  // For a new run: "run-7" is the id of the seventh. No number comes twice.
  std::uint64_t nextNumber();
  // One that an earlier process has given, as folders on the disk show.
  void skipNumber(std::uint64_t number);
  // Leaves the last number there as the name of a file, "run-7.number". Not every run leaves anything else on the disk,
  // but pages still show it. To be told before the first run.
  void noteNumbersIn(fs::path folder) { notes_ = std::move(folder); }

  void put(std::shared_ptr<AgentRun> run);

  // For a run that begins. False, and nothing is stored, when it wants to work in the user's checkout and another one
  // does already. One that is stopping is no obstacle: whoever comes next waits for it.
  bool putUnlessCheckoutBusy(std::shared_ptr<AgentRun> run);

  // Whether a run works in the user's own checkout there, or in any folder of it.
  bool isCheckoutBusy(const fs::path& folder) const;

  // The other runs that work in the same folder as this one, have worked there or are about to.
  std::vector<std::shared_ptr<AgentRun>> sharingFolder(const RunRecord& run) const;
  bool isFolderBusy(const RunRecord& run) const;  // whether one of them is at it

  void remove(const std::string& id);
  std::shared_ptr<AgentRun> get(const std::string& id) const;
  std::shared_ptr<AgentRun> get(const Account& account, const std::string& id) const;  // null for somebody else's
  std::vector<std::shared_ptr<AgentRun>> all() const;
  std::vector<RunRecord> list() const;  // newest first
  long count(const std::function<bool(const RunRecord& run)>& isMeant) const;
  bool any(const std::function<bool(const RunRecord& run)>& isMeant) const;

 private:
  std::atomic<std::uint64_t> lastNumber_ = 0;
  fs::path notes_;
  mutable std::mutex mutex_;
  std::uint64_t lastPlace_ = 0;
  std::map<std::string, std::shared_ptr<AgentRun>> runs_;
};

// The run of `account` that a request names: {"RunID": "run-7"}, for who wants to change its worktree. Null when the
// request has been refused.
std::shared_ptr<AgentRun> findRequestedRun(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs,
                                           const Account& account);

}  // namespace pelora::agents
