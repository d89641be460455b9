#include "agents/runs/run_manifests.h"

#include <set>

#include "agents/worktrees/worktrees.h"

namespace pelora::agents {

namespace {

constexpr std::size_t largestManifest = 64 << 20;  // reports of builds are long
constexpr auto timeInSight = 14 * 24h;

// A run's record as the next process needs it.
struct Manifest {
  RunRecord run;

  void members(auto&& json) {
    run.members(json);
    json("service", run.account.service, json::OmitEmpty);
    json("tenantID", run.account.tenantID, json::OmitEmpty);
    json("userID", run.account.userID, json::OmitEmpty);
    json("startCommit", run.startCommit, json::OmitEmpty);
  }
};

fs::path manifestOf(const fs::path& worktree) { return fs::path(worktree) += ".json"; }

}  // namespace

Result<> persistRunManifest(const Config& config, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  if (worktree.empty()) return fail("run has no worktree");
  if (!isOwnWorktree(config, worktree)) return {};
  std::error_code failed;
  if (!fs::is_directory(fs::symlink_status(worktree, failed))) return fail("{} is gone", worktree.string());
  return files::replace(manifestOf(worktree), json::encode(Manifest{run}, "  "), 0644, files::Links::replace);
}

void forgetManifest(const fs::path& worktree) { (void)files::remove(manifestOf(worktree)); }

std::optional<RunRecord> readManifest(const fs::path& worktree) {
  auto text = files::read(manifestOf(worktree), largestManifest);
  auto manifest = text ? json::decode<Manifest>(*text) : fail(text.error());
  if (!manifest || manifest->run.id.empty()) return {};
  auto& run = manifest->run;
  run.worktreeDir = worktree;
  if (run.running()) run.state = "stopped";
  return std::move(run);
}

std::uint64_t runIDNumber(std::string_view id) {
  constexpr std::uint64_t mostInPages = std::uint64_t(1) << 53;  // they can't tell greater ones apart
  if (id.starts_with("run-")) id.remove_prefix(4);
  auto number = text::toNumber<std::uint64_t>(id).value_or(0);
  return number < mostInPages ? number : 0;
}

bool isOld(const RunRecord& run) {
  return run.location.empty() && run.finishedAt && Time::now() - run.finishedAt > timeInSight;
}

void restoreCodeAgentRuns(const Config& config, RunRegistry& runs) {
  files::removeLeftovers(worktreesFolder(config), Draft::prefix);
  runs.noteNumbersIn(worktreesFolder(config));
  std::set<fs::path> worktrees;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(worktreesFolder(config), unreadable)) {
    runs.skipNumber(runIDNumber(entry.path().stem().string()));  // also when its manifest or worktree is lost
    if (!entry.is_symlink(unreadable) && entry.is_directory(unreadable)) worktrees.insert(entry.path());
  }
  for (const auto& worktree : worktrees) {
    auto run = readManifest(worktree);
    if (!run || isOld(*run)) continue;
    runs.skipNumber(runIDNumber(run->id));
    // An id that a folder bears itself is taken from no other one's manifest.
    if (run->id == worktree.filename() || !runs.get(run->id)) runs.put(std::make_shared<AgentRun>(std::move(*run)));
  }
}

}  // namespace pelora::agents
