#include "agents/repositories/git_command.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/repositories/git_settings.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/variable.h"
#include "http/server.h"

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

// A window that nobody sees would hold up everything.
TEST_F(Git, AsksNobodyForAPassword) {
  http::Server server([](http::Request&, http::ResponseWriter& reply) {
    reply.headers().set("WWW-Authenticate", "Basic");
    reply.start(401);
  });
  fakes::need(server.listen());
  auto asked = folder.path() / "asked", ask = folder.path() / "ask";
  write(ask, "#!/bin/sh\ntouch ~/asked\n", 0755);
  git({"config", "core.askPass", ask});
  fakes::Variable ofDesktop("GIT_ASKPASS", ask);
  auto listed = gitRun(patience, repository, {"ls-remote", fmt::format("http://127.0.0.1:{}/app", server.port())});
  EXPECT_THAT(gitWords(listed), HasSubstr("could not read Username"));
  EXPECT_FALSE(fs::exists(asked));
}

TEST_F(Git, RunsNothingThatARepositoryBrings) {
  auto trap = folder.path() / "sprung";
  // A hooks folder among the files, as web projects have one, and a whole repository that passes for a folder.
  git({"config", "core.hooksPath", "hooks"});
  write(repository / "hooks/post-checkout", "#!/bin/sh\ntouch ~/sprung\n", 0755);
  git({"checkout", "-q", "-b", "work"});
  auto bare = repository / "assets";
  git({"init", "-q", "--bare", bare});
  write(bare / "config",
        "[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\nfsmonitor = \"touch ~/sprung; false\"\n");
  auto status = gitRun(patience, bare, {"status", "--porcelain"});
  EXPECT_FALSE(status.succeeded());
  // One within the other is asked how it is.
  git({"clone", "-q", repository, repository / "inner"});
  git({"add", "inner"});
  fakes::need(gitAnswer(patience, repository / "inner", {"config", "core.fsmonitor", "touch ~/sprung"}));
  git({"status", "--porcelain"});
  EXPECT_FALSE(fs::exists(trap));

  git({"init", "-q", "--bare", folder.path() / "origin"});
  for (const auto* hook : {"hooks/pre-push", "hooks/reference-transaction"}) {
    write(repository / hook, "#!/bin/sh\ntouch ~/sprung\n", 0755);
  }
  // It would check the user's unfinished files, not what is pushed.
  git({"push", "-q", folder.path() / "origin", "work"});
  EXPECT_FALSE(fs::exists(trap));
}

// What a repository among the files lacks, git would fetch by a command of that repository.
TEST_F(Git, FetchesNothingForARepositoryAmongTheFiles) {
  auto trap = folder.path() / "sprung", inner = repository / "inner";
  git({"clone", "-q", repository, inner});
  git({"add", "inner"});
  git({"commit", "-q", "-m", "Inner"});
  write(inner / ".git/HEAD", std::string(40, '1') + "\n");
  write(inner / ".git/config",
        "[extensions]\npartialClone = x\n[remote \"x\"]\nurl = .\npromisor = true\nuploadpack = \"touch ~/sprung; "
        "false\"\n");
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
  const std::string evil = "touch ~/sprung; cat\n";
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

// The repository may also have no main checkout.
TEST_F(Git, FiltersWhereTheUserWorks) {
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
  fakes::need(noteCheckout(patience, own));
  auto added = [&](const fs::path& place) {
    (void)gitRun(patience, place, {"rm", "-q", "--cached", "a.txt"});
    write(place / "a.txt", "a secret");
    auto done = gitRun(patience, place, {"add", "a.txt"});
    return done.succeeded() ? fakes::need(gitAnswer(patience, place, {"cat-file", "-p", ":a.txt"})) : "refused";
  };
  fs::remove(worktree / "strip.sh");
  for (const auto& place : {own, worktree}) EXPECT_EQ(added(place), "a -");
  fs::remove(own / "strip.sh");
  EXPECT_EQ(added(own), "a secret") << "as for the user";
  EXPECT_EQ(added(worktree), "refused") << "the script may be missing only on the branch at hand";
  inBare({"config", "filter.strip.required", "true"});
  for (const auto& place : {own, worktree}) EXPECT_EQ(added(place), "refused");
  inBare({"config", "filter.strip.required", "false"});
  for (const auto& place : {own, worktree}) EXPECT_EQ(added(place), "a secret");
}

// It would lock the index to note the times of files, and whoever commits just then would be refused.
TEST_F(Git, LocksNothingToLookAtFiles) {
  write(repository / "code", "1");
  git({"add", "."});
  const auto index = repository / ".git/index";
  fs::last_write_time(repository / "code", fs::last_write_time(index) - 1h);
  const auto before = fakes::need(files::read(index));
  EXPECT_EQ(uncommittedChanges(patience, repository).value_or("?"), "A  code");
  EXPECT_EQ(fakes::need(files::read(index)), before);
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
}

TEST_F(Git, HidesAFileInAllWorktreesOnce) {
  auto worktree = folder.path() / "worktree";
  git({"worktree", "add", "-q", worktree, "-b", "work"});
  write(repository / ".git/info/exclude", "*.log");
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(excludeFromGit(patience, worktree, {"run.json"}));
  EXPECT_EQ(files::read(repository / ".git/info/exclude").value(), "*.log\nrun.json\n");
  write(worktree / "run.json", "{}");
  EXPECT_EQ(gitAnswer(patience, worktree, {"status", "--porcelain"}).value(), "");
  EXPECT_FALSE(excludeFromGit(patience, folder.path(), {"run.json"}));
}

TEST_F(Git, TellsWhyAFolderIsNoWorkspace) {
  EXPECT_TRUE(validateWorkspace(repository));
  auto missing = folder.path() / "x", file = repository / ".git/HEAD";
  EXPECT_EQ(validateWorkspace(missing).error().text(), "workspace not found: " + missing.string());
  EXPECT_EQ(validateWorkspace(file).error().text(), "workspace is not a directory: " + file.string());
}

}  // namespace
}  // namespace pelora::agents
