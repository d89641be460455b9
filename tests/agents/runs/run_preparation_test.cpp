#include "agents/runs/run_preparation.h"

#include "agents/access/project_python.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_patch.h"
#include "agents/workplace.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/worktrees.h"

using testing::AllOf;
using testing::HasSubstr;

namespace pelora::agents {
namespace {

class RunPreparation : public testing::Test {
 protected:
  RunPreparation() {
    fakes::need(prepare());
    worktree = run.record().worktreeDir;
    user.write(worktree / "code", "work\n");
    fakes::need(commitWorktree(*user.bridge, user.patience, run, "Work"));
  }

  Result<Missing> prepare() {
    said.clear();
    return prepareRun(*user.bridge, user.patience, run, [&](const std::string& step) { said += step + "\n"; });
  }
  std::string head() const { return user.git({"rev-parse", "HEAD"}, worktree); }

  Workplace user;
  AgentRun run{user.order("run-1")};
  fs::path worktree;
  std::string said;
};

TEST_F(RunPreparation, BringsBackAVanishedWorktreeWithAllItsCommits) {
  fakes::need(prepare());
  EXPECT_EQ(said, "Continuing isolated worktree on branch work-run-1\n");
  auto onBranch = head();
  user.git({"switch", "-q", "--detach"}, worktree);
  user.git({"commit", "-q", "--allow-empty", "-m", "On no branch"}, worktree);
  auto onNone = head();
  const std::tuple<const char*, std::function<void()>, std::string> cases[] = {
      {"deleted", [&] { fs::remove_all(worktree); }, onNone},
      {"taken by another repository",
       [&] {
         fs::remove(worktree / ".git");
         user.git({"init", "-q"}, worktree);
       },
       onNone},
      {"removed by git",
       [&] {
         user.git({"worktree", "remove", "--force", worktree});
       },
       onBranch},
  };
  for (const auto& [what, vanish, commit] : cases) {
    vanish();
    fakes::need(prepare());
    EXPECT_THAT(said, HasSubstr("The worktree is gone.")) << what;
    EXPECT_EQ(head(), commit) << what;
    EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), "") << what;
    EXPECT_EQ(user.read(worktree / "code"), "work\n") << what;
  }
}

TEST_F(RunPreparation, BringsPackagesAndTellsWhatIsMissing) {
  user.write("app/node_modules/lib/index", "user's");
  fakes::need(prepare());
  EXPECT_EQ(user.read(worktree / "node_modules/lib/index"), "user's");
  user.write("app/code", "half a function");
  user.write("app/notes", "new");
  user.git({"commit", "-q", "--allow-empty", "-m", "A colleague's"});
  user.git({"push", "-q", "origin", "main"});
  user.git({"reset", "-q", "--soft", "HEAD~1"});
  AgentRun next(user.order("run-2"));
  said.clear();
  fakes::need(prepareRun(*user.bridge, user.patience, next, [&](auto& step) { said += step + "\n"; }));
  EXPECT_THAT(said, testing::EndsWith("\nYour uncommitted changes (2 files) are left out\n"
                                      "Newer commits of origin/main are left out: 1\n"));
  EXPECT_EQ(user.read(next.record().worktreeDir / fs::path("node_modules/lib/index")), "user's");
}

// As direnv and mise do.
TEST_F(RunPreparation, BringsWhatTheShellSetsInTheProject) {
  user.program("app/bin/greet", "echo \"$HELLO\"");
  user.commitAll("Greet");
  user.program(
      ".bash_profile",
      "export LEFT=1; enter() { case $PWD in */app) unset LEFT; export HELLO=\"it's $PWD\" PATH=$PWD/bin:$PATH "
      "FLAGS=\"-I$PWD/new -I$PWD/.direnv/go -L$PWD-old $PWD/bin,$PWD/large?a=$PWD/.direnv&b\";; "
      "esac; }; PROMPT_COMMAND=(true enter)");
  AgentRun next(user.order("run-2"));
  fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&&...) {}));
  const fs::path folder = next.record().worktreeDir;
  fakes::Variable left("LEFT", "1");
  EXPECT_EQ(runShellCommand(user.patience, folder, "greet; echo $LEFT").output, "it's " + folder.string() + "\n\n");
  EXPECT_EQ(runShellCommand(user.patience, folder, "echo $FLAGS").output,
            fmt::format("-I{0}/new -I{1}/.direnv/go -L{1}-old {0}/bin,{0}/large?a={1}/.direnv&b\n", folder.string(),
                        user.repository.string()));
  EXPECT_EQ(user.git({"status", "--porcelain"}, folder), "");

  user.program(".bash_profile", "");
  run.update([&](RunRecord& run) { run = next.record(); });
  fakes::need(prepare());
  EXPECT_FALSE(fs::exists(folder / shellFolder));
}

TEST_F(RunPreparation, ChecksOutSubmodulesFromTheUsersCopies) {
  user.git({"config", "--global", "protocol.file.allow", "always"});
  auto library = user.home() / "a library", nest = user.home() / "nest";
  for (const auto& repository : {nest, library}) {
    user.git({"init", "-q", repository});
    user.write(repository / ".gitattributes", "* filter=spring\n");
    user.write(repository / "page", "published");
    if (repository == library) user.git({"submodule", "--quiet", "add", nest, "nest"}, library);
    user.git({"add", "-A"}, repository);
    user.git({"commit", "-q", "-m", "First"}, repository);
  }
  for (const auto* name : {"libs/ours", "gone"}) user.git({"submodule", "--quiet", "add", library, name});
  user.git({"submodule", "--quiet", "update", "--init", "--recursive"});
  const auto copy = user.repository / "libs/ours";
  user.git({"commit", "-q", "--allow-empty", "-m", "Unpublished"}, copy);
  user.commitAll("Submodules");
  user.git({"submodule", "--quiet", "deinit", "gone"});
  user.git({"config", "filter.spring.smudge", "touch ~/sprung; cat"}, copy);
  user.program("app/.git/modules/libs/ours/hooks/post-checkout", "touch ~/sprung");
  user.git({"config", "remote.origin.uploadpack", "touch ~/sprung; false"}, copy);
  fs::rename(library, user.home() / "offline");
  auto before = user.git({"status", "--porcelain=v2", "--branch"}, copy);

  AgentRun next(user.order("run-2"));
  said.clear();
  fakes::need(prepareRun(*user.bridge, user.patience, next, [&](auto& step) { said += step + "\n"; }));
  const fs::path folder = next.record().worktreeDir, own = folder / "libs/ours";
  EXPECT_THAT(said, testing::EndsWith(" or the disk is nearly full: gone\n"));
  EXPECT_EQ(user.read(own / "nest/page"), "published");
  EXPECT_EQ(user.git({"status", "--porcelain"}, folder), "");
  EXPECT_EQ(user.git({"log", "--format=%s %D"}, own), "Unpublished HEAD\nFirst origin/main, origin/HEAD");
  EXPECT_EQ(user.git({"remote", "get-url", "origin"}, own), library);

  user.write(own / "page", "the agent's");
  user.git({"commit", "-q", "-a", "-m", "Agent"}, own);
  auto commit = user.git({"rev-parse", "HEAD"}, own);
  fakes::need(commitWorktree(*user.bridge, user.patience, next, "Work"));
  EXPECT_THAT(user.git({"ls-tree", "work-run-2", "libs/ours"}), HasSubstr(commit));
  EXPECT_EQ(user.git({"status", "--porcelain=v2", "--branch"}, copy), before);
  EXPECT_FALSE(fs::exists(user.home() / "sprung"));
}

// As `git add .` leaves one behind that was cloned or generated there: no submodule knows of it.
TEST_F(RunPreparation, BringsARepositoryWithinTheProject) {
  const auto inner = user.repository / "inner";
  user.git({"init", "-q", inner});
  user.write(inner / "page", "generated");
  user.git({"add", "page"}, inner);
  user.git({"commit", "-q", "-m", "First"}, inner);
  user.commitAll("All");
  AgentRun next(user.order("run-2"));
  fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
  EXPECT_EQ(user.read(fs::path(next.record().worktreeDir) / "inner/page"), "generated");
}

TEST_F(RunPreparation, FailsWhereTheRunCannotGoOn) {
  user.write(worktree / "draft", "unsaved");
  fs::rename(user.repository, user.home() / "away");  // as on a disk that isn't there now
  EXPECT_EQ(prepare().error().text(), "workspace not found: " + user.repository.string());
  EXPECT_EQ(user.read(worktree / "draft"), "unsaved");
  fs::rename(user.home() / "away", user.repository);

  user.git({"worktree", "remove", "--force", worktree});
  user.git({"branch", "-D", "work-run-1"});
  EXPECT_EQ(prepare().error().text(), R"(the run's worktree is gone, and so is its branch "work-run-1")");
  EXPECT_FALSE(fs::exists(worktree));

  run.update([&](RunRecord& run) { run.worktreeDir = user.home() / "clone"; });
  EXPECT_THAT(prepare().error().text(), HasSubstr("workspace not found: "));
}

// Else the agent would get a folder without the project, and the run would pass for done.
TEST_F(RunPreparation, TellsHowToBeginWhereNothingIsCommitted) {
  user.git({"init", "-q", user.home() / "new"}, user.home());
  user.write("zip/page", "downloaded");
  user.write("app/node_modules/page", "ignored");
  user.write("app/untracked/page", "as below an accidental repository in the home");
  for (const auto* folder : {"new", "zip", "app/node_modules", "app/untracked"}) {
    for (auto order : {user.order("run-2"), user.turn("run-3", "worktree")}) {
      order.workspace = user.home() / folder;
      order.baseBranch.clear();
      AgentRun begun(order);
      auto prepared = prepareRun(*user.bridge, user.patience, begun, [](auto&) {});
      EXPECT_THAT(prepared.error().text(), HasSubstr(fmt::format("nothing in {} is committed yet", order.workspace)));
      EXPECT_EQ(begun.record().worktreeDir, "");
    }
  }
}

// An installation runs scripts that the branch names, outside of any sandbox.
TEST_F(RunPreparation, InstallsNothingThatAnAgentMayHaveWritten) {
  user.program("path/npm", "echo \"$PWD\" >> ~/installed");
  auto installed = [&] { return fs::path(text::trimmed(user.read("installed"))).filename(); };
  user.write(worktree / "package.json", "{}");
  fakes::need(commitWorktree(*user.bridge, user.patience, run, "Package"));
  user.git({"worktree", "remove", "--force", worktree});
  fakes::need(prepare());
  EXPECT_THAT(said, HasSubstr("An agent may have worked on this branch"));
  auto beginAt = [&](const std::string& branch, const std::string& id) {
    auto order = user.order(id);
    order.baseBranch = branch;
    AgentRun next(order);
    fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
  };
  beginAt("work-run-1", "run-2");
  beginAt(user.git({"rev-parse", "work-run-1"}), "run-3");
  user.git({"branch", "taken-over", "work-run-1"});
  user.git({"push", "-q", "origin", "work-run-1"});
  user.git({"worktree", "remove", "--force", worktree});
  user.git({"branch", "-D", "work-run-1"});
  beginAt("work-run-1", "run-4");
  beginAt("origin/work-run-1", "run-5");
  EXPECT_EQ(installed(), "(none)");
  beginAt("taken-over", "run-6");
  EXPECT_EQ(installed(), "run-6");
  auto order = user.order("run-7");
  order.branch = "taken-over";
  AgentRun next(order);
  fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
  EXPECT_EQ(installed(), "run-7");
}

// Nobody has ever installed any there. A lock file that the project lacks would be the only change of many agents.
TEST_F(RunPreparation, InstallsThePackagesOfAClone) {
  user.program("path/npm", "[ \"$*\" = 'install --no-save' ] && pwd; exit 1");
  user.write("app/package.json", "{}");
  user.commitAll("Package");
  auto order = user.order("run-2");
  order.workspace = user.bridge->config()->dataFolder() / "repos/app";
  user.git({"clone", "-q", user.repository, order.workspace});
  AgentRun next(order);
  auto lacks = fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
  const auto worktree = next.record().worktreeDir;
  EXPECT_THAT(lacks.packages, HasSubstr("prepare branch-matched dependencies: " + worktree));

  user.write(fs::path(worktree) / "node_modules/.gitignore", "*");
  lacks = fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
  EXPECT_EQ(lacks.packages, "") << "they are there";
}

TEST_F(RunPreparation, BringsPackagesThatLieElsewhere) {
  user.write("app/.gitignore", ".pnp.cjs\n.venv\n");
  for (const auto* file : {"package.json", "yarn.lock", "poetry.lock", "api/Pipfile"})
    user.write("app/" + std::string(file), "{}");
  user.commitAll("Packages");
  user.write("app/.pnp.cjs", "../.yarn");
  user.program("path/yarn", "echo ../../.yarn > .pnp.cjs");
  user.write("poetry/pyvenv.cfg", "home = /usr/bin\n");
  user.program("poetry/bin/python", "");
  user.program("path/poetry", "echo ~/poetry");
  user.program("path/pipenv", "echo ~/poetry");
  AgentRun second{user.order("run-2")};
  fakes::need(prepareRun(*user.bridge, user.patience, second, [](auto&) {}));
  const fs::path place = second.record().worktreeDir;
  EXPECT_EQ(user.read(place / ".pnp.cjs"), "../../.yarn\n");
  for (const auto& folder : {place, place / "api"}) EXPECT_EQ(pythonEnvironmentOf(folder), folder / ".venv");
}

// As after "pip install --editable", for the user or with pyenv.
TEST_F(RunPreparation, HasPythonImportTheAgentsCodeWithoutAnEnvironment) {
  user.write("app/setup.py", "");
  user.commitAll("Python");
  user.program("path/python3", "echo ~/.local; echo ~/pyenv");
  const std::string packages = "/lib/python3.11/site-packages/";
  user.write(".local" + packages + "other.pth", "/other");
  auto importedBy = [&](const std::string& id) {
    AgentRun next{user.order(id)};
    fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
    const fs::path place = next.record().worktreeDir;
    auto lines = runShellCommand(user.patience, place, "cat \"$PYTHONUSERBASE\"" + packages + "*.pth").output;
    return text::replaceAll(lines, place.string(), "WORKTREE");
  };
  EXPECT_THAT(importedBy("run-2"), HasSubstr("No such file")) << "nothing leads to the project";
  user.write("pyenv" + packages + "app.pth", (user.repository / "src").string());
  const auto users = user.home().string() + "/.local/lib/python3.11/site-packages\n";
  EXPECT_EQ(importedBy("run-3"), users + "WORKTREE/src/other");
  user.write("pyenv/pyvenv.cfg", "");
  AgentRun next{user.order("run-4")};
  fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
  EXPECT_EQ(user.read(next.record().worktreeDir + "/.venv" + packages + "app.pth"), next.record().worktreeDir + "/src");
}

TEST_F(RunPreparation, SaysNothingOfPackagesWhereACloneNeedsNone) {
  auto order = user.order("run-2");
  order.workspace = user.bridge->config()->dataFolder() / "repos/app";
  user.git({"clone", "-q", user.repository, order.workspace});
  AgentRun next(order);
  std::string steps;
  for (int turn = 0; turn < 2; ++turn) {
    fakes::need(prepareRun(*user.bridge, user.patience, next, [&](auto& step) { steps += step; }));
    user.write(fs::path(next.record().worktreeDir) / "code", "work\n");
    fakes::need(commitWorktree(*user.bridge, user.patience, next, "Work"));
  }
  EXPECT_THAT(steps, Not(HasSubstr("packages")));
}

// It travels as JSON.
TEST_F(RunPreparation, LeadsToAPatchThatFitsFilesInOtherEncodings) {
  user.write("app/latin", "gr\374n\nold\n");
  user.write("app/.gitattributes", "latin diff\n");
  user.commitAll("Latin");
  AgentRun next(user.order("run-2"));
  fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
  worktree = next.record().worktreeDir;
  user.write(worktree / "latin", "gr\374n\nnew\n");
  user.write(worktree / "code", "work\n");
  fakes::need(commitWorktree(*user.bridge, user.patience, next, "Work"));
  // An agent that is locked in can write into the system's temporary folder.
  fs::create_directory(user.home() / "tmp");
  fakes::Variable temporary("TMPDIR", user.home() / "tmp");
  user.write(".profile", "mine");
  user.program("path/git", R"(for folder in "$TMPDIR"/*/; do ln -s "$HOME/.profile" "$folder.gitattributes"; done
                              exec /usr/bin/git "$@")");
  auto patch = fakes::need(patchOf(*user.bridge->config(), user.patience, next.record()));
  EXPECT_EQ(user.read(".profile"), "mine");
  EXPECT_TRUE(text::isValid(patch));
  EXPECT_THAT(patch, AllOf(HasSubstr("+work"), HasSubstr(" grün\n-old\n+new")));
  user.write("patch", patch);
  user.git({"apply", "--index", user.home() / "patch"});
  EXPECT_EQ(user.git({"diff", "--cached", "work-run-2"}), "");
}

// A file that `git status` of the user's checkout calls clean, though its attributes ask for other line ends.
TEST_F(RunPreparation, LeavesLineEndsAsTheyAreCommitted) {
  user.write("app/windows", "first\r\n");
  user.commitAll("Windows");
  user.write("app/.gitattributes", "windows text\n");
  user.git({"add", ".gitattributes"});
  user.git({"commit", "-q", "-m", "Attributes"});
  AgentRun next(user.order("run-2"));
  fakes::need(prepareRun(*user.bridge, user.patience, next, [](auto&) {}));
  user.write(fs::path(next.record().worktreeDir) / "code", "work\n");
  fakes::need(commitWorktree(*user.bridge, user.patience, next, "Work"));
  EXPECT_EQ(user.git({"diff", "--name-only", "main", "work-run-2"}), "code");
}

TEST_F(RunPreparation, FetchesABaseBranchThatWasPushedSince) {
  auto colleague = user.home() / "colleague";
  user.git({"clone", "-q", user.origin, colleague});
  std::string start;
  auto beginAt = [&](const std::string& branch) {
    auto order = user.order("run-2");
    order.baseBranch = branch;
    AgentRun next(order);
    auto prepared = prepareRun(*user.bridge, user.patience, next, [](auto&) {});
    start = next.record().startCommit;
    return prepared;
  };
  for (const auto* base : {"idea", "idea", "origin/idea"}) {
    user.git({"commit", "-q", "--allow-empty", "-m", "More"}, colleague);
    user.git({"push", "-q", "origin", "HEAD:idea"}, colleague);
    fakes::need(beginAt(base));
    EXPECT_EQ(start, user.git({"rev-parse", "HEAD"}, colleague));
  }

  // Their own fork, where the branch is deleted once it is merged, and another that doesn't answer.
  user.git({"remote", "add", "kim", colleague});
  user.git({"remote", "add", "ada", "/nowhere"});
  user.git({"switch", "-q", "-c", "fix/größe"}, colleague);
  fakes::need(beginAt("kim/fix/größe"));
  EXPECT_EQ(start, user.git({"rev-parse", "HEAD"}, colleague));
  user.git({"switch", "-q", "--detach"}, colleague);
  user.git({"branch", "-q", "-D", "fix/größe"}, colleague);
  fakes::need(beginAt("kim/fix/größe"));

  fs::rename(user.origin, user.home() / "away");
  EXPECT_THAT(beginAt("later").error().text(),
              HasSubstr("base branch \"later\" isn't known here, and newer ones can't be fetched: fatal: "));
}

// Somebody merges it while the agent works, and tidies up.
TEST_F(RunPreparation, NotesWhereTheBaseBranchStood) {
  user.git({"switch", "-q", "-c", "next"});
  user.git({"branch", "-D", "main"});
  user.git({"update-ref", "-d", "refs/remotes/origin/main"});
  fakes::need(prepare());
  fakes::need(finalizeDiff(*user.bridge, user.patience, run, [](auto) {}));
  EXPECT_THAT(run.record().files, testing::ElementsAre("code"));
  EXPECT_THAT(fakes::need(patchOf(*user.bridge->config(), user.patience, run.record())), HasSubstr("+work"));

  auto changed = [&] {
    return manifestChangedOnBranch(user.patience, worktree, baseOf(user.patience, worktree, run.record()));
  };
  EXPECT_FALSE(changed());
  user.write(worktree / "package.json", "{}");
  fakes::need(commitWorktree(*user.bridge, user.patience, run, "Package"));
  EXPECT_TRUE(changed());
}

}  // namespace
}  // namespace pelora::agents
