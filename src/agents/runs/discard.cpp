#include "agents/runs/discard.h"

#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/run_manifests.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/submodules.h"
#include "agents/worktrees/worktrees.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/replies.h"

namespace pelora::agents {

namespace {

constexpr std::string_view removed = ".removed-";  // begins the names of folders that are being deleted

struct DiscardReply {
  bool discarded = true;
  void members(auto&& json) { json("discarded", discarded); }
};

// Never what a link leads to: an agent may have left one in the place of its folder. What is left when the context ends
// goes after the next start.
void deleteAll(const Context& context, const fs::path& path) {
  std::error_code failed;
  if (fs::is_directory(fs::symlink_status(path, failed))) {
    fs::permissions(path, fs::perms::owner_all, fs::perm_options::add, failed);  // tools make some read-only
    for (fs::directory_iterator entry(path, failed), end; entry != end; entry.increment(failed)) {
      if (context.ended()) return;
      deleteAll(context, entry->path());
    }
  }
  fs::remove(path, failed);
}

void deleteFolder(const Context& context, const fs::path& folder) {
  deleteAll(context, folder);
  std::error_code failed;
  if (!context.ended()) fs::remove_all(folder, failed);  // what lies too deep to have a path
}

// The folder of 50,000 files takes seconds to delete, so it only loses its name here.
Result<> removeWorktree(Bridge& bridge, const Context& context, const RunRecord& run) {
  const fs::path worktree = run.worktreeDir;
  if (!isOwnWorktree(*bridge.config(), worktree)) return {};  // none, or somebody else's
  bool isLinked = isWorktree(context, run, worktree);
  if (isLinked) {
    TRY(keepDetachedCommits(context, worktree));
    TRY(keepSubmoduleCommits(context, run, worktree));
  }
  auto rest = worktreesFolder(*bridge.config()) / fmt::format("{}{}", removed, randomHex(8));
  std::error_code failed;
  fs::rename(worktree, rest, failed);
  if (failed && failed != std::errc::no_such_file_or_directory) {
    return fail("remove {}: {}", worktree.string(), text::lower(failed.message()));
  }
  deleteWorktree(context.detached(), isLinked ? rest : fs::path(run.workspace), worktree);
  forgetManifest(worktree);
  (void)bridge.tasks().start("delete worktree", [rest](const Context& context) { deleteFolder(context, rest); });
  return {};
}

bool isUsed(const RunRegistry& runs, const RunRecord& run) {
  return runs.any([&](const RunRecord& other) {
    bool isShared = !run.worktreeDir.empty() && other.worktreeDir == run.worktreeDir;
    return other.running() && (isShared || other.id == run.id);
  });
}

bool isKnown(const RunRegistry& runs, const fs::path& worktree) {
  return runs.any([&](const RunRecord& run) { return run.id == worktree.filename() || run.worktreeDir == worktree; });
}

// Whether nothing would be lost with the worktree.
bool isCommitted(const Context& context, const RunRecord& run) {
  if (isWorktree(context, run, run.worktreeDir)) {
    auto changes = uncommittedChanges(context, run.worktreeDir);
    return changes && changes->empty() && !hasSubmodules(context, run.worktreeDir);
  }
  std::error_code unreadable;
  return fs::is_empty(run.worktreeDir, unreadable) && !unreadable;
}

// What belonged to a run that a killed process has left, or to a worktree that somebody has deleted by hand.
void clearFile(const Context& context, const RunRegistry& runs, const fs::path& file) {
  auto worktree = fs::path(file).replace_extension();
  if (file.extension() == ".json" && !fs::exists(worktree)) forgetManifest(worktree);
  bool isLeft = file.extension() == referenceNote && !isUsed(runs, {.id = file.stem()});
  if (isLeft) (void)keepLostReferences(context, file);
}

void handleDiscard(Bridge& bridge, RunRegistry& runs, http::Request& request, http::ResponseWriter& reply) {
  auto run = findRequestedRun(request, reply, runs);
  if (!run) return;
  if (!text::isBlank(run->record().location)) {
    return http::writeError(reply, 409,
                            "this turn belongs to a thread, and the thread's workspace is shared by every turn; "
                            "discard the thread instead");
  }
  auto discarded = discardCodeAgentWorktree(bridge, request.context, runs, *run);
  if (!discarded) {
    return http::writeError(reply, discarded.error().is(stillRunning) ? 409 : 500, discarded.error().text());
  }
  runs.remove(run->id);
  http::writeJSON(reply, 200, DiscardReply{});
}

}  // namespace

Result<> discardCodeAgentWorktree(Bridge& bridge, const Context& context, const RunRegistry& runs, AgentRun& run) {
  auto held = TRY(run.lifecycle.take(context));
  auto record = run.record();
  if (!text::isBlank(record.location)) return fail("the run's workspace belongs to its conversation");
  if (isUsed(runs, record)) return fail(stillRunning, "stop the run before discarding it");
  return removeWorktree(bridge, context, record);
}

void removeOldWorktrees(Bridge& bridge, const Context& context, RunRegistry& runs) {
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(worktreesFolder(*bridge.config()), unreadable)) {
    if (context.ended()) return;
    const auto& worktree = entry.path();
    auto name = worktree.filename().string();
    if (name.starts_with(removed)) deleteFolder(context, worktree);
    if (entry.is_regular_file(unreadable)) clearFile(context, runs, worktree);
    if (!name.starts_with("run-") || !entry.is_directory(unreadable) || isKnown(runs, worktree)) continue;
    auto run = readManifest(worktree);
    if (run && !isOld(*run)) continue;
    auto record = run.value_or(RunRecord{.worktreeDir = worktree});
    if (isCommitted(context, record)) {
      if (auto gone = removeWorktree(bridge, context, record); !gone)
        bridge.logf("[code-agent] {}", gone.error().text());
    } else if (run) {
      runs.put(std::make_shared<AgentRun>(std::move(*run)));
    }
  }
}

void addDiscardRoute(Room& room, Bridge& bridge, RunRegistry& runs) {
  auto discard = [&](auto& request, auto& reply) { handleDiscard(bridge, runs, request, reply); };
  room.answer("/code-agent/discard", http::only("POST", discard));
}

}  // namespace pelora::agents
