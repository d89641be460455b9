#include "agents/runs/run_preparation.h"

#include <set>

#include "agents/access/project_python.h"
#include "agents/cli/login_shell.h"
#include "agents/repositories/branch_names.h"
#include "agents/repositories/clones.h"
#include "agents/repositories/git_command.h"
#include "agents/repositories/git_settings.h"
#include "agents/repositories/project_clones.h"
#include "agents/repositories/repositories.h"
#include "agents/repositories/revisions.h"
#include "agents/runs/run_manifests.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/submodules.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/paths.h"
#include "base/tasks.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// A setting of the repository lists all branches on which agents have worked. It outlives the branch, which may still
// be at origin.
constexpr auto agentsBranches = "pelora.agentbranch";

void noteAgentsBranch(const Context& context, const RunRecord& run) {
  orLog(context, "git config",
        changeSettings(context, run.workspace,
                       {"--fixed-value", "--replace-all", agentsBranches, run.branch, run.branch}));
}

// Whether an agent may have written what is on the branch. True for a commit or tag, of which that isn't known.
bool mayBeOfAgent(const Context& context, const fs::path& repository, const std::string& base) {
  constexpr std::string_view remote = "origin/";
  auto name = base.starts_with(remote) ? base.substr(remote.size()) : base;
  return gitRun(context, repository, {"config", "--fixed-value", "--get", agentsBranches, name}).succeeded() ||
         !resolveStartPoint(context, repository, name);
}

// The packages for a worktree.
struct Packages {
  PackageFolders users;  // those that the checkout has
  bool areOld = false;   // the branch asks for others
  FolderVariables shells = {};
  std::vector<fs::path> pythons = {};  // as of pythonsOf()
  bool areNone = false;                // nobody has ever installed any in this clone, which Pelora has made
  bool areYarns = false;               // which keeps them elsewhere, and notes the way there as seen from the checkout
};

// Poetry and Pipenv have an environment for each folder, which lies elsewhere, unless there is a ".venv".
std::vector<Copy> environmentsElsewhere(const Context& context, const fs::path& checkout) {
  std::vector<Copy> environments;
  if (checkout.empty()) return environments;
  const auto tracked = gitRun(context, checkout, {"ls-files", "-z", ":(glob)**/poetry.lock", ":(glob)**/Pipfile"});
  std::set<fs::path> lists{"poetry.lock", "Pipfile"};  // which some projects ignore
  for (const auto name : listedNames(tracked.output)) lists.emplace(name);
  for (const auto& list : lists) {
    const auto folder = checkout / list.parent_path();
    if (!fileExists(checkout / list) || isThere(folder / ".venv")) continue;
    const auto* question = list.filename() == "Pipfile" ? "pipenv --venv" : "poetry env info --path";
    const auto found = runShellCommand(context, folder, fmt::format("{} 2>/dev/null", question));
    const fs::path python = text::trimmed(found.output);
    if (found.ok && isPythonEnvironment(python)) environments.push_back({python, list.parent_path()});
  }
  return environments;
}

// Where `python3` finds packages when the project has no environment: in a folder of the user's, then in its own.
std::vector<fs::path> pythonsOf(const Context& context, const fs::path& checkout) {
  if (checkout.empty() || !pythonEnvironmentOf(checkout).empty()) return {};
  const auto lists = gitRun(context, checkout, {"ls-files", "-z", ":(glob)**/pyproject.toml", ":(glob)**/setup.py"});
  if (lists.output.empty()) return {};
  constexpr auto question = R"(python3 -c 'import site, sys; print(site.getuserbase(), sys.prefix, sep="\n")')";
  const auto found = runShellCommand(context, checkout, question);
  const auto folders = text::split(text::trim(found.output), "\n");
  return found.ok ? std::vector<fs::path>(folders.begin(), folders.end()) : std::vector<fs::path>();
}

// `start` is the commit at which the worktree begins. In a container the agent installs packages itself.
Packages packagesFor(const Bridge& bridge, const Context& context, const RunRecord& run, const std::string& start) {
  if (run.isInContainer() || worksInCheckout(run)) return {};
  const auto answer = variablesOfShellIn(context, run.workspace);
  orLog(context, "variables of the shell", answer);
  auto shells = answer.value_or(FolderVariables());
  constexpr auto python = FolderVariables::python;
  const auto active = shells.here.contains(python) ? fs::path(shells.here.at(python)) : activePythonEnvironment();
  Packages packages{ignoredDepsOf(context, run.workspace, active),
                    dependencyManifestsDifferFromBase(context, run.workspace, start), std::move(shells)};
  packages.areNone = packages.users.folders.empty() && isWithin(run.workspace, bridge.config()->dataFolder());
  packages.areYarns = std::ranges::find(packages.users.others, ".pnp.cjs") != packages.users.others.end();
  for (auto& environment : environmentsElsewhere(context, packages.users.checkout))
    packages.users.environments.push_back(std::move(environment));
  packages.pythons = pythonsOf(context, packages.users.checkout);
  for (const auto& python : packages.pythons) {  // pyenv has environments, too, of which no variable tells
    if (isPythonEnvironment(python)) packages.users.environments.push_back({python, ""});
  }
  return packages;
}

// For the project's commands and the agent.
Result<> bringVariables(const fs::path& worktree, const Packages& packages) {
  const auto& checkout = packages.users.checkout;
  const auto python = worktree / shellFolder / "python";
  constexpr auto direnvs = ".direnv";  // what it has installed isn't copied
  std::error_code failed;
  fs::remove_all(worktree / shellFolder, failed);  // an agent may have put a link there
  auto variables = packages.shells;
  auto places = placesOf({checkout, worktree});
  for (const auto& users : packages.pythons) {
    if (makePythonPackages(places, {users, python})) variables.here["PYTHONUSERBASE"] = python;
  }
  places.push_back({worktree / direnvs, checkout / direnvs});
  auto script = variables.script([&](std::string value) { return withOwnPaths(std::move(value), places); });
  if (script.empty()) {
    fs::remove_all(worktree / shellFolder, failed);
    return {};
  }
  TRY(files::makeFolders(worktree / shellFolder));
  TRY(files::create(worktree / shellFolder / ".gitignore", "*\n"));
  return files::create(worktree / shellVariables, script);
}

Result<> installDependencies(const Context& context, const RunRecord& run, const ReportProgress& report) {
  auto command = installCommandFor(context, run.workspace, run.worktreeDir, false);
  if (command.line.empty()) return {};
  // Installing runs scripts of the branch. Where an agent may have written them, the next agent installs what it needs,
  // within its own permissions. A build runs the project's commands anyway.
  bool isOfAgent =
      mayBeOfAgent(context, run.workspace, run.branch) || mayBeOfAgent(context, run.workspace, run.baseBranch);
  if (!run.isBuild() && isOfAgent) {
    report("An agent may have worked on this branch, so its packages aren't installed beforehand");
    return {};
  }
  report("Preparing branch-matched dependencies with " + (run.isBuild() ? text::quote(command.line) : command.line));
  auto installed = install(context, command);
  if (installed.ok) return {};
  return fail("prepare branch-matched dependencies: {}", text::trim(tailLines(installed.output, 80)));
}

Result<Missing> bringPackages(const Context& context, const RunRecord& run, const Packages& packages,
                              const ReportProgress& report) {
  const auto& checkout = packages.users.checkout;
  Missing lacks;
  auto tell = [&](std::string_view what, const std::vector<fs::path>& missing) {
    constexpr std::size_t most = 10;
    if (missing.empty() || context.ended()) return;
    const std::vector<std::string> named(missing.begin(), missing.begin() + std::min(missing.size(), most));
    auto told = fmt::format("{}: {}{}", what, text::join(named, ", "), missing.size() > most ? ", …" : "");
    report(told);
    lacks.files += "\n\n" + told;
  };
  if (!worksInCheckout(run)) {
    tell("These submodules aren't checked out, as your checkout lacks the commit or the disk is nearly full",
         checkOutSubmodules(context, checkoutOf(context, run.workspace), run.worktreeDir));
  }
  tell(
      "These ignored files of your checkout aren't in the worktree, as they are large or elsewhere, or the disk is "
      "full",
      copyIgnoredDeps(context, packages.users, run.worktreeDir));
  if (context.ended()) return fail(context.cause());
  if (!checkout.empty()) orLog("variables of the shell", bringVariables(run.worktreeDir, packages));
  auto hasOwn = [&] { return !ignoredDepsOf(context, run.worktreeDir).folders.empty(); };  // of an earlier turn
  if (run.isAsk() || !(packages.areOld || packages.areYarns || (packages.areNone && !hasOwn()))) return lacks;
  auto installed = installDependencies(context, run, report);
  if (installed) return lacks;
  if (packages.areOld || context.ended()) return fail(installed.error());
  report(installed.error().text());
  lacks.packages = "\n\n" + installed.error().text();
  return lacks;
}

// The worktree was deleted after the run's last turn. Its branch is still there.
Result<> restoreWorktree(Bridge& bridge, const Context& context, const RunRecord& run, const ReportProgress& report) {
  TRY(validateWorkspace(run.workspace));
  report(fmt::format("The worktree is gone. Making it again on branch {}", run.branch));
  const fs::path worktree = run.worktreeDir;
  if (TRY(reviveWorktree(bridge, context, run, worktree, report))) return {};
  if (TRY(hasBranch(context, run))) return makeWorktree(bridge, context, run, worktree, report);
  if (isThere(worktree)) return checkWorktree(*bridge.config(), context, run);  // tells where the files are
  return fail("the run's worktree is gone, and so is its branch {}", text::quote(run.branch));
}

Result<Missing> continueWorktree(Bridge& bridge, const Context& context, const RunRecord& run,
                                 const ReportProgress& report) {
  bool isOwn = isOwnWorktree(*bridge.config(), run.worktreeDir);
  if (!isOwn) TRY(validateWorkspace(run.worktreeDir));
  noteReferences(*bridge.config(), context, run);
  if (isOwn && !isWorktree(context, run, run.worktreeDir)) {
    TRY(restoreWorktree(bridge, context, run, report));
  } else {
    report(run.isBuild() ? fmt::format("Resuming on the existing worktree (branch {})", run.branch)
                         : fmt::format("Continuing isolated worktree on branch {}", run.branch));
  }
  if (!isOwn) return Missing();
  return bringPackages(context, run, packagesFor(bridge, context, run, run.branch), report);  // removed after each turn
}

// The number of files that the user has changed or added since their last commit.
std::ptrdiff_t changesOfTheUser(const Context& context, const fs::path& workspace) {
  auto changes = uncommittedChanges(context, workspace).value_or("");
  return changes.empty() ? 0 : 1 + std::count(changes.begin(), changes.end(), '\n');
}

Result<Missing> makeWorkspace(Bridge& bridge, const Context& context, AgentRun& agentRun,
                              const ReportProgress& report) {
  auto run = agentRun.record();
  bool isThread = isThreadTurn(run);
  report(isThread ? fmt::format("Preparing the thread workspace on branch {}", run.branch)
                  : fmt::format("Creating isolated worktree on branch {} off {}", run.branch, run.baseBranch));
  fastForward(context, run);
  const bool isKnown = TRY(hasBranch(context, run)), goesOn = isKnown && !isThread;
  if (goesOn) report(fmt::format("Going on from the commits that branch {} has", run.branch));
  const bool getsWorktree = !isThread || (!isKnown && !worksInCheckout(run));
  // The following steps are slow in large repositories, so they run at the same time.
  Packages packages;
  std::ptrdiff_t uncommitted = 0;
  Tasks beside(context);
  TRY(beside.start("packages", [&](const Context& own) {
    auto start = goesOn ? "refs/heads/" + run.branch : startPointOf(own, run).value_or(run.startCommit);
    packages = packagesFor(bridge, own, run, start);
  }));
  auto count = [&](const Context& own) { uncommitted = changesOfTheUser(own, run.workspace); };
  if (getsWorktree) TRY(beside.start("uncommitted changes", count));
  run.worktreeDir =
      TRY(isThread ? setupThreadWorkspace(bridge, context, run, report) : setupWorktree(bridge, context, run, report));
  agentRun.update([&](RunRecord& record) { record.worktreeDir = run.worktreeDir; });
  if (getsWorktree && !run.isInContainer()) report("Asking your shell for the project's variables");  // may take long
  if (!beside.finish(context)) return fail(context.cause());
  if (uncommitted > 0) {
    report(fmt::format("Your uncommitted changes ({} file{}) are left out", uncommitted, uncommitted == 1 ? "" : "s"));
  }
  const auto published = "origin/" + run.baseBranch;
  const auto newer = gitAnswer(context, run.worktreeDir, {"rev-list", "--count", "HEAD.." + published});
  if (newer.value_or("0") != "0") report(fmt::format("Newer commits of {} are left out: {}", published, *newer));
  return bringPackages(context, run, packages, report);
}

Result<> readBaseBranch(const Bridge& bridge, const Context& context, AgentRun& run, const ReportProgress& report) {
  auto record = run.record();
  const fs::path repository = record.workspace;
  if (text::isBlank(record.baseBranch)) {
    record.baseBranch = TRY_IN("not a git repository (or detached HEAD)", gitCurrentBranch(context, repository));
  }
  if (record.startCommit.empty()) {
    auto base = baseRevision(context, repository, record.baseBranch);
    record.startCommit = commitOf(context, repository, base).value_or("");
    auto name = gitAnswer(context, repository, {"rev-parse", "--symbolic-full-name", base}).value_or("");
    bool mayBeOld = record.startCommit.empty() || name.starts_with("refs/remotes/");  // somebody may have pushed to it
    std::string trouble;
    if (mayBeOld && !commitOf(context, repository, "HEAD").value_or("?").empty()) {
      auto signIn = signInFor(context, bridge, repository).value_or(Variables());
      auto first = record.baseBranch.substr(0, record.baseBranch.find('/'));  // "kim" of "kim/fix"
      bool isRemote = gitAnswer(context, repository, {"remote", "get-url", first}).has_value();
      auto fetched = fetchFrom(context.within(2min), repository, isRemote ? first : "origin", signIn);
      if (!fetched.succeeded()) trouble = gitWords(fetched);
      base = baseRevision(context, repository, record.baseBranch);
      record.startCommit = commitOf(context, repository, base).value_or("");
    }
    trouble = sanitizeCodeAgentGitDiagnostic(trouble);
    if (record.startCommit.empty() && !trouble.empty()) {
      return fail("base branch {} isn't known here, and newer ones can't be fetched: {}",
                  text::quote(record.baseBranch), trouble);
    }
    if (!trouble.empty()) report(fmt::format("{} may be out of date: {}", record.baseBranch, text::onOneLine(trouble)));
  }
  run.update([&](RunRecord& run) {
    run.baseBranch = record.baseBranch;
    run.startCommit = record.startCommit;
  });
  return {};
}

}  // namespace

Result<Missing> prepareRun(Bridge& bridge, const Context& context, AgentRun& run, const ReportProgress& report) {
  TRY(findBaseBranch(bridge, context, run, report));
  auto record = run.record();
  auto checkout = checkoutOf(context, record.workspace);
  bool isUsers = !sameWorkspacePath(checkout.parent_path(), worktreesFolder(*bridge.config()));
  if (isUsers) orLog(context, "git config", noteCheckout(context, checkout));
  if (isProtectedBranch(record.branch)) {
    return fail("refusing to operate on protected branch {}", text::quote(record.branch));
  }
  auto lacks = TRY(record.worktreeDir.empty() ? makeWorkspace(bridge, context, run, report)
                                              : continueWorktree(bridge, context, record, report));
  if (record.isAsk()) return lacks;  // it leaves nothing to the next process
  auto start = commitOf(context, record.workspace, "refs/heads/" + record.branch).value_or("");
  run.update([&](RunRecord& run) { run.branchStart = start; });
  noteAgentsBranch(context, record);
  orLog(run.id, persistRunManifest(*bridge.config(), run.record()));  // it can do without until it ends
  return lacks;
}

std::string aboutWorktree(const Context& context, const RunRecord& run) {
  if (run.isInContainer() || run.folder() == run.workspace) return {};
  return fmt::format(
      "\n\n# You work in a copy of {}, without what lies beside that. Tools that know the project by that path run the "
      "user's code: point them to this folder by an option or a variable, and leave the user's settings alone. Servers "
      "that already run have that code, too: leave them running, and test your own on another port.",
      checkoutOf(context, run.workspace).string());
}

Result<> findBaseBranch(const Bridge& bridge, const Context& context, AgentRun& run, const ReportProgress& report) {
  auto found = readBaseBranch(bridge, context, run, report);
  const auto record = run.record();
  auto hasProject = [&](const std::string& commit) {  // which may be a part of its repository
    return gitAnswer(context, record.workspace, {"rev-parse", "--verify", "--quiet", commit + ":./"}).has_value();
  };
  bool getsCopy = record.worktreeDir.empty() && (!record.isAsk() || isThreadTurn(record));
  const auto start = record.startCommit.empty() ? "HEAD" : record.startCommit;
  if ((found && !getsCopy) || hasProject("refs/heads/" + record.branch) || hasProject(start)) return found;
  bool isUnreadable = isThere(fs::path(record.workspace) / ".git") && !commitOf(context, record.workspace, "HEAD");
  if (isUnreadable) return found;  // such as another user's, of which git tells more
  return fail(
      "{}nothing in {} is committed yet{}, and agents begin with what is. Run there in a terminal: git init (if it is "
      "a project of its own), then git add . and git commit --allow-empty -m Start",
      found ? "" : found.error().text() + "; ", record.workspace,
      record.baseBranch.empty() ? "" : " on " + record.baseBranch);
}

}  // namespace pelora::agents
