#include "agents/runs/run_changes.h"

#include "agents/access/agent_facts.h"
#include "agents/access/turn_folder.h"
#include "agents/repositories/branch_names.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/run_manifests.h"
#include "agents/worktrees/left_repositories.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/submodules.h"
#include "agents/worktrees/worktrees.h"
#include "base/product_settings.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

Result<> commitStaged(const Context& context, const GitFolder& worktree, std::string message) {
  // For an empty commit, git would look into submodules and start programs that an agent's settings name there.
  auto staged = gitRun(context, worktree, {"diff", "--cached", "--name-only"});
  TRY_IN("inspect staged code-agent changes", successOf(staged));
  if (staged.output.empty()) return {};
  const std::string name(product::agentName), address(product::agentAddress);
  std::erase(message, '\0');  // which git refuses
  auto committed = gitRun(context, worktree,
                          {"-c", "user.name=" + name, "-c", "user.email=" + address, "-c", "commit.gpgSign=false", "-c",
                           "gc.auto=0", "-c", "maintenance.auto=false", "commit", "--quiet", "--no-verify",
                           "--file=-"},  // an argument can't be as long as a task
                          {{"GIT_AUTHOR_NAME", name},
                           {"GIT_AUTHOR_EMAIL", address},
                           {"GIT_COMMITTER_NAME", name},
                           {"GIT_COMMITTER_EMAIL", address}},
                          message);
  TRY_IN("commit code-agent worktree", successOf(committed));
  return {};
}

// Agents and build commands check out earlier versions and stay there. Commits made on such a detached HEAD join the
// run's branch if they continue it, else they are kept under a reference of their own.
Result<> returnToBranch(const Context& context, const RunRecord& run, const Emit& emit) {
  const fs::path worktree = run.folder();
  const auto branch = "refs/heads/" + run.branch;
  auto stood = TRY(commitOf(context, worktree, branch));
  bool goesOn = stood.empty() || isAncestor(context, worktree, branch, "HEAD");
  if (!goesOn) {
    TRY(keepDetachedCommits(context, worktree));
    auto commit = TRY(commitOf(context, worktree, "HEAD"));
    if (emit && !isReferenced(context, run.workspace, commit)) {
      emit(fmt::format("{}The agent has made commits on no branch, too. To have them: git branch {}-kept {}\n",
                       gapAfterAgent(run), run.branch, commit));
    }
  }
  std::vector<std::string> checkout{"checkout", "--quiet", "--no-recurse-submodules", "--no-overwrite-ignore",
                                    run.branch, "--"};
  if (goesOn) checkout.insert(checkout.end() - 2, "-B");
  auto done = gitAnswer(uninterrupted(context), worktree, std::move(checkout));
  if (!done) return fail(unfinished, "the worktree has left branch {}: {}", run.branch, done.error().text());
  return {};
}

// Whether the agent has created the branch from the run's one. Else the user, who works in this checkout, too, has
// switched to another of theirs.
bool isNewBranchOf(const Config& config, const Context& context, const RunRecord& run, const std::string& branch) {
  auto before = readReferences(referenceNoteOf(config, run.id)).branches;
  if (before.empty() || before.contains(branch) || isProtectedBranch(branch)) return false;
  return isAncestor(context, run.workspace, "refs/heads/" + run.branch, "refs/heads/" + branch);
}

// Follows the agent to a branch that it has checked out. Fails when that is its base or a protected one, or none.
Result<> reconcileRunWorktreeBranch(Bridge& bridge, const Context& context, AgentRun& run, const Head& head) {
  auto record = run.record();
  const fs::path folder = record.folder();
  const auto& current = head.branch;
  if (current == record.branch) return {};
  if (current.empty()) return fail("no branch is checked out in {}", folder.string());
  bool isOwn = isOwnWorktree(*bridge.config(), folder);
  if (!isOwn && !isNewBranchOf(*bridge.config(), context, record, current)) {
    return fail("the local checkout is on branch {} now rather than {}; what isn't committed is left in {}",
                text::quote(current), text::quote(record.branch), folder.string());
  }
  if (current == record.baseBranch || isProtectedBranch(current)) {
    return fail("the code agent changed its isolated worktree to protected branch {}", text::quote(current));
  }
  record.branch = current;
  record.branchStart.clear();
  TRY_IN("persist reconciled code-agent branch", persistRunManifest(*bridge.config(), record));
  run.update([&](RunRecord& run) {
    run.branch = record.branch;
    run.branchStart.clear();
  });
  return {};
}

// Uncommitted changes of a submodule, as `git status -z` lists them: all of it where git can't tell. An agent may have
// written programs into its settings, so git reads the files and commits by way of a temporary repository without any.
std::string uncommittedIn(const Config& config, const Context& context, const fs::path& module) {
  constexpr Duration longest = 5min;  // an agent may have left a pipe where git looks for a file
  const std::string all("?? \0", 4);
  auto place = makeToolFolder(config);
  auto own = gitAnswer(context, module, {"rev-parse", "--absolute-git-dir"});
  auto objects = gitAnswer(context, module, {"rev-parse", "--git-path", "objects"});
  auto head = commitOf(context, module, "HEAD");
  if (!place || !own || !objects || !head) return all;
  const GitFolder folder{module, openFolder(context, place->path()).settings};
  std::error_code failed;
  fs::create_directory(place->path() / "refs", failed);
  fs::create_directory_symlink(fs::path(*own) / "info", place->path() / "info", failed);  // files to be ignored
  if (!files::replace(place->path() / "HEAD", *head + "\n")) return all;
  auto listed = gitRun(context.within(longest), folder,
                       {"status", "--porcelain", "-z", "--no-renames", "--untracked-files=normal"},
                       {{"GIT_DIR", place->path()},
                        {"GIT_WORK_TREE", module},
                        {"GIT_INDEX_FILE", fs::path(*own) / "index"},
                        {"GIT_OBJECT_DIRECTORY", module / *objects}});
  return listed.succeeded() ? listed.output : all;
}

Result<> reportChanges(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit,
                       const std::string& before) {
  auto record = run.record();
  const fs::path folder = record.folder();
  TRY(checkWorktree(*bridge.config(), context, record));
  auto head = TRY_IN("could not verify the code-agent worktree branch", headOf(context, folder));
  TRY(reconcileRunWorktreeBranch(bridge, context, run, head));
  record = run.record();
  auto range = fmt::format("{}...refs/heads/{}", baseOf(context, folder, record), record.branch);
  auto stat = gitAnswer(context, folder, {"diff", "--no-color", "--stat", range, "--"});
  auto names = gitRun(context, folder, {"diff", "--name-only", "-z", range, "--"});
  if (!names.succeeded()) names.output.clear();
  auto changed = listedNames(names.output);
  run.update([&](RunRecord& run) {
    if (stat) run.diffStat = *stat;
    run.files.assign(changed.begin(), changed.end());
  });
  record = run.record();
  bool isAsBefore =
      record.diffStat.empty() ||
      (!before.empty() && commitOf(context, folder, "refs/heads/" + record.branch).value_or("") == before);
  const auto left = leftInSubmodules(*bridge.config(), context, record);
  const bool isOwn = isOwnWorktree(*bridge.config(), folder);
  const auto stash = isOwn ? commitOf(context, folder, "refs/worktree/stash").value_or("") : "";
  if (isAsBefore && !head.isInRebase && left.empty() && stash.empty()) return {};
  emit(fmt::format("{}Proposed changes on branch {}:\n", gapAfterAgent(record), record.branch));
  emit(record.diffStat.empty() ? "(no committed changes; working-tree edits remain on the branch)\n"
                               : record.diffStat + "\n");
  if (!left.empty()) {
    emit(fmt::format("\nNot on the branch, as nobody has committed it in its submodule{}:\n{}",
                     isOwn ? " (a discard would delete it)" : "", left));
  }
  if (!stash.empty()) {
    emit(
        fmt::format("\nNot on the branch, as the agent has left it in a stash. To have it back, run this in {}:\n"
                    "git stash apply {}\n",
                    folder.string(), stash));
  }
  const auto others = isOwn ? gitRun(context, folder, {"ls-files", "--others", "--exclude-standard"}).output : "";
  if (!others.empty())
    emit("\nNot on the branch, as your checkout ignores them or tools make them:\n" + tailLines(others, 20) + "\n");
  if (head.isInRebase) {
    emit(fmt::format("\nA rebase of the branch is under way in {}. What that has changed isn't on it yet.\n",
                     folder.string()));
  }
  emit("\nReview the branch and open a pull request to promote it. The agent does not push or merge.\n");
  return {};
}

}  // namespace

std::string leftInSubmodules(const Config& config, const Context& context, const RunRecord& run) {
  const fs::path folder = run.folder();
  const bool isOwn = isOwnWorktree(config, folder);
  const auto checkout = isOwn ? folder : checkoutOf(context, folder);
  std::string left;
  for (const auto& module : submodulesIn(context, checkout)) {
    const auto changes = uncommittedIn(config, context, checkout / module);
    for (auto change : listedNames(changes)) {
      const auto file = module / change.substr(std::min(change.size(), std::size_t(3)));
      const auto changed = isOwn ? Time() : changeTime(checkout / file);
      bool isOlder = changed && changed < run.startedAt;
      if (!isOlder) left += fmt::format("{} {}\n", change.substr(0, 2), file.string());
    }
  }
  return left;
}

// In the user's checkout, their branch, merges and earlier files stay as they are.
Result<bool> commitWorktree(Bridge& bridge, const Context& context, AgentRun& run, const std::string& message,
                            Workers workers, const Emit& emit) {
  const auto record = run.record();
  const auto config = bridge.config();
  TRY(checkWorktree(*config, context, record));
  const bool isOwn = isOwnWorktree(*config, record.folder());
  const fs::path folder = isOwn ? fs::path(record.folder()) : checkoutOf(context, record.folder());
  bool mayHaveSandbox = factsOf(record.cli).guard != Guard::questions || record.isInContainer();
  if (isOwn && mayHaveSandbox) {
    disarmRepositories(context, folder, projectFolderOf(context, record), record.isInContainer());
  }
  auto left = TRY_IN("inspect code-agent worktree", readLeftFiles(context, folder));
  if (isOwn && left.head.branch.empty()) {
    TRY(returnToBranch(context, record, emit));
    left = TRY_IN("inspect code-agent worktree", readLeftFiles(context, folder));
  }
  TRY(reconcileRunWorktreeBranch(bridge, context, run, left.head));
  if (left.head.isInRebase) return false;
  if (isOwn ? left.hasConflicts : isMerging(left)) {
    return fail(unfinished, "a merge is under way in {}; what the agent has changed there isn't committed",
                folder.string());
  }
  auto staged = isOwn ? stageInWorktree(context, run.record(), left, workers)
                      : stageInCheckout(context, run.record(), left, readReferences(referenceNoteOf(*config, run.id)));
  TRY(commitStaged(context, left.folder, message));  // what could be staged, if not all
  TRY_IN("stage code-agent worktree", staged);
  return true;
}

Result<> finalizeDiff(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit,
                      const std::string& before) {
  auto told = reportChanges(bridge, context, run, emit, before);
  keepLostReferences(context, referenceNoteOf(*bridge.config(), run.id), emit);
  return told;
}

Result<> collectChanges(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit,
                        const std::string& before) {
  auto committed = commitWorktree(bridge, context, run, "code-agent: " + run.record().task, Workers::agent, emit);
  auto told = finalizeDiff(bridge, context, run, emit, before);
  if (committed) return told;
  if (told || committed.error().text() == told.error().text()) return fail(committed.error());
  return fail("{}\n{}", committed.error().text(), told.error().text());
}

}  // namespace pelora::agents
