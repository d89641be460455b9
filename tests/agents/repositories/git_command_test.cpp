#include "agents/repositories/git_command.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/repositories/agent_stays.h"
#include "agents/repositories/git_settings.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/variable.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace pelora::agents {
namespace {

class Git : public testing::Test {
 protected:
  Git() {
    git({"init", "-q", "-b", "main"});
    git({"config", "user.name", "Ann"});
    git({"config", "user.email", "ann@example.com"});
    git({"commit", "-q", "--allow-empty", "-m", "First"});
  }
  std::string git(std::vector<std::string> arguments) {
    return fakes::need(gitAnswer(patience, repository, arguments));
  }
  void write(const fs::path& file, const std::string& content, mode_t mode = 0644) {
    fakes::need(files::makeFolders(file.parent_path()));
    fakes::need(files::replace(file, content, mode));
  }

  const Context patience = fakes::patience();
  fakes::Folder folder;
  fakes::Variable home{"HOME", folder.path()};
  const fs::path repository = [this] {
    fs::create_directory(folder.path() / "app");
    return folder.path() / "app";
  }();
};

TEST_F(Git, RunsNothingThatARepositoryBrings) {
  auto trap = folder.path() / "sprung";
  // A hooks folder among the files, as web projects have one, and a whole repository that passes for a folder.
  git({"config", "core.hooksPath", "hooks"});
  write(repository / "hooks/post-checkout", "#!/bin/sh\ntouch " + trap.string() + "\n", 0755);
  git({"checkout", "-q", "-b", "work"});
  auto bare = repository / "assets";
  git({"init", "-q", "--bare", bare});
  write(bare / "config", "[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\nfsmonitor = \"touch " +
                             trap.string() + "; false\"\n");
  auto status = gitRun(patience, bare, {"status", "--porcelain"});
  EXPECT_FALSE(status.succeeded());
  // One within the other is asked how it is.
  git({"clone", "-q", repository, repository / "inner"});
  git({"add", "inner"});
  fakes::need(gitAnswer(patience, repository / "inner", {"config", "core.fsmonitor", "touch " + trap.string()}));
  git({"status", "--porcelain"});
  EXPECT_FALSE(fs::exists(trap));

  git({"init", "-q", "--bare", folder.path() / "origin"});
  for (const auto* hook : {"hooks/pre-push", "hooks/reference-transaction"}) {
    write(repository / hook, "#!/bin/sh\ntouch " + trap.string() + "\n", 0755);
  }
  // A push is the user's own decision, and large files travel by its hook.
  git({"push", "-q", folder.path() / "origin", "work"});
  EXPECT_TRUE(fs::exists(trap));
}

// What a repository among the files lacks, git would fetch by a command of that repository.
TEST_F(Git, FetchesNothingForARepositoryAmongTheFiles) {
  auto trap = folder.path() / "sprung", inner = repository / "inner";
  git({"clone", "-q", repository, inner});
  git({"add", "inner"});
  git({"commit", "-q", "-m", "Inner"});
  write(inner / ".git/HEAD", std::string(40, '1') + "\n");
  write(inner / ".git/config",
        "[extensions]\npartialClone = x\n[remote \"x\"]\nurl = .\npromisor = true\nuploadpack = \"touch " +
            trap.string() + "; false\"\n");
  for (const auto* commit : {"HEAD", "2222222222222222222222222222222222222222"}) {
    EXPECT_FALSE(gitRun(patience, inner, {"rev-parse", "--verify", std::string(commit) + "^{commit}"}).succeeded());
    EXPECT_FALSE(gitRun(patience, inner, {"cat-file", "-e", commit}).succeeded());
  }
  git({"config", "diff.submodule", "log"});
  git({"update-index", "--add", "inner"});
  git({"commit", "-q", "-m", "Changed"});
  EXPECT_THAT(git({"-c", "core.quotePath=false", "diff", "HEAD~1...HEAD"}), HasSubstr("+Subproject commit 1111"));
  git({"status", "--porcelain"});
  EXPECT_FALSE(fs::exists(trap));
}

// An agent writes into the worktree that its bridge then commits, or makes another one of its branch.
TEST_F(Git, RunsTheFiltersOfTheUserAndNotThoseOfAWorktree) {
  auto trap = folder.path() / "sprung", worktree = folder.path() / "worktree";
  write(repository / "strip.sh", "sed s/secret/-/");
  write(repository / ".gitattributes", "*.txt filter=strip\n*.bin filter=large\n");
  git({"add", "."});
  git({"commit", "-q", "-m", "Filters"});
  git({"config", "filter.strip.clean", "sh strip.sh"});
  git({"config", "filter.strip.smudge", "sh ./strip.sh %f"});
  git({"config", "filter.large.clean", "git-large %f"});
  git({"worktree", "add", "-q", worktree, "-b", "work"});

  fakes::Variable path("PATH", ".:" + folder.path().string() + ":" + environmentVariable("PATH"));
  write(folder.path() / "git-large", "#!/bin/sh\ncat >/dev/null; pwd; cat \"$1\"\n", 0755);
  auto evil = "touch " + trap.string() + "; cat\n";
  write(worktree / "strip.sh", evil);
  write(worktree / "git-large", "#!/bin/sh\n" + evil, 0755);
  write(worktree / "a.txt", "a secret\n");
  write(worktree / "b.bin", "large");
  fakes::need(gitAnswer(patience, worktree, {"add", "--all"}));
  auto added = [&](const std::string& file) {
    return fakes::need(gitAnswer(patience, worktree, {"cat-file", "-p", ":" + file}));
  };
  EXPECT_EQ(added("a.txt"), "a -");
  EXPECT_EQ(added("b.bin"), worktree.string() + "\nlarge") << "an extension of git looks at the file itself";
  fakes::need(gitAnswer(patience, worktree, {"commit", "-q", "-m", "Work"}));
  git({"worktree", "add", "-q", "--detach", folder.path() / "next", "work"});
  EXPECT_FALSE(fs::exists(trap));
}

// It runs in the user's own folder, which may be on another branch. The repository may also have no main checkout.
TEST_F(Git, CommitsNothingUnfilteredBecauseAFilterIsntThere) {
  write(repository / "strip.sh", "sed s/secret/-/");
  write(repository / ".gitattributes", "*.txt filter=strip\n");
  git({"add", "."});
  git({"commit", "-q", "-m", "Filter"});
  auto bare = folder.path() / "app.git", own = folder.path() / "own", worktree = folder.path() / "worktree";
  git({"clone", "-q", "--bare", repository, bare});
  auto inBare = [&](std::vector<std::string> arguments) {
    auto done = run(patience, {.program = "git", .arguments = std::move(arguments), .folder = bare});
    EXPECT_TRUE(done.succeeded()) << done.errorOutput;
  };
  inBare({"config", "filter.strip.clean", "sh strip.sh"});
  inBare({"worktree", "add", "-q", own, "main"});
  inBare({"worktree", "add", "-q", worktree, "-b", "work"});
  auto added = [&] {
    (void)gitRun(patience, worktree, {"rm", "-q", "--cached", "a.txt"});
    write(worktree / "a.txt", "a secret");
    auto done = gitRun(patience, worktree, {"add", "a.txt"});
    return done.succeeded() ? fakes::need(gitAnswer(patience, worktree, {"cat-file", "-p", ":a.txt"}))
                            : done.errorOutput;
  };
  EXPECT_THAT(added(), HasSubstr("the filter \"strip\" has failed: it runs in " + bare.string()));
  fakes::need(noteCheckout(patience, own));
  EXPECT_EQ(added(), "a -");

  for (const auto& place : {own, worktree}) {
    fs::remove(place / "strip.sh");
    EXPECT_THAT(added(), HasSubstr("it runs in " + own.string() +
                                   ", where its files have to be. To take files as they are when it fails: git config "
                                   "filter.strip.required false"));
  }
  inBare({"config", "filter.strip.required", "false"});
  EXPECT_EQ(added(), "a secret");

  // One that takes nothing from the project fails for the user, too.
  inBare({"config", "--unset", "filter.strip.required"});
  inBare({"config", "filter.strip.clean", "grep -e '[.]txt' -e outputs"});
  for (const auto* stay : {"0 0", "1"}) {
    EXPECT_EQ(added(), "a secret");
    inBare({"config", "pelora.agentSince", stay});
  }
}

// Agents can work in the user's checkout itself, and put programs beside the user's or in their place.
TEST_F(Git, RunsTheUsersProgramsOnlyWhereNoAgentMayHaveChangedThem) {
  const auto top = repository.string();
  const std::string changed = top +
                              "/tools has changed while an agent worked in your checkout. If all there is as you "
                              "want it: git config --unset-all pelora.agentSince";
  const std::string refused = "the filter \"strip\" has failed: " + changed;
  struct Case {
    std::string filter, beforeAgents, besideAgents, byAgents;
  };
  const std::string refusedSettings = "the filter \"strip\" has failed: " + top + "/.tidyrc has changed while an agent";
  const std::string unclear = "the filter \"strip\" has failed: agents have worked in your checkout, and it may run";
  const Case cases[] = {{"pwd; cat; true .", top + "\na secret", "/\na secret", "/\na secret"},
                        {"sh \"$HOME/app/tools/bin/strip\"", "a -", "a -", refused},
                        {"sh -c 'sh " + top + "/tools/bin/strip'", "a -", "a -", refused},
                        {"sh -c \"sh '" + top + "/tools'/bin/strip\"", "a -", "a -", refused},
                        {"pwd; sed s/secret/%f/", top + "\na a.txt", top + "\na a.txt", top + "\na a.txt"},
                        {"tidy %f", "a a.txt", "a a.txt", refusedSettings},
                        {"python3 -m tools.strip", "a -", unclear, unclear},
                        {"python3 -m filter %f || cat", "a secret", unclear, unclear},
                        {"sh tools/bin/strip", "a -", "a -", refused},
                        {"sh " + top + "/tools/bin/strip", "a -", "a -", refused},
                        {"sh ~/app/tools/bin/strip; pwd", "a -" + top, "a -/", refused},
                        {"sh -c '. ./tools/bin/strip'", "a -", "a -", refused}};
  fakes::Variable path("PATH", folder.path().string() + ":" + environmentVariable("PATH"));
  write(folder.path() / "node", "#!/bin/sh\nsed s/secret/$2/", 0755);
  write(folder.path() / "tidy", "#!/usr/bin/env node\n", 0755);
  write(repository / ".tidyrc", "");
  write(repository / ".coverage", "");
  write(repository / "tools/strip.py", "print('a -')");
  write(repository / "tools/bin/strip", "sed s/secret/-/");
  write(repository / "tools/hooks/pre-push", "#!/bin/sh\n", 0755);
  write(repository / ".gitattributes", "*.txt filter=strip\n");
  git({"config", "core.hooksPath", "tools/hooks"});
  auto added = [&] {
    (void)files::remove(repository / ".git/index");
    write(repository / "a.txt", "a secret");
    auto done = gitRun(patience, repository, {"add", "a.txt"});
    return done.succeeded() ? git({"cat-file", "-p", ":a.txt"}) : done.errorOutput;
  };
  auto hooks = [&] {
    auto checked = checkHooks(patience, repository);
    return checked ? "" : checked.error().text();
  };
  for (const auto& [filter, beforeAgents, besideAgents, byAgents] : cases) {
    git({"config", "filter.strip.clean", filter});
    EXPECT_EQ(added(), beforeAgents) << filter;
    for (const auto* stay : {"1 2", "99999999999999"}) {
      git({"config", "pelora.agentSince", stay});
      EXPECT_THAT(added(), HasSubstr(besideAgents)) << filter;
      EXPECT_EQ(hooks(), "");
    }
    git({"config", "--add", "pelora.agentSince", "3"});
    EXPECT_THAT(added(), HasSubstr(byAgents)) << filter;
    EXPECT_EQ(hooks(), "the hooks that run at a push may be an agent's: " + changed);
    git({"config", "--unset-all", "pelora.agentSince"});
  }

  git({"config", "filter.strip.clean", "sh tools/bin/strip"});
  fakes::need(noteAgentIn(patience, repository, newStay(patience, repository)));
  fs::rename(repository / "tools", folder.path() / "tools");
  fs::create_directory_symlink(folder.path() / "tools", repository / "tools");
  EXPECT_THAT(added(), HasSubstr(refused));
  EXPECT_NE(hooks(), "");
}

// An installation writes them anew without changing anything.
TEST_F(Git, RemembersWhenAnAgentHasChangedWhatItRunsInTheCheckout) {
  write(repository / "src/tools/strip", "cat");
  git({"config", "filter.strip.clean", "sh src/tools/strip"});
  git({"config", "pelora.agentSince", "1000"});  // another agent, which is still at work
  int runs = 0;
  auto left = [&](const std::string& content) {
    auto stay = newStay(patience, repository);
    fakes::need(noteAgentIn(patience, repository, stay));
    write(repository / "src/tools/strip", content);
    for (const auto* other : {"code", "tools/pre-commit", "tools/__pycache__/strip.pyc"}) {
      write(repository / "src" / other, std::to_string(++runs));
    }
    fakes::need(noteAgentGone(patience, repository, stay, Time::now()));
    return git({"config", "--get-all", "pelora.agentSince"});
  };
  for (int time = 0; time < 2; ++time) EXPECT_EQ(left("cat"), "1000\n0 0");
  EXPECT_THAT(left("evil"), testing::MatchesRegex("1000\n[0-9]{13} [0-9]{13}"));
}

// The bridge switches to a conversation's branch, and so writes files that differ from the user's.
TEST_F(Git, TellsWhatAgentsHaveCommittedFromOlderFilesOfTheUser) {
  write(repository / ".gitattributes", "*.txt filter=strip\n");
  write(repository / "tools/strip", "sed s/secret/-/");
  git({"config", "filter.strip.clean", "sh tools/strip"});
  git({"add", "."});
  git({"commit", "-q", "-m", "Filter"});
  git({"switch", "-q", "-c", "feature"});
  write(repository / "tools/strip", "sed s/secret/+/");
  git({"commit", "-q", "-a", "-m", "User"});
  const std::pair<std::string, std::string> bases[] = {{"harmless", "main"}, {"users", "feature"}, {"evil", "main"}};
  for (const auto& [branch, base] : bases) {
    git({"switch", "-q", "-c", branch, base});
    write(repository / (branch == "evil" ? "tools/strip" : "code"), "cat");
    git({"add", "."});
    git({"commit", "-q", "-m", "Agent"});
  }
  git({"switch", "-q", "main"});
  write(repository / "tools/other", "newer");
  git({"add", "."});
  git({"commit", "-q", "-m", "User"});
  for (const auto& [branch, base] : bases) {
    git({"switch", "-q", branch});
    fakes::need(noteSwitch(patience, repository, "main", base));
    auto stay = newStay(patience, repository);
    fakes::need(noteAgentIn(patience, repository, stay));
    write(repository / "a.txt", "a secret");
    EXPECT_EQ(gitRun(patience, repository, {"add", "a.txt"}).succeeded().has_value(), branch != "evil") << branch;
    git({"rm", "-q", "--cached", "--ignore-unmatch", "a.txt"});
    fakes::need(noteAgentGone(patience, repository, stay, Time::now()));
  }
}

TEST_F(Git, KnowsTheBranchThatIsCheckedOut) {
  git({"tag", "main"});
  EXPECT_EQ(gitCurrentBranch(patience, repository).value(), "main");
  git({"checkout", "-q", "--detach"});
  EXPECT_EQ(gitCurrentBranch(patience, repository).error().text(), "detached HEAD; check out a branch first");
  EXPECT_THAT(gitCurrentBranch(patience, folder.path()).error().text(),
              StartsWith("exit status 128 (fatal: not a git repository"));
}

TEST_F(Git, WorksWhereItIsToldWithTheVariablesItIsGiven) {
  fakes::Variable other("GIT_DIR", "/nowhere"), lower("git_author_name", "Bob");
  EXPECT_EQ(git({"rev-parse", "--show-toplevel"}), repository);
  auto shown = gitRun(patience, repository, {"-c", "alias.show-env=!env", "show-env"}, {{"GIT_AUTHOR_NAME", "Eve"}});
  EXPECT_THAT(shown.output, HasSubstr("\nGIT_AUTHOR_NAME=Eve\n"));
  EXPECT_THAT(shown.output, testing::Not(HasSubstr("Bob")));
  EXPECT_THAT(shown.output, HasSubstr("\nPYTHONPYCACHEPREFIX=" + folder.path().string())) << "not beside the files";
}

TEST_F(Git, HidesAFileInAllWorktreesOnce) {
  auto worktree = folder.path() / "worktree";
  git({"worktree", "add", "-q", worktree, "-b", "work"});
  write(repository / ".git/info/exclude", "*.log");
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(excludeFromGit(patience, worktree, "run.json"));
  EXPECT_EQ(files::read(repository / ".git/info/exclude").value(), "*.log\nrun.json\n");
  write(worktree / "run.json", "{}");
  EXPECT_EQ(gitAnswer(patience, worktree, {"status", "--porcelain"}).value(), "");
  EXPECT_FALSE(excludeFromGit(patience, folder.path(), "run.json"));
}

TEST_F(Git, TellsWhyAFolderIsNoWorkspace) {
  EXPECT_TRUE(validateWorkspace(repository));
  auto missing = folder.path() / "x", file = repository / ".git/HEAD";
  EXPECT_EQ(validateWorkspace(missing).error().text(), "workspace not found: " + missing.string());
  EXPECT_EQ(validateWorkspace(file).error().text(), "workspace is not a directory: " + file.string());
}

}  // namespace
}  // namespace pelora::agents
