#include "agents/runs/run_registry.h"

#include <algorithm>
#include <fstream>

#include "agents/repositories/git_command.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/text.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

// The path of the checkout that the folder belongs to: the same for each folder of a repository, and behind links.
std::string checkoutWith(const fs::path& folder) {
  std::error_code unreadable;
  auto top = fs::weakly_canonical(checkoutOf(Context().within(1min), folder), unreadable);
  return text::lower((top / "").lexically_normal().string());
}

// Whether both work in the same folder, or will once it is made.
bool shareFolder(const RunRecord& a, const RunRecord& b) {
  if (!a.worktreeDir.empty() && a.worktreeDir == b.worktreeDir) return true;
  return a.checkout == b.checkout && (!a.checkout.empty() || isSameThread(a, b));
}

}  // namespace

std::uint64_t RunRegistry::nextNumber() {
  auto number = ++lastNumber_;
  if (notes_.empty()) return number;
  auto note = [&](std::uint64_t number) { return notes_ / fmt::format("run-{}.number", number); };
  orLog("folder of worktrees", files::makeFolders(notes_, 0755));
  std::ofstream(note(number)).flush();  // not waiting for the disk
  orLog("number of the last run", files::remove(note(number - 1)));
  return number;
}

void RunRegistry::skipNumber(std::uint64_t number) {
  auto last = lastNumber_.load();
  while (last < number && !lastNumber_.compare_exchange_weak(last, number)) {
  }
}

void RunRegistry::put(std::shared_ptr<AgentRun> run) {
  std::lock_guard lock(mutex_);
  runs_.insert_or_assign(run->id, std::move(run));
}

bool RunRegistry::putUnlessCheckoutBusy(std::shared_ptr<AgentRun> run) {
  const auto added = run->record();
  const auto checkout = added.location == ThreadPlace::checkout ? checkoutWith(added.workspace) : "";
  run->update([&](RunRecord& record) { record.checkout = checkout; });
  std::lock_guard lock(mutex_);
  for (const auto& [id, other] : runs_) {
    if (checkout.empty()) break;
    auto worksThere = [&](const RunRecord& record) { return record.running() && record.checkout == checkout; };
    if (id != run->id && other->is(worksThere) && !other->isStopping()) return false;
  }
  run->place = ++lastPlace_;
  runs_.insert_or_assign(run->id, std::move(run));
  return true;
}

bool RunRegistry::isCheckoutBusy(const fs::path& folder) const {
  const auto checkout = checkoutWith(folder);
  return any([&](const RunRecord& run) { return run.running() && run.checkout == checkout; });
}

std::vector<std::shared_ptr<AgentRun>> RunRegistry::sharingFolder(const RunRecord& run) const {
  auto others = all();
  std::erase_if(others, [&](const auto& other) {
    return other->id == run.id || !other->is([&](const RunRecord& record) { return shareFolder(record, run); });
  });
  return others;
}

bool RunRegistry::isFolderBusy(const RunRecord& run) const {
  auto others = sharingFolder(run);
  return std::any_of(others.begin(), others.end(), [](const auto& other) { return other->is(&RunRecord::running); });
}

std::shared_ptr<AgentRun> RunRegistry::last(const std::function<bool(const RunRecord& run)>& isMeant) const {
  auto runs = newestFirst();
  auto found = std::ranges::find_if(runs, [&](const auto& run) { return run->is(isMeant); });
  return found == runs.end() ? nullptr : *found;
}

std::shared_ptr<AgentRun> RunRegistry::lastIn(const fs::path& worktree) const {
  return last([&](const RunRecord& run) { return run.worktreeDir == worktree; });
}

void RunRegistry::remove(const std::string& id) {
  std::lock_guard lock(mutex_);
  runs_.erase(id);
}

std::shared_ptr<AgentRun> RunRegistry::get(const std::string& id) const {
  std::lock_guard lock(mutex_);
  auto found = runs_.find(id);
  return found == runs_.end() ? nullptr : found->second;
}

std::shared_ptr<AgentRun> RunRegistry::get(const Account& account, const std::string& id) const {
  auto run = get(id);
  return run && run->is([&](const RunRecord& record) { return record.account == account; }) ? run : nullptr;
}

std::vector<std::shared_ptr<AgentRun>> RunRegistry::all() const {
  std::lock_guard lock(mutex_);
  std::vector<std::shared_ptr<AgentRun>> runs;
  for (const auto& [id, run] : runs_) runs.push_back(run);
  return runs;
}

std::vector<std::shared_ptr<AgentRun>> RunRegistry::newestFirst() const {
  auto runs = all();
  std::map<const AgentRun*, Time> starts;  // they may change meanwhile
  for (const auto& run : runs) {
    run->is([&](const RunRecord& record) { return starts[run.get()] = record.startedAt, true; });
  }
  std::ranges::stable_sort(runs, std::greater(), [&](const auto& run) { return starts[run.get()]; });
  return runs;
}

std::vector<RunRecord> RunRegistry::list() const {
  std::vector<RunRecord> records;
  for (const auto& run : newestFirst()) records.push_back(run->record());
  return records;
}

long RunRegistry::count(const std::function<bool(const RunRecord& run)>& isMeant) const {
  auto runs = all();
  return std::count_if(runs.begin(), runs.end(), [&](const auto& run) { return run->is(isMeant); });
}

bool RunRegistry::any(const std::function<bool(const RunRecord& run)>& isMeant) const { return count(isMeant) > 0; }

std::shared_ptr<AgentRun> findRequestedRun(http::Request& request, http::ResponseWriter& reply, const RunRegistry& runs,
                                           const Account& account) {
  auto named = http::readJSON<NamedRun>(request);
  auto run = named ? runs.get(account, text::trimmed(named->runID)) : nullptr;
  if (!named) {
    http::writeError(reply, 400, "bad JSON: " + named.error().text());
  } else if (!run) {
    http::writeError(reply, 404, "run not found");
  } else if (auto gone = checkContainer(run->record()); !gone) {
    http::writeError(reply, 409, gone.error().text());
    return nullptr;
  }
  return run;
}

}  // namespace pelora::agents
