#include "agents/runs/run_changes.h"

#include "agents/managed/git_command.h"
#include "agents/runs/branch_names.h"
#include "agents/runs/dependencies.h"
#include "agents/runs/revisions.h"
#include "agents/runs/run_manifests.h"
#include "agents/runs/worktrees.h"
#include "base/product_settings.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

bool isOwnWorktree(Bridge& bridge, const fs::path& folder) {
  return folder.parent_path() == worktreesFolder(*bridge.config());
}

Result<> updateIndex(const Context& context, const fs::path& worktree, std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), "update-index");
  TRY(gitAnswer(context, worktree, std::move(arguments)));
  return {};
}

// Whether the user has it so, or the agent has made it known as one.
bool isSubmodule(const Context& context, const RunRecord& run, const fs::path& worktree, const fs::path& repository) {
  auto base = baseRevision(context, worktree, run.baseBranch);
  if (gitAnswer(context, worktree, {"ls-tree", base, "--", repository}).value_or("").starts_with("160000")) return true;
  auto modules = files::read(worktree / ".gitmodules").value_or("");
  auto lines = text::split(modules, "\n");
  return std::any_of(lines.begin(), lines.end(),
                     [&](auto line) { return text::onOneLine(line) == "path = " + repository.string(); });
}

// Of a repository within the worktree, as project generators make one, git would note the last commit's number and
// none of the files. It looks for those once it knows one there, even one that doesn't exist.
Result<> adoptRepository(const Context& context, const fs::path& worktree, const fs::path& repository) {
  if (gitRun(context, worktree, {"check-ignore", "--quiet", "--", repository}).succeeded()) return {};
  TRY(updateIndex(context, worktree, {"--force-remove", "--", repository}));
  auto empty = TRY(gitAnswer(context, worktree, {"hash-object", "/dev/null"}));
  auto file = fmt::format("100644,{},{}/.pelora-agent", empty, repository.string());
  return updateIndex(context, worktree, {"--add", "--cacheinfo", std::move(file)});
}

// As much as can be staged. Submodules are asked for their commit only: more
// would run what they name in their settings.
Result<> stageChanges(const Context& context, const RunRecord& run, const fs::path& worktree) {
  std::vector<std::string> add{"add", "--all", "--ignore-errors", "--", ":/"};
  Result<> staged;
  auto note = [&](Result<> step) {
    if (staged) staged = std::move(step);
  };
  for (const auto& repository : repositoriesIn(worktree)) {
    bool isModule = isSubmodule(context, run, worktree, repository);
    if (isModule) add.push_back(":(exclude,literal)" + repository.string());
    note(isModule ? updateIndex(context, worktree, {"--add", "--", repository})
                  : adoptRepository(context, worktree, repository));
  }
  auto added = gitAnswer(context, worktree, std::move(add));
  if (!added) note(fail(added.error()));
  return staged;
}

// An agent that is stopped within a git command leaves the lock of its index. The user, who may be at work there too,
// holds one for a moment only.
bool dropLock(const Context& context, const fs::path& worktree) {
  auto named = gitAnswer(context, worktree, {"rev-parse", "--git-path", "index.lock"});
  if (!named) return false;
  std::error_code none;
  auto made = fs::last_write_time(worktree / *named, none);
  if (none) return false;
  return context.sleep(made + 1s - fs::file_time_type::clock::now()) && files::remove(worktree / *named);
}

Result<> commitStaged(const Context& context, const fs::path& worktree, std::string message) {
  auto staged = TRY_IN("inspect staged code-agent changes",
                       gitAnswer(context, worktree, {"diff", "--cached", "--name-only", "--ignore-submodules=dirty"}));
  if (staged.empty()) return {};
  const std::string name(product::agentName), address(product::agentAddress);
  std::erase(message, '\0');  // which git refuses
  TRY_IN("commit code-agent worktree",
         gitAnswer(context, worktree,
                   {"-c", "user.name=" + name, "-c", "user.email=" + address, "-c", "commit.gpgSign=false", "commit",
                    "--file=-", "--no-verify"},  // an argument can't be as long as a task
                   {{"GIT_AUTHOR_NAME", name},
                    {"GIT_AUTHOR_EMAIL", address},
                    {"GIT_COMMITTER_NAME", name},
                    {"GIT_COMMITTER_EMAIL", address}},
                   message));
  return {};
}

}  // namespace

fs::path workFolderOf(const RunRecord& run) { return run.worktreeDir.empty() ? run.workspace : run.worktreeDir; }

Result<> reconcileRunWorktreeBranch(Bridge& bridge, const Context& context, AgentRun& run) {
  auto record = run.record();
  auto folder = workFolderOf(record);
  if (isOwnWorktree(bridge, folder) && !isWorktree(context, record, folder)) {
    return fail("the code agent cut its worktree off from the repository; its files are in {}", folder.string());
  }
  auto current = TRY_IN("could not verify the code-agent worktree branch", gitCurrentBranch(context, folder));
  if (current == record.branch) return {};
  if (current == record.baseBranch || isProtectedBranch(current)) {
    return fail("the code agent changed its isolated worktree to protected branch {}", text::quote(current));
  }
  run.update([&](RunRecord& run) { run.branch = current; });
  auto saved = persistRunManifest(*bridge.config(), run.record());
  if (saved) return {};
  run.update([&](RunRecord& run) { run.branch = record.branch; });
  return fail(saved.error().in("persist reconciled code-agent branch"));
}

Result<> commitWorktree(Bridge& bridge, const Context& context, AgentRun& run, const std::string& message) {
  TRY(reconcileRunWorktreeBranch(bridge, context, run));
  auto record = run.record();
  auto folder = workFolderOf(record);
  auto staged = stageChanges(context, record, folder);
  if (!staged && isOwnWorktree(bridge, folder) && dropLock(context, folder)) {
    staged = stageChanges(context, record, folder);
  }
  TRY(commitStaged(context, folder, message));  // what could be staged, if not all
  TRY_IN("stage code-agent worktree", staged);
  return {};
}

Result<> finalizeDiff(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit) {
  TRY(reconcileRunWorktreeBranch(bridge, context, run));
  auto record = run.record();
  auto folder = workFolderOf(record);
  auto range = baseRevision(context, folder, record.baseBranch) + "...HEAD";
  auto stat = gitAnswer(context, folder, {"-c", "core.quotePath=false", "diff", "--no-color", "--stat", range, "--"});
  auto names = gitRun(context, folder, {"diff", "--name-only", "-z", range, "--"});
  std::vector<std::string> changed;
  for (auto name : text::split(names.output, std::string_view("\0", 1))) {
    if (names.succeeded() && !name.empty()) changed.emplace_back(name);
  }
  run.update([&](RunRecord& run) {
    if (stat) run.diffStat = *stat;
    run.files = std::move(changed);
  });
  record = run.record();
  emit(fmt::format("\nProposed changes on branch {}:\n", record.branch));
  emit(record.diffStat.empty() ? "(no committed changes; working-tree edits remain on the branch)\n"
                               : record.diffStat + "\n");
  emit("\nReview the branch and open a pull request to promote it. The agent does not push or merge.\n");
  return {};
}

Result<> collectChanges(Bridge& bridge, const Context& context, AgentRun& run, const Emit& emit) {
  auto committed = commitWorktree(bridge, context, run, "code-agent: " + run.record().task);
  auto told = finalizeDiff(bridge, context, run, emit);
  if (committed || told || committed.error().text() == told.error().text()) return committed ? told : committed;
  return fail("{}\n{}", committed.error().text(), told.error().text());
}

}  // namespace pelora::agents
