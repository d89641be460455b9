#include "agents/runs/run_preparation.h"

#include "agents/repositories/branch_names.h"
#include "agents/repositories/git_command.h"
#include "agents/runs/run_manifests.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

Result<> installDependencies(const Context& context, const RunRecord& run, const TellProgress& tell) {
  auto installed = prepareWorktreeDependencies(context, run.workspace, run.worktreeDir);
  if (installed.command.empty()) return {};
  tell("Preparing branch-matched dependencies with " + installed.command);
  if (installed.ok) return {};
  return fail("prepare branch-matched dependencies: {}", text::trim(installed.output));
}

Result<> prepareWorktree(Bridge& bridge, const Context& context, AgentRun& agentRun, const TellProgress& tell) {
  auto run = agentRun.record();
  if (!run.worktreeDir.empty()) {
    tell(fmt::format("Continuing isolated worktree on branch {}", run.branch));
    return {};
  }
  bool isThread = isThreadTurn(run) && !run.isInContainer();
  tell(isThread ? fmt::format("Preparing the thread workspace on branch {}", run.branch)
                : fmt::format("Creating isolated worktree on branch {} off {}", run.branch, run.baseBranch));
  // Both take their time in a large repository.
  bool needsOwn = false, borrows = !run.isInContainer() && !(isThread && run.location == "checkout");
  Tasks beside(context);
  auto compare = [&](const Context& own) {
    needsOwn = dependencyManifestsDifferFromBase(own, run.workspace, run.baseBranch);
  };
  if (borrows) TRY(beside.start("dependencies", compare));
  run.worktreeDir = TRY(isThread ? setupThreadWorkspace(bridge, context, run) : setupWorktree(bridge, context, run));
  agentRun.update([&](RunRecord& record) { record.worktreeDir = run.worktreeDir; });
  if (!beside.finish(context)) return fail(context.cause());
  return needsOwn ? installDependencies(context, run, tell) : Result<>();
}

}  // namespace

Result<> prepareRun(Bridge& bridge, const Context& context, AgentRun& run, const TellProgress& tell) {
  TRY(findBaseBranch(context, run));
  auto branch = run.record().branch;
  if (isProtectedBranch(branch)) return fail("refusing to operate on protected branch {}", text::quote(branch));
  TRY(prepareWorktree(bridge, context, run, tell));
  (void)persistRunManifest(*bridge.config(), run.record());  // the run can do without until it ends
  return {};
}

Result<> findBaseBranch(const Context& context, AgentRun& run) {
  auto record = run.record();
  if (!text::isBlank(record.baseBranch)) return {};
  auto base = TRY_IN("not a git repository (or detached HEAD)", gitCurrentBranch(context, record.workspace));
  run.update([&](RunRecord& record) { record.baseBranch = base; });
  return {};
}

}  // namespace pelora::agents
