#include "agents/runs/run_preparation.h"

#include "agents/repositories/branch_names.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/git_settings.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/run_manifests.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/paths.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// All branches on which agents have worked are noted in the repository's settings. That outlives them: once such a
// branch is deleted here, its remote still has it.
constexpr auto agentsBranches = "pelora.agentbranch";

void noteAgentsBranch(const Context& context, const RunRecord& run) {
  orLog(context, "git config",
        changeSettings(context, run.workspace,
                       {"--fixed-value", "--replace-all", agentsBranches, run.branch, run.branch}));
}

// Whether what a branch begins with may be an agent's word. Of a commit or a tag that can't be told.
bool mayBeOfAgent(const Context& context, const fs::path& repository, const std::string& base) {
  constexpr std::string_view remote = "origin/";
  auto name = base.starts_with(remote) ? base.substr(remote.size()) : base;
  return gitRun(context, repository, {"config", "--fixed-value", "--get", agentsBranches, name}).succeeded() ||
         !resolveStartPoint(context, repository, name);
}

// What builds need in a worktree beside its files.
struct Packages {
  PackageFolders users;  // those that the checkout has
  bool areOld = false;  // the branch asks for others
};

// `start` is what the worktree begins with. In a container the agent installs what it needs.
Packages packagesFor(const Context& context, const RunRecord& run, const std::string& start) {
  if (run.isInContainer() || worksInCheckout(run)) return {};
  return {ignoredDepsOf(context, run.workspace), dependencyManifestsDifferFromBase(context, run.workspace, start)};
}

Result<> installDependencies(const Context& context, const RunRecord& run, const TellProgress& tell) {
  // An installation runs whatever the branch says. Where that may be an agent's word, the agent at work installs what
  // it needs, by the rules that it works under. A build has the project's commands run in any case.
  bool isOfAgent =
      mayBeOfAgent(context, run.workspace, run.branch) || mayBeOfAgent(context, run.workspace, run.baseBranch);
  if (!run.isBuild() && isOfAgent) {
    tell("An agent may have worked on this branch, so its packages aren't installed beforehand");
    return {};
  }
  auto command = installCommandFor(context, run.workspace, run.worktreeDir);
  if (command.line.empty()) return {};
  tell("Preparing branch-matched dependencies with " + (run.isBuild() ? text::quote(command.line) : command.line));
  auto installed = runShellCommand(context, command.folder, command.line);
  if (installed.ok) return {};
  return fail("prepare branch-matched dependencies: {}", text::trim(tailLines(installed.output, 80)));
}

Result<> bringPackages(const Context& context, const RunRecord& run, const Packages& packages,
                       const TellProgress& tell) {
  auto missing = copyIgnoredDeps(context, packages.users, run.worktreeDir);
  if (context.ended()) return fail(context.cause());
  if (!missing.empty()) {
    std::vector<std::string> names(missing.begin(), missing.end());
    tell(fmt::format("The disk is nearly full, so there are no packages in the worktree: {} wasn't copied",
                     text::join(names, ", ")));
  }
  return packages.areOld ? installDependencies(context, run, tell) : Result<>();
}

// The worktree has gone since the run's last turn. Its branch stays as it is.
Result<> restoreWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const TellProgress& tell) {
  TRY(validateWorkspace(run.workspace));
  tell(fmt::format("The worktree is gone. Making it again on branch {}", run.branch));
  const fs::path worktree = run.worktreeDir;
  if (TRY(reviveWorktree(bridge, context, run, worktree))) return {};
  if (TRY(hasBranch(context, run))) return makeWorktree(bridge, context, run, worktree);
  return fail("the run's worktree is gone, and so is its branch {}", text::quote(run.branch));
}

Result<> continueWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const TellProgress& tell) {
  bool isOwn = isOwnWorktree(*bridge.config(), run.worktreeDir);
  if (!isOwn) TRY(validateWorkspace(run.worktreeDir));
  noteReferences(*bridge.config(), context, run);
  if (isOwn && !isWorktree(context, run, run.worktreeDir)) {
    TRY(restoreWorktree(bridge, context, run, tell));
  } else {
    tell(run.isBuild() ? fmt::format("Resuming on the existing worktree (branch {})", run.branch)
                       : fmt::format("Continuing isolated worktree on branch {}", run.branch));
  }
  if (!isOwn) return {};
  return bringPackages(context, run, packagesFor(context, run, run.branch), tell);  // they go with each end
}

// How many files the user has changed, or added, since their last commit.
std::ptrdiff_t changesOfTheUser(const Context& context, const fs::path& workspace) {
  auto changes = uncommittedChanges(context, workspace).value_or("");
  return changes.empty() ? 0 : 1 + std::count(changes.begin(), changes.end(), '\n');
}

Result<> makeWorkspace(Bridge& bridge, const Context& context, AgentRun& agentRun, const TellProgress& tell) {
  auto run = agentRun.record();
  bool isThread = isThreadTurn(run);
  tell(isThread ? fmt::format("Preparing the thread workspace on branch {}", run.branch)
                : fmt::format("Creating isolated worktree on branch {} off {}", run.branch, run.baseBranch));
  catchUp(context, run);
  const bool isKnown = TRY(hasBranch(context, run)), goesOn = isKnown && !isThread;
  if (goesOn) tell(fmt::format("Going on from the commits that branch {} has", run.branch));
  const bool isNew = !isThread || (!isKnown && !worksInCheckout(run));  // the worktree
  // All of these take their time in a large repository.
  Packages packages;
  std::ptrdiff_t missing = 0;
  Tasks beside(context);
  TRY(beside.start("packages", [&](const Context& own) {
    auto start = goesOn ? "refs/heads/" + run.branch : beginningOf(own, run).value_or(baseOf(own, run.workspace, run));
    packages = packagesFor(own, run, start);
  }));
  auto count = [&](const Context& own) { missing = changesOfTheUser(own, run.workspace); };
  if (isNew) TRY(beside.start("uncommitted changes", count));
  run.worktreeDir = TRY(isThread ? setupThreadWorkspace(bridge, context, run) : setupWorktree(bridge, context, run));
  agentRun.update([&](RunRecord& record) { record.worktreeDir = run.worktreeDir; });
  if (!beside.finish(context)) return fail(context.cause());
  if (missing > 0) {
    tell(fmt::format("Your uncommitted changes ({} file{}) aren't in it", missing, missing == 1 ? "" : "s"));
  }
  bool isOwn = isOwnWorktree(*bridge.config(), run.worktreeDir);
  if (isOwn && fileExists(fs::path(run.worktreeDir) / ".gitmodules")) {
    tell("Submodules aren't checked out in the worktree");
  }
  return bringPackages(context, run, packages, tell);
}

}  // namespace

Result<> copyPackages(const Context& context, const RunRecord& run, const TellProgress& tell) {
  return worksInCheckout(run) ? Result<>() : bringPackages(context, run, {ignoredDepsOf(context, run.workspace)}, tell);
}

Result<> prepareRun(Bridge& bridge, const Context& context, AgentRun& run, const TellProgress& tell) {
  TRY(findBaseBranch(context, run));
  auto record = run.record();
  auto checkout = checkoutOf(context, record.workspace);
  bool isUsers = !sameWorkspacePath(checkout.parent_path(), worktreesFolder(*bridge.config()));
  if (isUsers) orLog(context, "git config", noteCheckout(context, checkout));
  if (isProtectedBranch(record.branch)) {
    return fail("refusing to operate on protected branch {}", text::quote(record.branch));
  }
  TRY(record.worktreeDir.empty() ? makeWorkspace(bridge, context, run, tell)
                                 : continueWorktree(bridge, context, record, tell));
  auto start = commitOf(context, record.workspace, "refs/heads/" + record.branch).value_or("");
  run.update([&](RunRecord& run) { run.branchStart = start; });
  if (!record.isAsk()) noteAgentsBranch(context, record);
  orLog(run.id, persistRunManifest(*bridge.config(), run.record()));  // it can do without until it ends
  return {};
}

Result<> findBaseBranch(const Context& context, AgentRun& run) {
  auto record = run.record();
  const fs::path repository = record.workspace;
  if (text::isBlank(record.baseBranch)) {
    record.baseBranch = TRY_IN("not a git repository (or detached HEAD)", gitCurrentBranch(context, repository));
  }
  if (record.startCommit.empty()) {
    auto base = baseRevision(context, repository, record.baseBranch);
    record.startCommit = commitOf(context, repository, base).value_or("");
  }
  run.update([&](RunRecord& run) {
    run.baseBranch = record.baseBranch;
    run.startCommit = record.startCommit;
  });
  return {};
}

}  // namespace pelora::agents
