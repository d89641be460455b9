#include "agents/runs/discard.h"

#include <sys/stat.h>
#include <unistd.h>

#include "agents/access/project_python.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/worktrees/copies.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/staging.h"
#include "agents/worktrees/submodules.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/json_object.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

constexpr std::string_view removed = ".removed-";  // begins the names of folders that are being deleted
constexpr Duration timeOfPackages = 24h;           // after which a conversation can do without them

// Tools make some folders read-only, and containers write as other users. What is left when the context ends goes after
// the next start.
void deleteFolder(const Context& context, const fs::path& folder) {
  constexpr auto script = R"({ rm -rf "$0" || { find "$0" -type d -exec chmod u+rwx {} \;; rm -rf "$0"; }
    } 2>/dev/null || podman unshare rm -rf "$0")";
  auto deleted = run(context, {.program = "sh", .arguments = {"-c", script, folder}});
  orLog(context, "delete " + folder.string(), deleted.succeeded());
}

// Deleting a folder with 50,000 files takes seconds, so it is only renamed at first. Returns its new path.
Result<fs::path> renameAway(Bridge& bridge, const fs::path& folder) {
  auto rest = worktreesFolder(*bridge.config()) / fmt::format("{}{}", removed, randomHex(8));
  std::error_code failed;
  fs::rename(folder, rest, failed);
  if (!failed || failed == std::errc::no_such_file_or_directory) return rest;
  return fail("remove {}: {}", folder.string(), text::lower(failed.message()));
}

void deleteLater(Bridge& bridge, const fs::path& rest) {
  // Refused when the bridge ends: then it goes after the next start.
  (void)bridge.tasks().start("delete folder", [rest](const Context& context) { deleteFolder(context, rest); });
}

Result<> removeWorktree(Bridge& bridge, const Context& context, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  if (!isOwnWorktree(*bridge.config(), worktree)) return {};  // none, or somebody else's
  bool isLinked = isWorktree(context, run, worktree);
  if (isLinked) {
    TRY(keepDetachedCommits(context, worktree));
    auto kept = keepSubmoduleCommits(context, run, worktree);
    if (!kept && !kept.error().is(incompleteSubmodule)) return kept;
    if (!kept) bridge.logf("[code-agent] discarding {}: {}", run.id, kept.error().text());
  }
  auto rest = TRY(renameAway(bridge, worktree));
  deleteWorktree(context.detached(), isLinked ? rest : fs::path(run.workspace), worktree);
  deleteLater(bridge, rest);
  return {};
}

// Whether all there is a copy of the user's own, or was written by a container, such as a database.
bool isNoWork(const fs::path& path, const fs::path& users) {
  struct stat own {
  }, original{};
  if (::lstat(path.c_str(), &own) != 0) return true;
  if (S_ISDIR(own.st_mode)) {
    if (own.st_uid != ::getuid() || isPythonEnvironment(path)) return true;  // nor can the first be moved
    std::error_code unreadable;
    const fs::directory_iterator entries(path, unreadable);
    return std::all_of(begin(entries), end(entries),
                       [&](const auto& entry) { return isNoWork(entry, users / entry.path().filename()); });
  }
  if (S_ISLNK(own.st_mode)) return isThere(users) || ::stat(path.c_str(), &own) != 0;  // to a server that has ended
  if (::stat(users.c_str(), &original) != 0) return false;
  const auto &time = own.st_mtim, &before = original.st_mtim;  // not every disk keeps notes of what was copied
  return isUnchangedCopy(path) || (time.tv_sec == before.tv_sec && time.tv_nsec == before.tv_nsec);
}

void removePackages(Bridge& bridge, const Context& context, const RunRecord& run) {
  if (!isWorktree(context, run, run.worktreeDir)) return;
  auto [worktree, packages, others, environments] = ignoredDepsOf(context, run.worktreeDir);
  const auto checkout = checkoutOf(context, run.workspace);
  const bool mayGoOn = isThreadTurn(run) || run.remoteSessionID != 0;  // from a phone
  if (mayGoOn && !packages.empty()) {
    // The agent may have installed what no copy would bring back, and its sandbox may have no network.
    if (dependencyManifestsDifferFromBase(context, run.workspace, run.branch)) return;
    std::erase_if(packages, [&](const fs::path& folder) { return !dirExists(checkout / folder); });
  }
  for (const auto& other : others) {
    constexpr std::uintmax_t large = 1 << 20;  // settings stay for whoever tries what the agent has made
    const auto path = other.has_filename() ? other : other.parent_path();  // without the "/" of a folder
    std::error_code isNoFile;
    const bool isSmall = fs::file_size(worktree / path, isNoFile) < large;
    if (!isSmall && isThere(checkout / path) && isNoWork(worktree / path, checkout / path)) packages.push_back(path);
  }
  for (const auto& folder : packages) {
    if (auto rest = renameAway(bridge, run.worktreeDir / folder)) deleteLater(bridge, *rest);
  }
}

bool isCommitted(const Config& config, const Context& context, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  const auto stash = commitOf(context, worktree, "refs/worktree/stash");
  return stash && stash->empty() && !hasUncommittedFiles(context, worktree) &&
         branchInRebase(context, worktree).empty() && leftInSubmodules(config, context, run).empty() &&
         !hasHiddenCommits(context, worktree);
}

// Deletes the submodules if the next turn gets the same from the user's copies: some have gigabytes of history.
void removeSubmodules(Bridge& bridge, const Context& context, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  if (!fileExists(worktree / ".gitmodules")) return;
  auto changed = submodulesChangedBy(context, run);
  if (!changed || !changed->empty() || !isCommitted(*bridge.config(), context, run)) return;
  const auto modules = submodulesIn(context, worktree);
  auto hasOwnFiles = [&](const fs::path& module) {
    auto ignored = ignoredWorkIn(context, worktree / module);
    bool hasPackages = !ignoredDepsOf(context, worktree / module).folders.empty();  // nobody would bring them back
    return !ignored || !ignored->empty() || hasPackages || leadsOut(worktree, module);
  };
  if (std::ranges::any_of(modules, hasOwnFiles)) return;
  for (const auto& module : modules) {
    if (!isThere(worktree / module)) continue;  // it was within another
    auto rest = renameAway(bridge, worktree / module);
    if (!rest) continue;
    std::error_code failed;
    fs::create_directory(worktree / module, failed);
    deleteLater(bridge, *rest);
  }
}

// Files that git ignores, such as settings or a table that the agent has made, may be the very result of a run.
Result<> keepIgnoredWork(Bridge& bridge, const Context& context, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir, checkout = checkoutOf(context, run.workspace);
  auto lost = worktreesFolder(*bridge.config()) / "lost";
  auto kept = lost / fmt::format("{}-{}", worktree.filename().string(), randomHex(4));
  auto files = TRY(ignoredWorkIn(context, worktree));
  // What the checkout ignores isn't committed either, whatever an agent has made of `.gitignore`.
  const auto others = gitRun(context, worktree, {"ls-files", "-z", "--others", "--exclude-standard"}).output;
  for (const fs::path file : listedNames(others)) {
    if (isThere(checkout / file)) files.push_back(file);
  }
  for (const auto& module : submodulesIn(context, worktree)) {
    for (const auto& file : TRY(ignoredWorkIn(context, worktree / module))) files.push_back(module / file);
  }
  std::erase_if(files, [&](const auto& file) { return isNoWork(worktree / file, checkout / file); });
  for (const auto& file : files) {
    TRY(files::makeFolders((kept / file).parent_path(), 0755));
    std::error_code failed;
    fs::rename(worktree / file, kept / file, failed);
    if (failed) return fail("keep {}: {}", (worktree / file).string(), text::lower(failed.message()));
  }
  if (!files.empty()) bridge.logf("[code-agent] what git ignored in {} is now in {}", worktree.string(), kept.string());
  return {};
}

// False when the worktree stays, because something in it isn't committed.
bool removeOldWorktree(Bridge& bridge, const Context& context, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  std::error_code unreadable;
  bool isDelivered = run.build.phase.runID != 0 && run.state == RunState::done;  // the service has the result
  Result<> gone;
  if (!isDelivered && isWorktree(context, run, worktree)) {
    if (!isCommitted(*bridge.config(), context, run)) return false;
    gone = keepIgnoredWork(bridge, context, run);
  } else if (!isDelivered && !fs::is_empty(worktree, unreadable)) {
    return false;
  }
  if (gone) gone = removeWorktree(bridge, context, run);
  if (!gone) bridge.logf("[code-agent] {}", gone.error().text());
  return gone.has_value();
}

// Whether a run works there, or is about to: then its record doesn't name the worktree yet.
bool isInUse(const RunRegistry& runs, const fs::path& worktree) {
  auto name = worktree.filename().string();
  return runs.any([&](const RunRecord& run) {
    bool isItsOwn = run.worktreeDir == worktree || run.id == name || name.starts_with(threadPrefix(run.conversationID));
    return isItsOwn && (run.running() || run.containerLeft);
  });
}

// Clears the notes of runs that a killed process has left, and manifests that no run has any more.
void clearFile(const Context& context, const RunRegistry& runs, const fs::path& file) {
  auto worktree = fs::path(file).replace_extension();
  auto isItsOwn = [&](const RunRecord& run) { return run.worktreeDir == worktree || run.id == worktree.filename(); };
  if (file.extension() == manifestEnd && !isThere(worktree) && !runs.any(isItsOwn)) {
    orLog("forget a run", files::remove(file));
  }
  if (file.extension() != referenceNote) return;
  auto run = runs.get(file.stem());
  if (!run || !run->is(&RunRecord::running)) keepLostReferences(context, file);
}

// Forgets runs that ended more than two weeks ago, but for the last one in each worktree that is still there, and the
// last turn of each conversation: it names the branch on which the next one makes the worktree again.
void forgetOldRuns(const Context& context, RunRegistry& runs) {
  std::vector<RunRecord> last;
  for (const auto& record : runs.list()) {
    bool isThread = isThreadTurn(record);
    auto goesOn = [&](const RunRecord& later) {
      return isThread ? isSameThread(later, record) : later.worktreeDir == record.worktreeDir;
    };
    bool isLast = !record.isAsk() && std::ranges::none_of(last, goesOn);
    if (isLast) last.push_back(record);
    auto run = isOld(record) ? runs.get(record.id) : nullptr;
    if (!run || (isLast && (isThread || dirExists(record.worktreeDir)))) continue;
    auto held = run->lifecycle.take(context);
    if (held && isOld(run->record())) runs.remove(run->id);
  }
}

void handleDiscard(Bridge& bridge, RunRegistry& runs, http::Request& request, http::ResponseWriter& reply) {
  auto run = findRequestedRun(request, reply, runs, accountOf(*bridge.config()));
  if (!run) return;
  if (run->record().location != ThreadPlace::none) {
    return http::writeError(reply, 409,
                            "this turn belongs to a thread, and the thread's workspace is shared by every turn; "
                            "discard the thread instead");
  }
  (void)run->awaitStop(request.context);
  auto discarded = discardCodeAgentWorktree(bridge, request.context, runs, *run);
  if (!discarded) {
    return http::writeError(reply, discarded.error().is(stillRunning) ? 409 : 500, discarded.error().text());
  }
  runs.remove(run->id);
  http::writeJSON(reply, 200, json::object("discarded", true));
}

}  // namespace

Result<> discardCodeAgentWorktree(Bridge& bridge, const Context& context, const RunRegistry& runs, AgentRun& run) {
  auto held = TRY(run.lifecycle.take(context));
  auto record = run.record();
  if (record.location != ThreadPlace::none) return fail("the run's workspace belongs to its conversation");
  if (record.running()) return fail(stillRunning, "stop the run before discarding it");
  if (runs.isFolderBusy(record)) return fail(stillRunning, "another run is still at work on the branch");
  auto last = runs.lastIn(record.worktreeDir);
  if (!last || last->id == run.id) TRY(removeWorktree(bridge, context, record));
  forgetManifest(*bridge.config(), record);
  return {};
}

void removeUnused(Bridge& bridge, const Context& context, const RunRegistry& runs, const fs::path& worktree,
                  Duration age) {
  if (!isOwnWorktree(*bridge.config(), worktree) || !dirExists(worktree)) return;
  const bool isThreads = worktree.filename().string().starts_with("thread-");
  auto run = runs.lastIn(worktree);
  if (!run && hasManifest(worktree)) return;  // of a run that can't be read
  // Questions of a conversation leave no manifest, nor does a run that has just begun when the bridge is killed.
  if (!run) run = std::make_shared<AgentRun>(RunRecord{.finishedAt = changeTime(worktree), .worktreeDir = worktree});
  auto held = run->lifecycle.take(context);
  const auto record = run->record();
  const auto unused = Time::now() - record.finishedAt;
  if (!held || (isThreads && unused < std::min(timeOfPackages, age))) return;
  auto locked = isThreads ? lockThreads(context, *bridge.config()) : Result<Descriptor>();
  if (!locked || isInUse(runs, worktree)) return;
  bool isOver = isThreads ? unused > 2 * timeInSight : record.id.empty() || isOld(record, age);
  if (isOver && removeOldWorktree(bridge, context, record)) return;
  removePackages(bridge, context, record);
  removeSubmodules(bridge, context, record);
}

void removeOldWorktrees(Bridge& bridge, const Context& context, RunRegistry& runs, Duration age) {
  std::error_code unreadable;
  const fs::directory_iterator folder(worktreesFolder(*bridge.config()), unreadable);
  const std::vector<fs::path> paths(begin(folder), end(folder));
  for (const auto& path : paths) {
    if (context.ended()) return;
    auto name = path.filename().string();
    if (name.starts_with(removed)) deleteFolder(context, path);
    if (name.starts_with("run-") || name.starts_with("thread-")) removeUnused(bridge, context, runs, path, age);
  }
  forgetOldRuns(context, runs);
  for (const auto& path : paths) {
    if (fileExists(path)) clearFile(context, runs, path);
  }
}

void addDiscardRoute(Room& room, Bridge& bridge, RunRegistry& runs) {
  auto discard = [&](auto& request, auto& reply) { handleDiscard(bridge, runs, request, reply); };
  room.answer("POST", "/code-agent/discard", discard);
}

}  // namespace pelora::agents
