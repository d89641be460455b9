#include "agents/runs/run_manifests.h"

#include <set>

#include "agents/runs/worktrees.h"

namespace pelora::agents {

namespace {

constexpr std::size_t largestManifest = 64 << 20;  // reports of builds are long
constexpr auto timeInSight = 14 * 24h;

fs::path placeBeside(const fs::path& worktree) { return fs::path(worktree) += ".json"; }

bool isThere(const fs::path& path) {
  std::error_code unreadable;
  return fs::exists(fs::symlink_status(path, unreadable));
}

fs::path manifestOf(const fs::path& worktree) {
  auto beside = placeBeside(worktree);
  return isThere(beside) ? beside : worktree / manifestName;
}

}  // namespace

Result<> reserveManifest(const fs::path& worktree) {
  if (isThere(worktree / manifestName)) return files::replace(placeBeside(worktree), "{}", 0644);
  forgetManifest(worktree);
  return {};
}

void forgetManifest(const fs::path& worktree) { (void)files::remove(placeBeside(worktree)); }

Result<> persistRunManifest(const Config& config, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  if (worktree.empty()) return fail("run has no worktree");
  if (worktree.parent_path() != worktreesFolder(config)) return {};
  std::error_code failed;
  if (!fs::is_directory(fs::symlink_status(worktree, failed))) return fail("{} is gone", worktree.string());
  // Moved into its place, where an agent may have left a link to somewhere else.
  auto draft = worktree.parent_path() / fmt::format(".{}.json", worktree.filename().string());
  TRY(files::replace(draft, json::encode(run, 2), 0644));
  fs::rename(draft, manifestOf(worktree), failed);
  if (failed) return fail("{}: {}", worktree.string(), text::lower(failed.message()));
  return {};
}

std::optional<RunRecord> readManifest(const fs::path& worktree) {
  std::error_code unreadable;
  auto file = manifestOf(worktree);
  if (!fs::is_regular_file(fs::symlink_status(file, unreadable))) return {};  // a pipe would never end
  auto text = files::read(file, largestManifest);
  auto run = text ? json::decode<RunRecord>(*text) : fail(text.error());
  if (!run || run->id.empty()) return {};
  run->worktreeDir = worktree;
  if (run->running()) run->state = "stopped";
  return std::move(*run);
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
  std::set<fs::path> worktrees;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(worktreesFolder(config), unreadable)) {
    if (!entry.is_symlink(unreadable) && entry.is_directory(unreadable)) worktrees.insert(entry.path());
  }
  for (const auto& worktree : worktrees) {
    auto name = worktree.filename().string();
    runs.skipNumber(runIDNumber(name));  // also when its manifest is lost
    auto run = readManifest(worktree);
    if (!run || isOld(*run)) continue;
    runs.skipNumber(runIDNumber(run->id));
    // An id that a folder bears itself is taken from no other one's manifest.
    if (run->id == name || !runs.get(run->id)) runs.put(std::make_shared<AgentRun>(std::move(*run)));
  }
}

}  // namespace pelora::agents
