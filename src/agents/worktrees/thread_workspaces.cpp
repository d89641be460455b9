#include "agents/worktrees/thread_workspaces.h"

#include "agents/repositories/git_command.h"
#include "agents/repositories/revisions.h"
#include "agents/worktrees/lost_references.h"
#include "base/crypto.h"
#include "base/paths.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// One for each conversation and repository. Different accounts may have conversations with the same number.
fs::path threadWorkspaceDir(const Config& config, const RunRecord& run) {
  std::error_code unknown;
  auto path = fs::absolute(run.workspace, unknown).lexically_normal().string();
  if (path.size() > 1 && path.ends_with('/')) path.pop_back();
  const auto& [service, tenantID, userID] = run.account;
  auto owner = std::to_string(tenantID) + '\0' + service + '\0' + std::to_string(userID);
  auto digest = toHex(sha256(owner + '\0' + text::lower(path)));
  return worktreesFolder(config) / (threadPrefix(run.conversationID) + digest.substr(0, 8));
}

// Overwrites no file, not even an ignored one. Submodules follow in the user's checkout, if their settings say so.
Result<> switchBranch(const Context& context, const fs::path& folder, std::vector<std::string> branch) {
  branch.insert(branch.begin(), {"switch", "--quiet", "--no-guess", "--no-overwrite-ignore"});
  TRY(gitAnswer(uninterrupted(context), folder, std::move(branch)));
  return {};
}

// Git allows a branch in one worktree only. An earlier turn may have left it in another one: the user has moved the
// project, opened it by another path, or switched to the checkout. A worktree with uncommitted changes keeps the
// branch, and the error names it.
void releaseBranch(const Config& config, const Context& context, const RunRecord& run) {
  const auto worktree = folderOfBranch(config, context, run);
  bool isThreads =
      isOwnWorktree(config, worktree) && worktree.filename().string().starts_with(threadPrefix(run.conversationID));
  if (!isThreads || !isWorktree(context, run, worktree) || uncommittedChanges(context, worktree) != "") return;
  orLog(context, "git switch", switchBranch(context, worktree, {"--no-recurse-submodules", "--detach"}));
}

Result<fs::path> setupLocalCheckout(const Config& config, const Context& context, const RunRecord& run) {
  const fs::path checkout = run.workspace;
  if (branchInRebase(context, checkout) == run.branch) return checkout;
  auto changes = TRY_IN("could not inspect the local checkout", uncommittedChanges(context, checkout, true));
  if (!changes.empty()) {
    return fail("the local checkout has uncommitted changes; commit or stash them in {} before starting the agent",
                checkout.string());
  }
  auto current = TRY_IN("could not inspect the local checkout branch", gitCurrentBranch(context, checkout));
  if (current == run.branch) return checkout;
  auto branch = text::quote(run.branch);
  if (TRY(hasBranch(context, run))) {
    releaseBranch(config, context, run);
    TRY_IN("could not switch the local checkout to " + branch, switchBranch(context, checkout, {run.branch}));
    return checkout;
  }
  auto start = TRY(startPointOf(context, run));
  TRY_IN("could not create local branch " + branch,
         switchBranch(context, checkout, {"--no-track", "--create", run.branch, start}));
  return checkout;
}

Result<> restoreThreadBranch(const Config& config, const Context& context, const RunRecord& run,
                             const fs::path& worktree) {
  auto current =
      TRY_IN("could not verify the thread worktree branch", gitAnswer(context, worktree, {"branch", "--show-current"}));
  if (current == run.branch || branchInRebase(context, worktree) == run.branch) return {};
  auto changes = TRY_IN("could not inspect the thread worktree", uncommittedChanges(context, worktree));
  if (!changes.empty()) {
    return fail(
        "the thread worktree is on branch {} rather than {} and has uncommitted changes; commit or discard them in {} "
        "to continue",
        text::quote(current), text::quote(run.branch), worktree.string());
  }
  TRY(keepDetachedCommits(context, worktree));
  // A branch that the user has renamed, or deleted after a merge, begins again at the current commit.
  std::vector<std::string> branch{"--no-recurse-submodules"};
  if (!TRY(hasBranch(context, run))) branch.push_back("--create");
  branch.push_back(run.branch);
  releaseBranch(config, context, run);
  TRY_IN("could not return the thread worktree to " + text::quote(run.branch),
         switchBranch(context, worktree, std::move(branch)));
  return {};
}

// Tells of the conversation's other worktrees whose repository is gone, as when it was cloned anew in another folder.
void tellEarlierFiles(const RunRecord& run, const fs::path& worktree, const ReportProgress& report) {
  std::error_code unreadable;
  for (const auto& entry : fs::directory_iterator(worktree.parent_path(), unreadable)) {
    const auto& other = entry.path();
    if (other == worktree || !other.filename().string().starts_with(threadPrefix(run.conversationID))) continue;
    auto repository = gitFolderOf(other);
    bool isGone = repository && !fs::exists(*repository, unreadable);
    if (isGone && report) report(fmt::format("Earlier files of this conversation are in {}", other.string()));
  }
}

Result<> makeThreadWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const fs::path& worktree,
                            const ReportProgress& report) {
  if (!TRY(hasBranch(context, run))) {
    tellEarlierFiles(run, worktree, report);
    return makeWorktree(bridge, context, run, worktree, report, TRY(startPointOf(context, run)));
  }
  releaseBranch(*bridge.config(), context, run);
  return makeWorktree(bridge, context, run, worktree, report);
}

Result<fs::path> setupThreadWorktree(Bridge& bridge, const Context& context, const RunRecord& run,
                                     const ReportProgress& report) {
  auto lock = TRY(lockThreads(context, *bridge.config()));  // two turns may begin at once
  auto worktree = threadWorkspaceDir(*bridge.config(), run);
  // Without an index, the bridge was killed before the files came.
  auto isWhole = [&] { return fileExists(gitFolderOf(worktree).value_or("") / "index"); };
  bool isThere = (isWorktree(context, run, worktree) && isWhole()) ||
                 TRY(reviveWorktree(bridge, context, run, worktree, report));
  TRY(isThere ? restoreThreadBranch(*bridge.config(), context, run, worktree)
              : makeThreadWorktree(bridge, context, run, worktree, report));
  return worktree;
}

}  // namespace

std::string threadPrefix(std::uint64_t conversationID) { return fmt::format("thread-{}-", conversationID); }

Result<Descriptor> lockThreads(const Context& context, const Config& config) {
  return files::lock(context, worktreesFolder(config) / ".threads.lock");
}

bool isThreadTurn(const RunRecord& run) {
  return run.location != ThreadPlace::none && run.conversationID != 0 && !run.isInContainer();
}

bool worksInCheckout(const RunRecord& run) { return isThreadTurn(run) && run.location == ThreadPlace::checkout; }

bool isSameThread(const RunRecord& a, const RunRecord& b) {
  return isThreadTurn(a) && isThreadTurn(b) && a.conversationID == b.conversationID && a.account == b.account &&
         a.location == b.location && sameWorkspacePath(a.workspace, b.workspace);
}

Result<fs::path> setupThreadWorkspace(Bridge& bridge, const Context& context, const RunRecord& run,
                                      const ReportProgress& report) {
  TRY(checkBranchName(context, run.workspace, run.branch));
  TRY_IN("create worktrees dir", files::makeFolders(worktreesFolder(*bridge.config()), 0755));
  auto folder = TRY(worksInCheckout(run) ? setupLocalCheckout(*bridge.config(), context, run)
                                         : setupThreadWorktree(bridge, context, run, report));
  noteReferences(*bridge.config(), context, run);
  return folder;
}

}  // namespace pelora::agents
