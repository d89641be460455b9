#pragma once

#include <atomic>
#include <map>

#include "agents/runs/agent_run.h"
#include "http/message.h"

namespace pelora::agents {

// All runs that this process knows, whoever started them. Any thread may call.
class RunRegistry {
 public:
  // The number of a new run, whose id is "run-7". No number is given twice.
  std::uint64_t nextNumber();
  // Numbers up to this one are taken, as folders of earlier processes show.
  void skipNumber(std::uint64_t number);
  // Has the last number noted in that folder, as the name of a file: "run-7.number". Not every run leaves anything else
  // on the disk, but pages still show it. To be called before the first run.
  void noteNumbersIn(fs::path folder) { notes_ = std::move(folder); }

  void put(std::shared_ptr<AgentRun> run);

  // Adds a run that begins. Returns false, and adds nothing, if it needs a user's checkout in which another run works.
  // One that is stopping doesn't count: the new run waits for it.
  bool putUnlessCheckoutBusy(std::shared_ptr<AgentRun> run);

  // Whether a run works in the user's checkout to which the folder belongs.
  bool isCheckoutBusy(const fs::path& folder) const;

  // Other runs in the same folder as this one, be they over, running or about to begin.
  std::vector<std::shared_ptr<AgentRun>> sharingFolder(const RunRecord& run) const;
  bool isFolderBusy(const RunRecord& run) const;  // whether one of them is at it

  // The one of these that has begun last. Null without any. `isMeant` only reads.
  std::shared_ptr<AgentRun> last(const std::function<bool(const RunRecord& run)>& isMeant) const;
  std::shared_ptr<AgentRun> lastIn(const fs::path& worktree) const;  // whose record its manifest has

  void remove(const std::string& id);
  std::shared_ptr<AgentRun> get(const std::string& id) const;
  std::shared_ptr<AgentRun> get(const Account& account, const std::string& id) const;  // null for somebody else's
  std::vector<std::shared_ptr<AgentRun>> all() const;
  std::vector<std::shared_ptr<AgentRun>> newestFirst() const;
  std::vector<RunRecord> list() const;  // the same, as copies
  long count(const std::function<bool(const RunRecord& run)>& isMeant) const;
  bool any(const std::function<bool(const RunRecord& run)>& isMeant) const;

 private:
  std::atomic<std::uint64_t> lastNumber_ = 0;
  fs::path notes_;
  mutable std::mutex mutex_;
  std::uint64_t lastPlace_ = 0;
  std::map<std::string, std::shared_ptr<AgentRun>> runs_;
};

// As requests name one.
struct NamedRun {
  std::string runID;
  void members(auto&& json) { json("RunID", runID); }
};

// Finds the run of `account` that a request names, to change its worktree. Null when the request has been refused.
std::shared_ptr<AgentRun> findRequestedRun(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs,
                                           const Account& account);

}  // namespace pelora::agents
