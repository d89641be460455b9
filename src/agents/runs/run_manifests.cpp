#include "agents/runs/run_manifests.h"

#include <set>

#include "agents/repositories/git_command.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/paths.h"

namespace pelora::agents {

namespace {

constexpr std::size_t largestManifest = 64 << 20;  // reports of builds are long

struct Manifest {
  RunRecord run;

  void members(auto&& json) {
    run.members(json);
    json("service", run.account.service, json::OmitEmpty);
    json("tenantID", run.account.tenantID, json::OmitEmpty);
    json("userID", run.account.userID, json::OmitEmpty);
    json("startCommit", run.startCommit, json::OmitEmpty);
    json("branchStart", run.branchStart, json::OmitEmpty);
    json("checkout", run.checkout, json::OmitEmpty);
    json("localLoopPaused", run.build.isPaused, json::OmitEmpty);
    json("isLeft", run.isLeft, json::OmitEmpty);
    json("answer", run.answer, json::OmitEmpty);
  }
};

fs::path manifestAt(const fs::path& place) { return fs::path(place) += manifestEnd; }

// Named after the run, also where several have worked in one worktree. In that of a conversation only the last counts.
fs::path manifestOf(const Config& config, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  bool isThreads = isThreadTurn(run) && isOwnWorktree(config, worktree);
  return manifestAt(worktreesFolder(config) / (isThreads ? worktree.filename() : fs::path(run.id)));
}

// The number in "run-7"; 0 for anything else.
std::uint64_t runIDNumber(std::string_view id) {
  constexpr std::uint64_t mostInPages = std::uint64_t(1) << 53;  // they can't tell greater ones apart
  if (id.starts_with("run-")) id.remove_prefix(4);
  auto number = text::toNumber<std::uint64_t>(id).value_or(0);
  return number < mostInPages ? number : 0;
}

// The worktree of the run that has a manifest at `place`: the one beside it, or that of an earlier run.
fs::path worktreeOf(const fs::path& place, const RunRecord& run) {
  auto name = fs::path(run.worktreeDir).filename().string();
  return !isThreadTurn(run) && runIDNumber(name) != 0 ? place.parent_path() / name : place;
}

// Earlier versions had it in the worktree, where the project may have a file of that name.
fs::path earlierManifestIn(const fs::path& worktree) {
  auto file = worktree / "run.json";
  if (!isThere(file)) return {};
  auto tracked = gitAnswer(Context().within(10s), worktree, {"ls-files", "--", file.filename()});
  return tracked.value_or("").empty() ? file : fs::path();
}

// Earlier versions had named it so.
void renameManifests(const fs::path& worktrees) {
  std::error_code failed;
  std::vector<fs::path> earlier;
  for (const auto& entry : fs::directory_iterator(worktrees, failed)) {
    const auto name = entry.path().filename().string();  // the user may have put other files there
    bool isOfRun = name.starts_with("run-") || name.starts_with("thread-");
    if (isOfRun && name.ends_with(".json") && entry.is_regular_file(failed)) earlier.push_back(entry.path());
  }
  for (const auto& file : earlier) fs::rename(file, fs::path(file).replace_extension(manifestEnd), failed);
}

// Moves it to where no agent writes, without the commands of a build: an agent may have put in others.
Result<> takeOverManifest(const fs::path& worktree) {
  auto earlier = isThere(manifestAt(worktree)) ? fs::path() : earlierManifestIn(worktree);
  if (earlier.empty()) return {};
  auto run = TRY(json::decode<RunRecord>(TRY(files::read(earlier, largestManifest))));
  if (run.id.empty()) return {};  // a file of the project's that git ignores
  run.build.buildCmd.clear();
  run.build.testCmd.clear();
  TRY(files::replace(manifestAt(worktree), json::encode(Manifest{run}, "  "), 0644, files::Links::replace));
  return files::remove(earlier);
}

// The run with a manifest at `place`, "stopped" if it was "running". None without a manifest.
std::optional<RunRecord> readManifest(const fs::path& place) {
  auto text = files::read(manifestAt(place), largestManifest);
  auto manifest = text ? json::decode<Manifest>(*text) : fail(text.error());
  if (!manifest || manifest->run.id.empty()) return {};
  auto& run = manifest->run;
  const auto worktree = worktreeOf(place, run);
  bool hasFolder = dirExists(worktree);
  run.worktreeDir = !hasFolder && worksInCheckout(run) ? run.workspace : worktree.string();
  if (run.running()) {
    run.state = RunState::stopped;
    run.containerLeft = run.isInContainer();
  }
  if (!run.finishedAt) {
    run.isLeft = true;
    run.finishedAt = Time::now();
  }
  return std::move(run);
}

}  // namespace

Result<> persistRunManifest(const Config& config, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  if (worktree.empty()) return fail("run has no worktree");
  if (!isOwnWorktree(config, worktree) && !worksInCheckout(run)) return {};
  std::error_code failed;
  bool isThere = fs::is_directory(fs::symlink_status(worktree, failed));
  if (!isThere && !isThreadTurn(run)) return fail("{} is gone", worktree.string());
  return files::replace(manifestOf(config, run), json::encode(Manifest{run}, "  "), 0644, files::Links::replace);
}

bool hasManifest(const fs::path& worktree) {
  return isThere(manifestAt(worktree)) || !earlierManifestIn(worktree).empty();
}

void forgetManifest(const Config& config, const RunRecord& run) {
  orLog("forget a run", files::remove(manifestOf(config, run)));
}

bool isOld(const RunRecord& run, Duration age) {
  bool isWaiting = run.build.isPaused && run.state == RunState::stopped;
  return !isWaiting && run.finishedAt && Time::now() - run.finishedAt > age;
}

void restoreCodeAgentRuns(const Config& config, RunRegistry& runs) {
  files::removeLeftovers(worktreesFolder(config), Draft::prefix);
  renameManifests(worktreesFolder(config));
  runs.noteNumbersIn(worktreesFolder(config));
  std::set<fs::path> worktrees;
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(worktreesFolder(config), unreadable)) {
    const auto& path = entry.path();
    runs.skipNumber(runIDNumber(path.stem().string()));  // also when its manifest or worktree is lost
    if (entry.is_symlink(unreadable)) continue;
    bool isManifest = path.extension() == manifestEnd && entry.is_regular_file(unreadable);
    if (isManifest) worktrees.insert(fs::path(path).replace_extension());
    if (entry.is_directory(unreadable)) worktrees.insert(path);
  }
  for (const auto& worktree : worktrees) {
    auto name = worktree.filename().string();
    if (name.starts_with('.')) continue;  // what is being deleted
    orLog("earlier version's record of " + name, takeOverManifest(worktree));
    auto run = readManifest(worktree);
    if (!run) continue;
    if (run->account == Account()) run->account = accountOf(config);  // earlier versions didn't note it
    runs.skipNumber(runIDNumber(run->id));
    // A folder's own name counts more than an id in the manifest of another one.
    if (run->id == name || !runs.get(run->id)) runs.put(std::make_shared<AgentRun>(std::move(*run)));
  }
}

}  // namespace pelora::agents
