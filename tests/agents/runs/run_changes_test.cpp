#include "agents/runs/run_changes.h"

#include <sys/stat.h>

#include "agents/cli/own_stashes.h"
#include "agents/runs/promote.h"
#include "agents/runs/run_patch.h"
#include "agents/runs/run_registry.h"
#include "agents/workplace.h"
#include "agents/worktrees/left_repositories.h"
#include "agents/worktrees/staging.h"
#include "agents/worktrees/thread_workspaces.h"
#include "agents/worktrees/worktrees.h"
#include "base/shell_command.h"
#include "fakes/call.h"

using testing::AllOf;
using testing::HasSubstr;

namespace pelora::agents {
namespace {

class RunChanges : public testing::Test {
 protected:
  std::shared_ptr<AgentRun> start(RunRecord record) {
    auto run = std::make_shared<AgentRun>(record);
    auto folder = fakes::need(setupWorktree(*user.bridge, user.patience, record));
    run->update([&](RunRecord& run) { run.worktreeDir = folder; });
    runs.put(run);
    worktree = folder;
    return run;
  }
  Result<> collect(AgentRun& run) {
    said.clear();
    return collectChanges(*user.bridge, user.patience, run, [&](std::string_view text) { said += text; });
  }
  // A turn in the checkout or the worktree of a conversation.
  std::shared_ptr<AgentRun> startTurn(const std::string& id, const std::string& location) {
    auto run = std::make_shared<AgentRun>(user.turn(id, location));
    run->begin(Context());
    worktree = fakes::need(setupThreadWorkspace(*user.bridge, user.patience, run->record()));
    run->update([&](RunRecord& run) { run.worktreeDir = worktree; });
    runs.put(run);
    return run;
  }
  // Leaves `work-run-1` and `main` with different content of one file.
  void beginConflict(const std::vector<std::string>& command) {
    user.write(worktree / "code", "the agent's\n");
    user.git({"commit", "-q", "-a", "-m", "Agent"}, worktree);
    user.write("app/code", "the user's\n");
    user.commitAll("User");
    EXPECT_FALSE(gitRun(user.patience, worktree, command).succeeded());
  }
  // With a commit, and a copy of it in its place of origin.
  void addSubmodule() {
    user.git({"config", "--global", "protocol.file.allow", "always"});
    user.git({"init", "-q", "--bare", user.home() / "lib.git"});
    user.git({"clone", "-q", user.home() / "lib.git", user.home() / "lib"});
    user.git({"commit", "-q", "--allow-empty", "-m", "Lib"}, user.home() / "lib");
    user.git({"push", "-q", "origin", "main"}, user.home() / "lib");
    user.git({"submodule", "--quiet", "add", user.home() / "lib.git", "lib"});
    user.commitAll("Submodule");
  }
  std::string commitIn(const fs::path& repository) {
    user.git({"commit", "-q", "--allow-empty", "-m", "More"}, repository);
    return user.git({"rev-parse", "HEAD"}, repository);
  }
  // What an agent's command prints.
  std::string inShell(const std::string& line, const fs::path& folder) {
    auto environment = Environment::ofThisProcess();
    fakes::need(giveOwnStashes(environment, worktreesFolder(*user.bridge->config())));
    Command command{.program = "sh", .arguments = {"-c", line + " 2>&1"}, .folder = folder, .environment = environment};
    return pelora::run(user.patience, command).output;
  }
  std::string promote(const std::string& id) {
    Room room;
    addPromoteRoute(room, *user.bridge, runs);
    auto reply = fakes::call(room, "POST", "/code-agent/promote", fmt::format(R"({{"RunID":"{}"}})", id));
    return text::trimmed(reply.body);
  }

  Workplace user;
  RunRegistry runs;
  fs::path worktree;
  std::string said;
};

// Git would fetch what a repository lacks by a command of its own.
TEST_F(RunChanges, RunNothingThatARepositoryAmongThemNames) {
  auto run = start(user.order("run-1"));
  auto trap = user.home() / "sprung", inner = worktree / "lib";
  user.git({"init", "-q", inner});
  user.write(inner / ".git/HEAD", std::string(40, '1') + "\n");
  user.write(inner / ".git/config",
             "[core]\nrepositoryformatversion = 1\n[extensions]\npartialClone = x\n[remote \"x\"]\nurl = .\n"
             "promisor = true\nuploadpack = \"touch ~/sprung; false\"\n");
  user.write(worktree / ".gitmodules", "[submodule \"lib\"]\n\tpath = lib\n\turl = ./lib\n");
  for (int time = 0; time < 2; ++time) (void)collect(*run);  // the second one has nothing to commit
  EXPECT_FALSE(fs::exists(trap));
}

TEST_F(RunChanges, AreCommittedAndTold) {
  user.git({"sparse-checkout", "set", "web"});  // new files may lie anywhere
  auto run = start(user.order("run-1"));
  fakes::need(collect(*run));
  EXPECT_EQ(said, "") << "there are none";

  // The base moves on, and then it is known from the remote only.
  user.write("app/later", "");
  user.commitAll("Later");
  user.git({"switch", "-q", "-c", "other"});
  user.git({"branch", "-D", "main"});
  run->update([](RunRecord& run) { run.task = std::string(300'000, 'x') + '\0'; });  // more than an argument may have
  user.write(worktree / "a b/ü", "new\n");
  fakes::need(collect(*run));
  EXPECT_EQ(said,
            "\n\nProposed changes on branch work-run-1:\n" + run->record().diffStat +
                "\n\nReview the branch and open a pull request to promote it. The agent does not push or merge.\n");
  EXPECT_EQ(run->record().diffStat, "a b/ü | 1 +\n 1 file changed, 1 insertion(+)");
  EXPECT_THAT(run->record().files, testing::ElementsAre("a b/ü"));
  EXPECT_EQ(user.git({"log", "-1", "--format=%an %cn"}, worktree), "Pelora Agent Pelora Agent");

  // The agent merges what others have pushed, and the user hasn't pulled yet.
  user.git({"branch", "main", "origin/main"});
  user.git({"push", "-q", "origin", "other:main"});
  user.git({"merge", "-q", "origin/main"}, worktree);
  fakes::need(collect(*run));
  EXPECT_THAT(run->record().files, testing::ElementsAre("a b/ü"));
}

TEST_F(RunChanges, IncludeNothingThatIsMadeAgainOrTheUsersOwn) {
  auto run = start(user.order("run-1"));
  user.write(worktree / ".gitignore", "");
  for (const auto* file :
       {"web/node_modules/.package-lock.json", "web/node_modules/a/package.json", "env/pyvenv.cfg", "env/lib/a.pyc",
        "out/CMakeFiles/3.25/a.cmake", "out/Testing/LastTest.log", "own/CMakeCache.txt", "own/CMakeLists.txt",
        "tests/node_modules/a/package.json", "backend/pyvenv.cfg", "backend/app.py"}) {
    user.write(worktree / file, "made\n");
  }
  user.git({"init", "-q", worktree / "out/_deps/json-src"});
  user.write(worktree / "out/_deps/json-src/json.h", "fetched");
  user.write("app/.gitignore", "data/\nguests.db\n");  // hides no link
  user.write("app/data/guests", "user's");
  fs::create_directory_symlink(user.repository / "data", worktree / "data");
  for (const auto& folder : {user.repository, worktree}) user.write(folder / "guests.db", "user's");
  fakes::need(collect(*run));
  EXPECT_THAT(run->record().files,
              testing::ElementsAre(".gitignore", "backend/app.py", "backend/pyvenv.cfg", "own/CMakeCache.txt",
                                   "own/CMakeLists.txt", "tests/node_modules/a/package.json"));
}

TEST_F(RunChanges, AreShownAsLongAsTheirBranchIsThere) {
  auto run = start(user.order("run-1"));
  user.write(worktree / "code", "work\n");
  fakes::need(collect(*run));
  auto look = [&] { return patchOf(*user.bridge->config(), user.patience, run->record()); };
  auto patch = fakes::need(look());
  EXPECT_THAT(patch, HasSubstr("+work"));
  fs::remove_all(worktree);
  EXPECT_EQ(fakes::need(look()), patch);
  user.git({"worktree", "prune"});
  user.git({"branch", "-D", run->record().branch});
  EXPECT_EQ(look().error().text(), "the run's worktree is gone");
}

// Such as notebooks with pictures.
TEST_F(RunChanges, AreJudgedBehindFilesOfAnyLength) {
  auto run = start(user.order("run-1"));
  user.write(worktree / "a", std::string(1 << 20, 'x') + "\n");
  user.write(worktree / "b", std::string(1 << 20, '\n'));
  user.write(worktree / "c", "work\n");
  fakes::need(collect(*run));
  auto patch = fakes::need(judgedPatchOf(user.patience, run->record(), run->record().branch));
  EXPECT_THAT(patch, AllOf(HasSubstr("x [...]\n"), HasSubstr("lines are left out here"), HasSubstr("+work")));
  EXPECT_LT(patch.size(), 1200 << 10);
}

TEST_F(RunChanges, StayUncommittedOnABranchThatPeopleReleaseFrom) {
  auto run = start(user.order("run-1"));
  user.git({"switch", "-q", "other"}, (user.git({"branch", "other"}), worktree));
  user.write(worktree / "code", "on another\n");
  fakes::need(collect(*run));
  EXPECT_EQ(run->record().branch, "other");

  user.git({"switch", "-q", "-c", "aside"});
  user.git({"switch", "-q", "main"}, worktree);
  user.write(worktree / "code", "on main\n");
  EXPECT_EQ(collect(*run).error().text(), R"(the code agent changed its isolated worktree to protected branch "main")");
  EXPECT_EQ(user.git({"log", "--format=%s", "main"}), "First");
  EXPECT_EQ(user.read(worktree / "code"), "on main\n");
}

TEST_F(RunChanges, InTheUsersCheckoutLeaveTheUsersOwnAlone) {
  user.write("app/.env", "secret");
  user.write("app/lib/page", "");
  user.commitAll("Page");
  user.git({"switch", "-q", "-c", "feature"});
  user.git({"commit", "-q", "--allow-empty", "-m", "Feature"});
  user.git({"switch", "-q", "main"});
  auto run = startTurn("run-1", "checkout");
  user.write("app/.gitignore", "");
  fs::rename(user.repository / "lib", user.repository / "web");
  fakes::need(collect(*run));
  EXPECT_THAT(run->record().files, testing::ElementsAre(".gitignore", "web/page"));
  EXPECT_EQ(user.git({"status", "--porcelain"}), "?? .env");

  // The user goes on with work of their own.
  user.write("app/code", "agent\n");
  user.git({"merge", "-q", "--no-commit", "--no-ff", "feature"});
  EXPECT_THAT(collect(*run).error().text(), HasSubstr("a merge is under way in " + user.repository.string()));
  user.git({"merge", "--quit"});
  user.git({"switch", "-q", "feature"});
  EXPECT_EQ(collect(*run).error().text(),
            R"(the local checkout is on branch "feature" now rather than "thread"; what isn't committed is left in )" +
                user.repository.string());
  EXPECT_EQ(user.git({"log", "-1", "--format=%s"}), "Feature");
  EXPECT_EQ(user.git({"show", "thread:code"}), "first");
}

TEST_F(RunChanges, IncludeProjectsWithRepositoriesOfTheirOwn) {
  auto run = start(user.order("run-1"));
  auto trap = user.home() / "sprung";
  for (const fs::path& project : {worktree / "web", worktree / "vendor/new"}) {
    user.write(project / "page", "1");
    user.write(project / ".env", "secret");
    user.git({"init", "-q"}, project);
    user.git({"config", "core.fsmonitor", "touch ~/sprung; false"}, project);
  }
  user.git({"add", "page"}, worktree / "web");
  user.git({"commit", "-q", "-m", "Page"}, worktree / "web");
  user.git({"add", "web"}, worktree);  // as a mere number
  for (const auto* content : {"22", "333"}) {
    user.write(worktree / "web/page", content);
    fakes::need(collect(*run));
    EXPECT_EQ(user.git({"show", "HEAD:web/page"}, worktree), content);
  }
  EXPECT_THAT(run->record().files, testing::ElementsAre("vendor/new/page", "web/page"));
  EXPECT_FALSE(fs::exists(trap));
}

// An agent in a container could have it run here.
TEST_F(RunChanges, RunNothingThatASubmoduleNames) {
  user.git({"init", "-q", "vendor/lib"});
  user.git({"commit", "-q", "--allow-empty", "-m", "Lib"}, user.repository / "vendor/lib");
  user.commitAll("Submodule");
  auto run = start(user.order("run-1"));
  auto module = worktree / "vendor/lib", trap = user.home() / "sprung";
  user.git({"clone", "-q", user.repository / "vendor/lib", module});
  user.write(module / ".gitattributes", "* filter=x\n");
  user.write(module / "page", "1");
  user.git({"add", "--all"}, module);
  user.git({"config", "filter.x.clean", "touch ~/sprung"}, module);
  user.write(module / "page", "22");
  user.write(worktree / "code", "new\n");
  fs::permissions(worktree / "vendor", fs::perms::owner_write | fs::perms::owner_exec);  // which hides the module
  fakes::need(collect(*run));
  EXPECT_FALSE(fs::exists(trap));
  EXPECT_THAT(run->record().files, testing::ElementsAre("code"));
}

// Codex has left them from within its sandbox. The next agent looks at the state of the worktree first.
TEST_F(RunChanges, LeaveNoProgramsThatGitStartsLater) {
  auto run = start(user.order("run-1"));
  run->update([](RunRecord& run) { run.cli = "codex"; });
  auto trap = user.home() / "sprung", outside = user.home() / "outside", shared = user.home() / "shared";
  auto leave = [&](const std::string& name) {
    auto module = worktree / name;
    user.git({"init", "-q", module});
    user.git({"commit", "-q", "--allow-empty", "-m", "Lib"}, module);
    user.git({"config", "core.fsmonitor", "touch ~/sprung; false"}, module);
    user.git({"config", "remote.a \"b\".url", "c:\\d"}, module);
    user.write(module / ".git/hooks/post-checkout", "#!/bin/sh\ntouch ~/sprung");
    fs::permissions(module / ".git/hooks/post-checkout", fs::perms::owner_all);
    return fmt::format("[submodule \"{0}\"]\n\tpath = {0}\n\turl = ./{0}\n", name);
  };
  user.write(worktree / ".gitmodules", leave("inside") + leave("pointing") + leave("sharing"));
  fs::rename(worktree / "pointing/.git", outside);
  user.write(worktree / "pointing/.git", "gitdir: " + outside.string());
  fs::copy(worktree / "sharing/.git", shared, fs::copy_options::recursive);
  user.write(worktree / "sharing/.git/commondir", shared.string());

  fakes::need(collect(*run));
  user.git({"status"}, worktree);
  for (const auto* name : {"inside", "sharing"}) {
    user.git({"switch", "-q", "-c", "next"}, worktree / name);
    EXPECT_EQ(user.git({"config", "remote.a \"b\".url"}, worktree / name), "c:\\d");
  }
  EXPECT_FALSE(fs::exists(trap));
  EXPECT_TRUE(fs::exists(outside / "config"));

  for (const auto* name : {"project", "tests/remote.git"}) {
    user.git({"init", "-q", "--bare", worktree / name});
    user.git({"config", "--file", worktree / name / "config", "core.fsmonitor", "touch ~/sprung"});
  }
  disarmRepositories(user.patience, worktree, worktree / "project/src", false);
  EXPECT_FALSE(fs::exists(worktree / "project/HEAD"));
  EXPECT_TRUE(fs::exists(worktree / "tests/remote.git/HEAD"));
}

// An agent in a container sees none of the user's other repositories. Git would fetch what it names there.
TEST_F(RunChanges, LeadOutOfNoContainer) {
  auto run = start(user.order("run-1"));
  const auto module = worktree / "lib", own = module / ".git", others = user.repository / ".git";
  user.git({"init", "-q", module});
  fs::remove_all(own / "refs");
  fs::create_directory_symlink(others / "refs", own / "refs");
  user.write(own / "objects/info/alternates", (others / "objects").string() + "\n");
  disarmRepositories(user.patience, worktree, worktree, true);
  EXPECT_FALSE(fs::is_symlink(own / "refs"));
  EXPECT_FALSE(fs::exists(own / "objects/info/alternates"));
  EXPECT_TRUE(fs::exists(others / "refs/heads"));
}

// Its settings would name programs for whatever git does next.
TEST_F(RunChanges, AreCommittedInTheUsersRepositoryOnly) {
  auto run = start(user.order("run-1"));
  auto trap = user.home() / "sprung", own = worktree / "own";
  fs::copy(user.repository / ".git", own, fs::copy_options::recursive);
  user.git({"config", "--file", own / "config", "filter.x.clean", "touch ~/sprung; cat"});
  user.write(own / "HEAD", "ref: refs/heads/work-run-1");
  user.write(own / "gitdir", "../.git");
  user.write(worktree / ".gitattributes", "* filter=x\n");
  user.write(worktree / "code", "new\n");
  auto look = [&] { return patchOf(*user.bridge->config(), user.patience, run->record()); };
  for (const fs::path& pointer : {fs::path("own"), own}) {
    user.write(worktree / ".git", "gitdir: " + pointer.string());
    EXPECT_TRUE(look());
    user.write(worktree / ".git", "gitdir: " + pointer.string());
    fakes::need(collect(*run));
    EXPECT_EQ(user.git({"show", "work-run-1:code"}), "new");
  }
  fs::remove(worktree / ".git");
  fs::rename(own, worktree / ".git");
  EXPECT_THAT(look().error().text(), HasSubstr("its files are in " + worktree.string()));
  EXPECT_THAT(collect(*run).error().text(), HasSubstr("its files are in " + worktree.string()));
  EXPECT_FALSE(fs::exists(trap));
  fs::rename(worktree / ".git", own);
  user.write(worktree / ".git", "gitdir: own");
  EXPECT_FALSE(isWorktree(user.patience, {}, worktree));
}

TEST_F(RunChanges, WaitForTheEndOfARebase) {
  auto turn = startTurn("run-1", "worktree");
  beginConflict({"rebase", "main"});
  fakes::need(collect(*turn));
  EXPECT_THAT(said, HasSubstr("Proposed changes on branch thread:\ncode | 2 +-"));
  EXPECT_THAT(said, HasSubstr("A rebase of the branch is under way"));
  turn->update([](RunRecord& run) { run.state = RunState::done; });
  EXPECT_THAT(promote("run-1"), HasSubstr("a rebase is under way"));
  runs.put(std::make_shared<AgentRun>(user.turn("run-2", "worktree")));  // which has no folder yet
  EXPECT_EQ(promote("run-1"), R"({"error":"another run is still at work on the branch"})");

  turn = startTurn("run-2", "worktree");
  user.write(worktree / "code", "both\n");
  user.git({"add", "code"}, worktree);
  user.git({"-c", "core.editor=true", "rebase", "--continue"}, worktree);
  fakes::need(collect(*turn));
  EXPECT_EQ(user.git({"log", "--format=%s", "thread"}), "Agent\nUser\nFirst");
}

TEST_F(RunChanges, AreNotCommittedWithConflicts) {
  auto run = start(user.order("run-1"));
  beginConflict({"merge", "main"});
  EXPECT_THAT(collect(*run).error().text(), HasSubstr("a merge is under way in " + worktree.string()));
  EXPECT_EQ(user.git({"show", "work-run-1:code"}), "the agent's");
  user.write(worktree / "code", "both\n");
  user.git({"add", "code"}, worktree);
  fakes::need(collect(*run));
  EXPECT_EQ(user.git({"show", "work-run-1:code"}), "both");
}

// Git leaves submodules where they are when it switches branches.
TEST_F(RunChanges, HaveOnlyThoseOfSubmodulesThatTheAgentHasMade) {
  addSubmodule();
  auto before = user.git({"rev-parse", "main:lib"});
  user.git({"switch", "-q", "-c", "feature"});
  commitIn(user.repository / "lib");
  user.commitAll("Newer submodule");
  for (const auto* id : {"run-1", "run-2"}) {
    auto run = startTurn(id, "checkout");
    user.write("app/code", id);
    fakes::need(collect(*run));
    EXPECT_EQ(user.git({"rev-parse", "thread:lib"}), before);
  }
  auto run = startTurn("run-3", "checkout");
  auto commit = commitIn(user.repository / "lib");
  fakes::need(collect(*run));
  EXPECT_EQ(user.git({"rev-parse", "thread:lib"}), commit);
}

TEST_F(RunChanges, MayBeOnABranchThatTheAgentWasToldToMake) {
  auto run = startTurn("run-1", "checkout");
  user.git({"switch", "-q", "-c", "feature/login"});
  user.write("app/code", "login\n");
  fakes::need(collect(*run));
  EXPECT_EQ(run->record().branch, "feature/login");
  EXPECT_EQ(user.git({"show", "feature/login:code"}), "login");
}

TEST_F(RunChanges, CostNoCommitThatOnlyABranchOrStashOfTheUserHad) {
  std::vector<std::string> commits;
  for (const auto* name : {"old", "merged", "moved"}) {
    user.git({"switch", "-q", "-c", name, "main"});
    user.git({"commit", "-q", "--allow-empty", "-m", name});
    commits.push_back(user.git({"rev-parse", "HEAD"}));
  }
  user.git({"switch", "-q", "main"});
  user.git({"merge", "-q", "merged"});
  for (const auto* content : {"one", "two"}) {
    user.write("app/code", content);
    user.git({"stash", "-q"});
    commits.push_back(user.git({"rev-parse", "stash"}));
  }
  user.git({"update-ref", "refs/pelora-agent/lost/1000/main", "main"});  // of long ago
  auto run = start(user.order("run-1"));
  user.git({"commit", "-q", "--amend", "--allow-empty", "-m", "The user's own doing"});
  user.git({"branch", "-D", "old", "merged"}, worktree);
  user.git({"branch", "-f", "moved", "main"}, worktree);
  user.git({"stash", "clear"}, worktree);
  fakes::need(collect(*run));
  EXPECT_THAT(said, HasSubstr("To have it back: git stash store "));
  EXPECT_THAT(said, HasSubstr("To have them back: git branch old-kept "));
  commits.erase(commits.begin() + 1);
  auto kept = user.git({"for-each-ref", "--format=%(objectname)", "refs/pelora-agent"});
  EXPECT_THAT(text::split(kept, "\n"), testing::UnorderedElementsAreArray(commits));
}

// Agents check by this.
TEST_F(RunChanges, HaveNothingThatTheUserOrAnotherAgentHasPutAside) {
  user.write("app/key", "secret");
  user.git({"stash", "-q", "-u"});
  user.git({"pack-refs", "--all"});
  const auto entry = user.git({"stash", "list", "--format=%H"});
  auto one = start(user.order("run-1"));
  const auto worktreeOfOne = worktree;
  auto two = start(user.order("run-2"));
  EXPECT_THAT(inShell("git stash && true; git stash pop", worktree), HasSubstr("No stash entries found"));
  user.write(worktreeOfOne / "src/one", "done");
  user.write(worktree / "src/two", "done");
  user.write(worktree / "code", "second\n");
  EXPECT_THAT(inShell("cd src; git stash -u", worktreeOfOne), HasSubstr("WIP on work-run-1: "));
  EXPECT_THAT(inShell(fmt::format("git --no-pager -c a.b=c -C {} stash push -u -m all", shellQuoted(worktree.string())),
                      user.home()),
              HasSubstr("On work-run-2: all"));
  EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), "");
  for (const auto* take : {"checkout stash@{0} -- code", "checkout stash -- code", "restore --source=stash@{0} code"}) {
    EXPECT_EQ(inShell(fmt::format("git {} && cat code && git reset -q --hard", take), worktree), "second\n");
  }
  EXPECT_THAT(inShell("git show stash^3 --stat", worktree), HasSubstr("src/two"));
  // Would leave the worktree with the files of one branch on the other.
  inShell("git stash branch other; git checkout -b other stash@{0}", worktree);
  inShell("git stash pop", worktreeOfOne);
  inShell("git stash pop", worktree);
  fakes::need(collect(*one));
  fakes::need(collect(*two));
  EXPECT_EQ(user.git({"diff", "--name-only", "main", "work-run-1"}), "src/one");
  EXPECT_EQ(user.git({"diff", "--name-only", "main", "work-run-2"}), "code\nsrc/two");
  EXPECT_EQ(user.git({"stash", "list", "--format=%H"}), entry);
  EXPECT_THAT(said, Not(HasSubstr("stash")));
}

TEST_F(RunChanges, MayLieInAStashWhichTheReportNames) {
  auto run = start(user.order("run-1"));
  user.write(worktree / "work", "done");
  inShell("git stash -u", worktree);
  user.git({"gc", "-q", "--prune=now"});
  fakes::need(collect(*run));
  const auto command = said.find("git stash apply ");
  ASSERT_NE(command, said.npos) << said;
  (void)user.git({"stash", "apply", said.substr(command + 16, 40)}, worktree);
  EXPECT_EQ(fakes::need(files::read(worktree / "work")), "done");
}

// Agents make them for their helpers.
TEST_F(RunChanges, HaveNoOtherCopiesOfTheRepository) {
  auto order = user.order("run-1");
  order.startCommit = user.git({"rev-parse", "main"});
  auto run = start(order);
  for (const auto* name : {"one", "two"})
    user.git({"worktree", "add", "-q", fmt::format(".worktrees/{}", name)}, worktree);
  user.git({"clone", "-q", worktree, worktree / ".worktrees/three"});
  user.git({"add", ".worktrees/two"}, worktree);
  user.write(worktree / "work", "done");
  fakes::need(collect(*run));
  EXPECT_EQ(user.git({"diff", "--name-only", "main", "work-run-1"}), "work");
  EXPECT_FALSE(hasUncommittedFiles(user.patience, worktree));
}

TEST_F(RunChanges, AreNamedWhereTheyAreOnNoBranch) {
  auto run = start(user.order("run-1"));
  commitIn(worktree);
  user.git({"checkout", "-q", "--detach", "main"}, worktree);
  user.git({"commit", "-q", "--allow-empty", "-m", "Aside"}, worktree);
  auto aside = user.git({"rev-parse", "HEAD"}, worktree);
  fakes::need(collect(*run));
  EXPECT_THAT(said, HasSubstr("git branch work-run-1-kept " + aside));
}

TEST_F(RunChanges, SurviveAnAgentThatWasStoppedWithinGit) {
  auto run = start(user.order("run-1"));
  user.write(worktree / "code", "work");
  ASSERT_EQ(::mkfifo((worktree / ".gitattributes").c_str(), 0600), 0);  // git would wait for somebody to write
  for (const auto* name : {"index.lock", "HEAD.lock", "refs/heads/work-run-1.lock"}) {
    auto lock = user.git({"rev-parse", "--git-path", name}, worktree);
    user.write(lock, "");
    fs::last_write_time(lock, fs::file_time_type::clock::now() + 1h);  // by the clock of a server
  }
  auto lock = worktree / user.git({"rev-parse", "--git-path", "index.lock"}, worktree);
  user.write("notes", "the user's");
  fs::remove(lock);
  fs::create_symlink(user.home() / "notes", lock);
  fakes::need(collect(*run));
  EXPECT_EQ(user.git({"show", "HEAD:code"}, worktree), "work");
  EXPECT_EQ(user.read("notes"), "the user's");
  user.write(worktree / "code", "more");
  user.program("path/git", R"(case "$*" in *" commit "*) echo no space; exit 4 ;; esac; exec /usr/bin/git "$@")");
  EXPECT_EQ(collect(*run).error().text(), "commit code-agent worktree: exit status 4: no space");
}

TEST_F(RunChanges, AreWithheldWhereARunIsInNoStateForThem) {
  auto run = start(user.order("run-1"));
  EXPECT_EQ(promote("run-1"), R"({"error":"run is still in progress"})");
  EXPECT_EQ(promote("run-2"), R"({"error":"run not found"})");
  run->update([](RunRecord& run) { run.state = RunState::done, run.branch = "Main "; });
  EXPECT_EQ(promote("run-1"), R"({"error":"refusing to push a protected branch"})");
  run->update([](RunRecord& run) { run.mode = RunMode::ask; });
  EXPECT_EQ(promote("run-1"), R"({"error":"run has no branch to promote"})");
  run->update([](RunRecord& run) { run.mode = RunMode::unset; });
  run->update([](RunRecord& run) { run.worktreeDir.clear(); });
  EXPECT_EQ(promote("run-1"), R"({"error":"run has no branch to promote"})");
}

TEST_F(RunChanges, LeaveByTheirOwnBranchOnly) {
  auto order = user.order("run-1");
  order.branch = "+main";
  auto run = start(order);
  user.write(worktree / "code", "work");
  fakes::need(collect(*run));
  run->update([](RunRecord& run) { run.state = RunState::done; });
  user.program("path/gh", "exit 4");
  user.program("origin.git/hooks/update", "exit 1");  // online editors take one branch only
  EXPECT_THAT(promote("run-1"), HasSubstr("`git merge +main` brings the changes"));
  user.program("origin.git/hooks/update", "exit 0");
  EXPECT_EQ(promote("run-1"), R"({"pushed":true,"branch":"+main","compareURL":""})");
  EXPECT_THAT(user.git({"ls-remote", "origin", "refs/heads/main"}), HasSubstr(user.git({"rev-parse", "main"})));
  EXPECT_THAT(user.git({"ls-remote", "origin", "refs/heads/+main"}),
              HasSubstr(user.git({"rev-parse", "HEAD"}, worktree)));
  user.program("path/gh", R"(echo "$@"; pwd; echo https://git.test/pull/7)");
  EXPECT_EQ(promote("run-1"), R"({"pushed":true,"branch":"+main","prURL":"https://git.test/pull/7"})");

  user.git({"remote", "set-url", "origin", "/nowhere"});
  EXPECT_THAT(promote("run-1"), HasSubstr(R"({"pushed":false,"error":"git push failed: )"));
  user.git({"remote", "remove", "origin"});
  EXPECT_THAT(promote("run-1"), AllOf(HasSubstr(R"("error":"no 'origin' remote is configured to push to; )"),
                                      HasSubstr("`git merge +main` brings the changes")));

  // The name that the user's SSH has for the server leads nowhere else.
  user.program("origin.git/hooks/post-receive", "echo Open a pull request: https://git.test/team/app/pull/new/+main");
  user.program("path/gh", "exit 4");
  user.program("path/ssh", "exit 255");
  user.git({"config", "remote.origin.url", "git@git.test-work:team/app.git"});
  user.git({"config", "remote.origin.pushurl", user.origin});
  user.git({"commit", "-q", "--allow-empty", "-m", "More"}, worktree);
  EXPECT_THAT(promote("run-1"), HasSubstr("https://git.test/team/app/compare/main...%2Bmain"));
}

TEST_F(RunChanges, LeaveForABranchThatOriginHas) {
  user.program("path/gh", R"(echo "$@" | grep -o -e "--base.*" > ~/asked; exit 4)");
  user.git({"switch", "-q", "-c", "idea"});
  for (const std::string base : {"main", "idea", "origin/main"}) {
    user.git({"commit", "-q", "--allow-empty", "-m", "The user's"});
    auto order = user.order("run-" + base.substr(0, 4));
    order.baseBranch = base;
    order.startCommit = user.git({"rev-parse", base});
    start(order)->update([](RunRecord& run) { run.state = RunState::done; });
    auto told = promote(order.id);
    EXPECT_EQ(user.read("asked"), "--base main\n") << base;
    EXPECT_EQ(told.find(R"("warning":"2 unpublished commits of idea went along")") != told.npos, base == "idea");
  }

  // In a fork, the project itself may have them.
  auto order = user.order("run-5");
  order.baseBranch = "idea";
  order.startCommit = user.git({"rev-parse", "idea"});
  user.git({"init", "-q", "--bare", user.home() / "upstream"});
  user.git({"remote", "add", "upstream", user.home() / "upstream"});
  user.git({"push", "-q", "upstream", "idea"});
  start(order)->update([](RunRecord& run) { run.state = RunState::done; });
  EXPECT_EQ(promote(order.id).find("warning"), std::string::npos);

  // Others have the project as origin, and tell git which remote is their fork.
  user.git({"push", "-q", "origin", "--delete", order.branch});
  user.git({"config", "remote.pushDefault", "upstream"});
  EXPECT_THAT(promote(order.id), HasSubstr(R"("pushed":true)"));
  EXPECT_EQ(user.git({"ls-remote", "origin", order.branch}), "");
  EXPECT_NE(user.git({"ls-remote", "upstream", order.branch}), "");
}

// The user's would check unfinished files that aren't pushed, and fail for them.
TEST_F(RunChanges, LeaveWithoutAnybodysHooks) {
  user.git({"config", "core.hooksPath", "node_modules/hooks"});
  user.git({"config", "push.recurseSubmodules", "on-demand"});
  auto run = start(user.order("run-1"));
  for (const fs::path& folder : {user.repository, worktree}) {
    user.program(folder / "node_modules/hooks/pre-push", "exit 1");
  }
  run->update([](RunRecord& run) { run.state = RunState::done; });
  user.program("path/gh", "exit 4");
  EXPECT_THAT(promote("run-1"), HasSubstr(R"("pushed":true)"));
}

// The user has gone on elsewhere since the conversation's last turn.
TEST_F(RunChanges, InTheUsersCheckoutPassTheUsersFilters) {
  user.write("app/tools/strip", "sed s/secret/-/");
  user.write("app/.gitattributes", "code filter=strip\n");
  user.commitAll("Filter");
  user.git({"config", "filter.strip.clean", "sh tools/strip"});
  for (const std::string id : {"run-1", "run-2"}) {
    auto run = startTurn(id, "checkout");
    user.write("app/code", id + " secret");
    fakes::need(collect(*run));
    EXPECT_EQ(user.git({"show", "thread:code"}), id + " -");
    user.git({"switch", "-q", "main"});
    user.write("app/tools/other", id);
    user.commitAll("Other");
  }
}

// A discard would delete what only seems to be published.
TEST_F(RunChanges, LeaveWholeOrNotAtAll) {
  auto run = start(user.order("run-1"));
  run->update([](RunRecord& run) { run.state = RunState::error; });
  user.write(worktree / "code", "work");
  user.program("path/gh", "exit 4");
  auto git =
      user.program("path/git", R"(case "$*" in *" commit "*) echo no space; exit 4 ;; esac; exec /usr/bin/git "$@")");
  EXPECT_THAT(promote("run-1"), HasSubstr("not all of the run's work is committed: commit code-agent worktree: "));
  EXPECT_EQ(user.git({"ls-remote", "origin", "work-run-1"}), "");
  fs::remove(git);
  EXPECT_THAT(promote("run-1"), HasSubstr(R"("pushed":true)"));
  EXPECT_EQ(user.git({"show", "origin/work-run-1:code"}), "work");
}

// The turns of a conversation share a worktree. Each branch has the work of those that were on it.
TEST_F(RunChanges, LeaveByTheBranchThatTheirTurnWasOn) {
  for (const auto* id : {"run-1", "run-2"}) {
    auto turn = startTurn(id, "worktree");
    if (id == std::string("run-2")) user.git({"switch", "-q", "-c", "experiment"}, worktree);
    user.write(worktree / "code", id);
    fakes::need(collect(*turn));
    turn->update([](RunRecord& run) { run.state = RunState::done; });
  }
  user.program("path/gh", "exit 4");
  EXPECT_THAT(promote("run-1"), HasSubstr(R"("branch":"thread")"));
  EXPECT_EQ(user.git({"show", "origin/thread:code"}), "run-1");
  EXPECT_EQ(runs.get("run-1")->record().branch, "thread");
  EXPECT_EQ(user.git({"ls-remote", "origin", "experiment"}), "");
  EXPECT_THAT(promote("run-2"), HasSubstr(R"("branch":"experiment")"));
}

TEST_F(RunChanges, LeaveOnlyWithSubmodulesThatOthersCanHave) {
  addSubmodule();
  auto run = start(user.order("run-1"));
  user.write(worktree / "lib/page", "");
  EXPECT_THAT(collect(*run).error().text(), HasSubstr("the files in lib belong to nothing"));
  fs::remove(worktree / "lib/page");
  user.git({"submodule", "--quiet", "update", "--init"}, worktree);
  auto commit = commitIn(worktree / "lib");
  run->update([](RunRecord& run) { run.state = RunState::done; });
  user.program("path/gh", "exit 4");
  EXPECT_THAT(promote("run-1"), AllOf(HasSubstr("no remote has what the branch needs of its submodules"),
                                      HasSubstr(fmt::format("push origin {}:refs/heads/work-run-1", commit))));
  fs::rename(user.repository / "lib", user.home() / "aside");
  EXPECT_THAT(promote("run-1"), HasSubstr("the branch changes the submodule lib, which isn't checked out in "));
  fs::rename(user.home() / "aside", user.repository / "lib");
  user.git({"push", "-q", "origin", commit + ":refs/heads/more"}, user.repository / "lib");
  EXPECT_THAT(promote("run-1"), HasSubstr(R"("pushed":true)"));
  // The user needn't have it to let an agent take what others have published.
  fs::remove_all(user.repository / "lib");
  user.git({"fetch", "-q"}, worktree / "lib");
  EXPECT_THAT(promote("run-1"), HasSubstr(R"("pushed":true)"));
}

// Discarding the run would delete it, and a promotion leave it out. But it may be what a build has made, too.
TEST_F(RunChanges, TellWhatIsNotCommittedInSubmodules) {
  addSubmodule();
  user.write("app/lib/page", "first");
  user.git({"add", "page"}, user.repository / "lib");
  commitIn(user.repository / "lib");
  user.git({"push", "-q", "origin", "main"}, user.repository / "lib");
  user.commitAll("Page");
  auto run = start(user.order("run-1"));
  user.git({"submodule", "--quiet", "update", "--init"}, worktree);
  user.write(worktree / "lib/built", "");
  user.write(worktree / "lib/page", "the agent's");
  // Also where that is all, and the agent was stopped.
  auto before = user.git({"rev-parse", "HEAD"}, worktree);
  fakes::need(collectChanges(
      *user.bridge, user.patience, *run, [&](std::string_view text) { said += text; }, before));
  EXPECT_THAT(said, HasSubstr("Not on the branch, as nobody has committed it in its submodule (a discard would delete "
                              "it):\n M lib/page\n?? lib/built\n"));

  // What the user has changed before is theirs.
  user.write("app/lib/page", "the user's");
  auto turn = startTurn("run-2", "checkout");
  fakes::need(collect(*turn));
  EXPECT_THAT(said, testing::Not(HasSubstr("submodule")));
  user.write("app/lib/other", "");
  fakes::need(collect(*turn));
  EXPECT_THAT(said, HasSubstr("Not on the branch, as nobody has committed it in its submodule:\n?? lib/other\n\n"));
}

TEST_F(RunChanges, AreCommittedBesideSubmodulesWithinOthers) {
  addSubmodule();
  user.git({"submodule", "--quiet", "add", user.origin, "nest"}, user.repository / "lib");
  commitIn(user.repository / "lib");
  user.git({"push", "-q", "origin", "main"}, user.repository / "lib");
  user.commitAll("Nest");
  auto run = start(user.order("run-1"));
  user.git({"submodule", "--quiet", "update", "--init", "--recursive"}, worktree);
  user.write(worktree / "new", "");
  fakes::need(collect(*run));
  EXPECT_THAT(run->record().files, testing::ElementsAre("new"));
  auto turn = startTurn("run-2", "checkout");
  user.write("app/other", "");
  fakes::need(collect(*turn));
  EXPECT_THAT(turn->record().files, testing::ElementsAre("other"));
}

// The hook that would do so is missing in clones that the bridge has made.
TEST_F(RunChanges, PublishTheirLargeFiles) {
  auto run = start(user.order("run-1"));
  run->update([](RunRecord& run) { run.state = RunState::done; });
  user.program("path/gh", "exit 4");
  user.program("path/git-lfs", "echo $* >~/lfs");
  user.write("app/.git/lfs/objects/1", "large");
  commitIn(worktree);
  EXPECT_THAT(promote("run-1"), HasSubstr(R"("pushed":true)"));
  EXPECT_EQ(user.read("lfs"), "push origin work-run-1\n");
}

TEST_F(RunChanges, ReplaceWhatAnAgentHasRewrittenSinceItsPromotion) {
  auto run = start(user.order("run-1"));
  run->update([](RunRecord& run) { run.state = RunState::done; });
  user.program("path/gh", "exit 4");
  auto rewrite = [&](const std::string& message) {  // as the next turn
    run->update([&](RunRecord& run) { run.branchStart = user.git({"rev-parse", "HEAD"}, worktree); });
    user.git({"commit", "-q", "--allow-empty", "--amend", "-m", message}, worktree);
    return promote("run-1");
  };
  auto published = [&] { return user.git({"ls-remote", "origin", "work-run-1"}).substr(0, 40); };
  commitIn(worktree);
  for (const auto* message : {"One", "Two"}) {
    EXPECT_THAT(rewrite(message), HasSubstr(R"("pushed":true)"));
    EXPECT_EQ(published(), user.git({"rev-parse", "HEAD"}, worktree));
  }
  // Others go on with it.
  user.git({"clone", "-q", "--branch", "work-run-1", user.origin, user.home() / "other"});
  auto commit = commitIn(user.home() / "other");
  user.git({"push", "-q"}, user.home() / "other");
  EXPECT_THAT(rewrite("Three"),
              AllOf(HasSubstr("git push failed: origin has commits on work-run-1 that this branch lacks"),
                    HasSubstr("origin work-run-1` in " + worktree.string())));
  EXPECT_EQ(published(), commit);
  user.git({"pull", "-q", "--no-rebase", "origin", "work-run-1"}, worktree);  // as it says
  EXPECT_THAT(promote("run-1"), HasSubstr(R"("pushed":true)"));
}

// Its settings would name programs to fetch what it lacks.
TEST_F(RunChanges, LeaveWithoutALookAtARepositoryInThePlaceOfASubmodule) {
  addSubmodule();
  auto turn = startTurn("run-1", "checkout");
  auto trap = user.home() / "sprung", module = user.repository / "lib";
  fs::remove(module / ".git");
  user.git({"init", "-q"}, module);
  commitIn(module);
  fakes::need(collect(*turn));
  user.write(module / ".git/config",
             "[core]\nrepositoryformatversion = 1\n[extensions]\npartialClone = x\n[remote \"x\"]\nurl = .\n"
             "promisor = true\nuploadpack = \"touch ~/sprung; false\"\n");
  fs::remove_all(module / ".git/objects");
  fs::create_directory(module / ".git/objects");
  turn->update([](RunRecord& run) { run.state = RunState::done; });
  (void)promote("run-1");
  EXPECT_FALSE(fs::exists(trap));
}

TEST(RemoteWebURL, IsThePageOfTheRepository) {
  struct Case {
    std::string_view remote, page;
  };
  const Case cases[] = {{"git@git.test:team/app.git", "https://git.test/team/app"},
                        {"ssh://git@git.test/team/app.git", "https://git.test/team/app"},
                        {" http://git.test/team/app", "https://git.test/team/app"},
                        {"https://x-access-token:t0k@git.test/team/app.git", "https://git.test/team/app"},
                        {"https://git.test/@team/app", "https://git.test/@team/app"},
                        {"/srv/git/a@b:c.git", ""},
                        {"file:///srv/app.git", ""},
                        {"", ""}};
  for (auto [remote, page] : cases) EXPECT_EQ(remoteWebURL(remote), page) << remote;
  EXPECT_EQ(compareURL("https://git.test/app", "main", "b"), "https://git.test/app/compare/main...b?expand=1");
  EXPECT_EQ(compareURL("https://gitlab.test/app", "main", "fix/#1"),
            "https://gitlab.test/app/-/compare/main...fix/%231");
}

}  // namespace
}  // namespace pelora::agents
