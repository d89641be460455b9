#include "agents/worktrees/worktrees.h"

#include <sys/stat.h>

#include <thread>

#include "agents/repositories/revisions.h"
#include "agents/workplace.h"
#include "agents/worktrees/dependencies.h"
#include "agents/worktrees/lost_references.h"
#include "agents/worktrees/staging.h"
#include "agents/worktrees/thread_workspaces.h"
#include "base/product_settings.h"

using testing::EndsWith, testing::HasSubstr, testing::Not, testing::StartsWith;

namespace pelora::agents {
namespace {

class Worktrees : public testing::Test {
 protected:
  fs::path setUp(const RunRecord& run) { return lendTo(setupWorktree(*user.bridge, user.patience, run)).value(); }
  Result<fs::path> setUpTurn(const std::string& location) {
    auto made = setupThreadWorkspace(*user.bridge, user.patience, user.turn("run-1", location));
    return location == "checkout" ? made : lendTo(made);
  }
  Result<fs::path> lendTo(Result<fs::path> worktree) const {
    if (worktree) copyIgnoredDeps(user.patience, ignoredDepsOf(user.patience, user.repository), *worktree);
    return worktree;
  }

  // Stops the run while git is at such a command.
  void stopWithin(const std::string& command, const RunRecord& run) {
    user.program("path/git", fmt::format(R"(/usr/bin/git "$@" > "$HOME/answer-$$" || exit
        case "$*" in *"{}"*) touch "$HOME/reached"; exec sleep 60 ;; esac; cat "$HOME/answer-$$")",
                                         command));
    auto context = user.patience.child();
    std::thread stop([&] {
      while (!fs::exists(user.home() / "reached") && user.patience.sleep(1ms)) {
      }
      context.cancel();
    });
    EXPECT_FALSE(setupWorktree(*user.bridge, context, run));
    stop.join();
    fs::remove(user.home() / "reached");
    fs::remove(user.home() / "path/git");
  }

  Workplace user;
};

TEST_F(Worktrees, GoOnFromABranchThatIsThere) {
  user.git({"switch", "-q", "-c", "feature"});
  user.write("app/code", "days of work\n");
  user.commitAll("Work");
  auto commit = user.git({"rev-parse", "HEAD"});
  auto run = user.order("run-1");
  run.branch = "feature";
  EXPECT_THAT(setupWorktree(*user.bridge, user.patience, run).error().text(), HasSubstr("git worktree add: "));
  EXPECT_EQ(user.git({"rev-parse", "feature"}), commit);
  for (const auto* name : {"@{-1}", "refs/heads/main"}) {
    run.branch = name;
    EXPECT_THAT(setupWorktree(*user.bridge, user.patience, run).error().text(), HasSubstr("is not valid")) << name;
  }
  Context ended;
  ended.cancel();
  EXPECT_THAT(checkBranchName(ended, user.repository, "feature").error().text(), Not(HasSubstr("valid")));

  user.git({"switch", "-q", "main"});
  run.branch = "feature";
  auto worktree = setUp(run);
  EXPECT_EQ(user.read(worktree / "code"), "days of work\n");
  EXPECT_EQ(user.git({"rev-parse", "feature"}), commit);
  EXPECT_EQ(readReferences(referenceNoteOf(*user.bridge->config(), "run-1")).branches.count("feature"), 1u);
}

// Git takes a branch for checked out where a deleted worktree had it.
TEST_F(Worktrees, TakeABranchFromOneThatSomebodyHasDeleted) {
  auto run = user.order("run-1");
  fs::remove_all(setUp(run));
  run.id = "run-2";
  EXPECT_EQ(user.git({"branch", "--show-current"}, setUp(run)), run.branch);

  auto users = user.home() / "disk/other";  // may be on a disk that isn't there now
  user.git({"worktree", "add", "-q", "-b", "other", users});
  fs::rename(users.parent_path(), user.home() / "away");
  run.id = "run-3", run.branch = "other";
  EXPECT_THAT(setupWorktree(*user.bridge, user.patience, run).error().text(),
              HasSubstr("is checked out in " + users.string()));
}

// Husky's hooks are no part of the project. Others are, also on a branch that has none yet.
TEST_F(Worktrees, HideTheHooksThatTheUsersCheckoutHides) {
  user.git({"branch", "release"});
  user.write("app/.husky/_/.gitignore", "*");
  user.write("app/.githooks/pre-push", "");
  user.commitAll("Hooks");
  auto excluded = user.read("app/.git/info/exclude");
  for (const std::string hooks : {".husky/_", ".githooks"}) {
    user.git({"config", "core.hooksPath", hooks});
    auto run = user.order("run-" + hooks.substr(1, 3));
    run.baseBranch = "release";
    auto worktree = setUp(run);
    user.write(worktree / hooks / "commit-msg", "");
    EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), hooks == ".githooks" ? "?? .githooks/" : "");
    EXPECT_THAT(fakes::need(ignoredWorkIn(user.patience, worktree)), testing::IsEmpty()) << "who would want them?";
  }
  EXPECT_EQ(user.read("app/.git/info/exclude"), excluded);
}

// Git for another system has made the repository, on a disk of that, where all belongs to somebody else.
TEST_F(Worktrees, HaveTheSettingsOfTheirOwnFileSystem) {
  user.write("app/test.sh", "#!/bin/sh\ntrue\n");
  fs::create_symlink("AGENTS.md", user.repository / "CLAUDE.md");
  user.commitAll("Tests");
  for (const auto* name : {"core.autocrlf", "core.ignoreCase"}) user.git({"config", name, "true"});
  for (const auto* name : {"core.fileMode", "core.symlinks"}) user.git({"config", name, "false"});
  fakes::need(files::makeFolders(worktreesFolder(*user.bridge->config())));
  fakes::need(writeGitSettings(*user.bridge->config()));
  Environment::alsoSet([&] { return gitVariables(*user.bridge->config()); });
  user.git({"config", "--global", "safe.directory", user.repository});
  const fakes::Variable owner{"GIT_TEST_ASSUME_DIFFERENT_OWNER", "1"};
  const auto worktree = setUp(user.order("run-1"));
  EXPECT_EQ(user.read(worktree / "test.sh"), "#!/bin/sh\ntrue\n") << "else it doesn't run";
  EXPECT_TRUE(fs::is_symlink(worktree / "CLAUDE.md"));
  fs::rename(worktree / "test.sh", worktree / "Test.sh");
  fs::permissions(worktree / "Test.sh", fs::perms::owner_exec, fs::perm_options::add);
  user.git({"add", "--all"}, worktree);
  EXPECT_THAT(user.git({"diff", "--cached", "--summary"}, worktree),
              AllOf(HasSubstr("rename test.sh => Test.sh"), HasSubstr("mode change 100644 => 100755")));
  EXPECT_EQ(user.git({"config", "core.ignoreCase"}), "true") << "the user's own";
  Environment::alsoSet([] { return Variables(); });
}

// A stand-in for Git LFS has one of two files. It would never come to an end with the other, which the user lacks, too.
TEST_F(Worktrees, LackTheLargeFilesThatTheUsersCheckoutLacks) {
  fakes::Variable withoutRealOne("GIT_CONFIG_NOSYSTEM", "1");
  const std::string note = "version https://git-lfs\n";
  user.program("path/git-lfs", "[ \"$1\" = checkout ] || exec sleep 60\necho music >song.wav");
  user.git({"config", "filter.lfs.clean", "echo version https://git-lfs; :"});
  user.git({"config", "filter.lfs.smudge", "git-lfs smudge -- %f"});
  user.write("app/.gitattributes", "*.wav filter=lfs\n*.psd filter=lfs\n");
  fakes::need(files::makeFolders(user.repository / ".git/lfs"));
  auto worktreeOf = [&](const std::string& id, bool isWhole) {
    std::string told;
    auto tell = [&](const std::string& step) { told += step; };
    user.commitAll("Art");
    auto worktree = fakes::need(setupWorktree(*user.bridge, user.patience, user.order(id), tell));
    EXPECT_EQ(told.find("git lfs pull") == told.npos, isWhole) << told;
    return worktree;
  };
  user.write("app/song.wav", note);
  EXPECT_EQ(user.read(worktreeOf("run-1", true) / "song.wav"), "music\n");
  user.write("app/hero.psd", note);
  EXPECT_EQ(user.read(worktreeOf("run-2", false) / "hero.psd"), note);

  for (const auto* name : {"app/song.wav", "app/hero.psd", "app/new"}) user.write(name, "whole");
  user.git({"config", "filter.lfs.smudge", "echo downloaded; :"});
  EXPECT_EQ(user.read(worktreeOf("run-3", true) / "hero.psd"), "downloaded\n");
}

TEST_F(Worktrees, HaveWhatGitIgnoresAndTheProjectNeeds) {
  user.write("app/.gitignore", ".env*\nMakefile\n*.o\n*.so\n/data/\n*.tsbuildinfo\n/deps/\n/vendor/bundle/\n/store/\n");
  user.commitAll("Ignore");
  user.write("app/.gitignore", "notes\n" + user.read("app/.gitignore"));  // which the branch would commit
  const auto checkout = user.repository.string();
  const std::string module = "\177ELF" + std::string(1, '\0') + checkout;
  struct Case {
    const char* file;
    std::string content;
    bool comes;
  };
  const Case cases[] = {{"web/.env.local", "A=1", true},
                        {"data/raw/sample.csv", "1,2\n", true},
                        {"tsconfig.tsbuildinfo", "{}", false},  // "dist" is built, but it isn't there
                        {"data/cache/package/whole", "a tool would believe it", false},
                        {"data/notes.dump", "\4\b\"\x15" + checkout, true},  // counts the letters
                        {"fast.so", module, true},
                        {"deps/icons/.git/HEAD", "by which Mix knows the version", true},
                        {"vendor/bundle/ruby/rack.rb", "written by bundle install", true},
                        {"store/lib/dist/index.js", "a package's own", true},
                        {"store/node_modules/lib/index.js", "where Rush has them", true},
                        {"store/other/.git", "gitdir: the user's", false},
                        {"store/branch/.git", "gitdir: app/.git/worktrees/branch", false},
                        {"store/branch/code", "the user's", false},
                        {"store/kim/branch/.git", "gitdir: app/.git/worktrees/branch1", false},
                        {"store/kim/branch/code", "the user's", false},
                        {"notes", "the user's", false}};
  for (const auto& each : cases) user.write(user.repository / each.file, each.content);
  for (const auto* large : {"data/all.csv", "data/cache/package/large"}) {
    user.write(user.repository / large, "");
    fs::resize_file(user.repository / large, 501 << 20);
  }
  fs::create_directory_symlink(user.home(), user.home() / "disk");
  const auto linked = user.home() / "disk/app";
  const auto text = "A={0}/data/raw\nB={1}\nC={1}/data/all.csv\nD={2}-old\n";
  for (const auto* file : {".env", "Makefile"})
    user.write(user.repository / file, fmt::format(fmt::runtime(text), linked.string(), checkout, checkout));
  user.write(user.repository / "data/database/port", "1");
  ASSERT_EQ(::mknod((user.repository / "data/database/socket").c_str(), S_IFSOCK | 0600, 0), 0);
  user.write("app/code.o", "built");
  fs::last_write_time(user.repository / "code.o", fs::file_time_type::clock::now() - 1h);
  user.write("cache/lib/index", "kept by a tool for all projects");
  fs::create_directory_symlink(user.home() / "cache/lib", user.repository / "store/lib/linked");
  fs::create_directory_symlink(user.home(), user.repository / "data/linked");
  fs::create_directory_symlink("raw", user.repository / "data/current");
  fs::create_symlink(user.home() / "cache/lib/index", user.repository / ".env.shared");
  const auto worktree = fakes::need(setupWorktree(*user.bridge, user.patience, user.order("run-1")));
  EXPECT_THAT(copyIgnoredDeps(user.patience, ignoredDepsOf(user.patience, user.repository), worktree),
              testing::UnorderedElementsAre("data/all.csv", "data/cache", "data/linked"));
  for (const auto& [file, content, comes] : cases) {
    EXPECT_EQ(user.read(worktree / file), comes ? content : "(none)") << file;
  }
  const auto own = worktree.string();
  for (const auto* file : {".env", "Makefile"}) {
    EXPECT_EQ(user.read(worktree / file), fmt::format(fmt::runtime(text), own, own, checkout)) << file;
  }
  EXPECT_LT(fs::last_write_time(worktree / "code.o"), fs::last_write_time(worktree / "code"))
      << "it would pass for new";
  EXPECT_FALSE(fs::exists(worktree / "data/linked"));
  EXPECT_EQ(fs::read_symlink(worktree / "data/database/socket"), user.repository / "data/database/socket");
  EXPECT_EQ(fs::read_symlink(worktree / "data/current"), "raw");
  EXPECT_FALSE(fs::is_symlink(worktree / ".env.shared"));
  EXPECT_EQ(user.read(worktree / ".env.shared"), "kept by a tool for all projects");
  EXPECT_FALSE(fs::is_symlink(worktree / "store/lib/linked"));
  EXPECT_TRUE(fs::exists(worktree / "store/lib/linked/index"));
  EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), "");
  user.write(worktree / ".gitignore", "data\n");  // an agent may forget the rest
  EXPECT_THAT(user.git({"status", "--porcelain"}, worktree), testing::Not(testing::HasSubstr(".env")));

  fakes::Variable home("HOME", user.repository / "web");  // a repository of dotfiles, beside which all the keys lie
  EXPECT_THAT(ignoredDepsOf(user.patience, user.repository).others, testing::IsEmpty());
}

TEST_F(Worktrees, HaveFilesThatGitCryptOpens) {
  user.program("path/git-crypt", R"(cat "$(git rev-parse --git-dir)/git-crypt/keys/default" -)");
  user.write("app/.gitattributes", "code filter=git-crypt\n");
  user.commitAll("Lock");
  user.git({"config", "filter.git-crypt.smudge", "git-crypt"});
  user.git({"config", "filter.git-crypt.required", "true"});
  user.write("app/.git/git-crypt/keys/default", "opened: ");
  const auto worktree = fakes::need(setupWorktree(*user.bridge, user.patience, user.order("run-1")));
  EXPECT_EQ(user.read(worktree / "code"), "opened: first\n");
}

TEST_F(Worktrees, HaveAPathThatMakefilesTake) {
  auto home = fakes::need(TemporaryFolder::make("plain-"));
  fakes::Variable variable("HOME", home.path());
  Config config;
  config.localDataDir = product::dataFolder();
  const auto earlier = home.path() / ".local/share/pelora/worktrees";
  user.write(product::dataFolder() / "worktrees/run-1/code", "work");
  for (int start = 0; start < 2; ++start) {
    moveToPlainPath(config);
    const auto worktree = worktreesFolder(config) / "run-1";
    EXPECT_EQ(worktree.native().find(' '), std::string::npos);
    EXPECT_EQ(worktree.native().find("/."), std::string::npos) << "Express sends no file from there";
    EXPECT_EQ(user.read(worktree / "code"), "work");
  }
  EXPECT_EQ(user.read(product::dataFolder() / "worktrees/run-1/code"), "work");

  // From where an earlier version had them, also when a start was cut off before it had moved all.
  for (const auto* file : {"run-1/code", "run-2/code"}) user.write(earlier / file, "earlier");
  moveToPlainPath(config);
  EXPECT_EQ(user.read(worktreesFolder(config) / "run-1/code"), "work");
  EXPECT_EQ(user.read(worktreesFolder(config) / "run-2/code"), "earlier");
  EXPECT_EQ(user.read(earlier / "run-2/code"), "earlier") << "git knows it by that path";
  const fs::directory_iterator lost(worktreesFolder(config) / "lost");
  EXPECT_EQ(std::distance(begin(lost), end(lost)), 1);

  fs::remove_all(worktreesFolder(config));  // as on a new computer that got the data folder only
  moveToPlainPath(config);
  EXPECT_TRUE(fs::is_directory(worktreesFolder(config)));
}

TEST_F(Worktrees, AreGoneWhenTheRunIsStoppedMeanwhile) {
  stopWithin("worktree add", user.order("run-1"));
  EXPECT_FALSE(fs::exists(user.bridge->config()->dataFolder() / "worktrees/run-1"));
  EXPECT_EQ(user.git({"branch", "--format=%(refname:short)"}), "main");
}

TEST_F(Worktrees, LeaveTheBranchOfARunThatIsStoppedWhileGitLooksItUp) {
  user.git({"branch", "work-run-1"});
  auto run = user.order("run-1");
  for (const auto* base : {"main", "none"}) {
    run.baseBranch = base;
    stopWithin("--quiet refs/heads/work-run-1", run);
    EXPECT_EQ(user.git({"rev-parse", "work-run-1"}), user.git({"rev-parse", "main"})) << base;
  }
}

TEST_F(Worktrees, LeaveABranchToAnotherRunThatBeginsItAtTheSameTime) {
  user.program("path/git", R"(case "$*" in *"worktree add"*)
    [ -d "$HOME/other" ] || /usr/bin/git worktree add --quiet -b work-run-1 "$HOME/other" ;; esac
    exec /usr/bin/git "$@")");
  EXPECT_THAT(setupWorktree(*user.bridge, user.patience, user.order("run-1")).error().text(),
              HasSubstr("already exists"));
  EXPECT_EQ(user.git({"rev-parse", "work-run-1"}), user.git({"rev-parse", "main"}));
}

TEST_F(Worktrees, HaveCopiesOfPackagesThatNeverReachACommit) {
  user.write("app/packages/core/index", "user's");
  user.write("app/.gitignore", "");
  user.commitAll("Packages");
  user.write("app/.gitignore", "node_modules\n");
  user.write("app/node_modules/lib/run", "user's");
  user.write("app/packages/core/node_modules/lib/index", "");
  user.write("app/node_modules/.cache/lib", "");
  fs::create_directory(user.repository / "node_modules/.bin");
  fs::permissions(user.repository / "node_modules/lib/run", fs::perms::owner_all);
  fs::create_symlink("../lib/run", user.repository / "node_modules/.bin/run");
  fs::create_symlink("../packages/core", user.repository / "node_modules/core");
  fs::create_symlink(user.repository / "packages/core", user.repository / "node_modules/named");
  user.write("other/index", "user's");
  user.write("other/.git", "");
  fs::create_symlink(user.repository, user.home() / "other/app");
  fs::create_symlink("other", user.home() / "linked");
  fs::create_symlink("../../linked", user.repository / "node_modules/other");
  auto run = user.order("run-1");
  auto worktree = setUp(run), packages = worktree / "node_modules";
  EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), "");
  EXPECT_TRUE(fs::exists(worktree / "packages/core/node_modules/lib/index"));
  EXPECT_FALSE(fs::exists(packages / ".cache"));
  EXPECT_FALSE(fs::exists(packages / "other/.git"));
  EXPECT_EQ(fs::status(packages / ".bin/run").permissions(), fs::perms::owner_all);
  user.write(packages / ".bin/run", "agent's");
  EXPECT_EQ(user.read("app/node_modules/lib/run"), "user's");
  user.write(packages / "other/index", "agent's");
  EXPECT_EQ(user.read("other/index"), "user's");
  user.write(worktree / "packages/core/index", "agent's");
  for (const auto* name : {"core", "named", "other/app/packages/core"})
    EXPECT_EQ(user.read(packages / name / "index"), "agent's") << name;
  user.git({"add", "--all"}, worktree);
  EXPECT_EQ(user.git({"diff", "--name-only", "--cached", "main"}, worktree), "packages/core/index");
}

TEST_F(Worktrees, GetTheRestOfPackagesWhoseCopyWasCutOff) {
  user.write("app/node_modules/lib/index", "user's");
  auto worktree = fakes::need(setUpTurn("worktree"));
  auto packages = worktree / "node_modules";
  user.write(packages / "lib/index", "agent's");
  EXPECT_TRUE(setUpTurn("worktree"));
  EXPECT_EQ(user.read(packages / "lib/index"), "agent's");
  user.write(packages / ".gitignore", "# packages are being copied here\n*\n");
  EXPECT_TRUE(setUpTurn("worktree"));
  EXPECT_EQ(user.read(packages / "lib/index"), "user's");
  EXPECT_EQ(user.read(packages / ".gitignore"), "*\n");
}

TEST_F(Worktrees, AreInstalledAsTheProjectSays) {
  EXPECT_FALSE(dependencyManifestsDifferFromBase(user.patience, user.repository, "main"));
  user.write("app/package.json", "{}");
  user.git({"add", "package.json"});
  EXPECT_TRUE(dependencyManifestsDifferFromBase(user.patience, user.repository, "main"));
  auto worktree = setUp(user.order("run-1"));
  auto line = [&](bool mayWriteLists = true) {
    return installCommandFor(user.patience, user.repository, worktree, mayWriteLists).line;
  };
  EXPECT_EQ(line(), "");
  for (const auto& place : {user.repository, worktree}) user.write(place / "docs/package.json", "{}");
  for (auto file : {"the web/package.json", "the web/package-lock.json"}) user.write(worktree / file, "");
  EXPECT_EQ(line(false), "(cd 'the web' && npm install --no-save)");
  user.write(worktree / "new/package.json", "{}");
  EXPECT_EQ(line(), "(cd 'new' && npm install) && (cd 'the web' && npm install)") << "nobody has locked it yet";
  user.write(worktree / "go.mod", "");
  EXPECT_THAT(line(), StartsWith("go mod download && (cd 'new'"));
  fs::create_directory(worktree / "vendor");
  EXPECT_THAT(line(), StartsWith("go mod vendor && (cd 'new'"));
  user.write(worktree / "package.json", "{}");
  EXPECT_EQ(line(), "npm install && (cd 'the web' && npm install)") << "the new one may be a part of the whole";

  user.write(worktree / "pnpm-lock.yaml", "");
  user.program("path/npm", "basename \"$PWD\"");
  auto installed = install(user.patience, installCommandFor(user.patience, user.repository, worktree));
  EXPECT_EQ(installed.output, "the web\n") << "the agent may know where pnpm is";
  EXPECT_TRUE(installed.ok);
}

// Systems refuse to install into their own Python.
TEST_F(Worktrees, GetAPythonEnvironmentToInstallInto) {
  user.program("path/python3", R"([ "$2" = venv ] || exit 0
    mkdir -p "$3/bin"; touch "$3/pyvenv.cfg"
    echo 'mkdir -p src/app.egg-info; touch src/app.egg-info/a; echo "$0 $*"
      [ "$2" = -r ] || ! grep -q unfit pyproject.toml' > "$3/bin/pip"
    chmod +x "$3/bin/pip")");
  auto worktree = setUp(user.order("run-1"));
  auto install = [&](const fs::path& file, const std::string& content) {
    user.write(worktree / file, content);
    return agents::install(user.patience, installCommandFor(user.patience, user.repository, worktree)).output;
  };
  EXPECT_EQ(install("pyproject.toml", "[tool.ruff]"), "");
  EXPECT_EQ(install("pyproject.toml", "[project]"), ".venv/bin/pip install -e .[dev,test]\n");
  EXPECT_THAT(install("pyproject.toml", "[project] # unfit"), EndsWith("/.venv/bin/pip install -r /dev/stdin\n"));
  EXPECT_THAT(install("requirements.txt", ""), HasSubstr("/.venv/bin/pip install -r requirements.txt\n"));
  EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), "?? pyproject.toml\n?? requirements.txt");
  fs::remove(worktree / ".venv/bin/pip");  // other tools make environments without one
  EXPECT_EQ(install("uv.lock", ""), ".venv/bin/pip install -r requirements.txt\n");
}

TEST_F(Worktrees, HavePythonEnvironmentsThatImportTheAgentsCode) {
  const auto original = user.repository / "env", linked = user.home() / "disk/app";
  const fs::path packages = "lib/python3.11/site-packages";
  fs::create_directory_symlink(user.home(), user.home() / "disk");
  user.write("app/.gitignore", "env/\n");
  user.write(original / "pyvenv.cfg", "home = /usr/bin\n");
  user.write(original / packages / "app.pth", user.repository.string() + "/src");
  user.write(original / packages / "other.pth", user.repository.string() + "-old/src");
  user.write(original / packages / "_app_editable_loader.py", linked.string() + "/src");
  fs::create_symlink(user.repository / "src/linked", original / packages / "linked");
  user.write("app/src/linked/index", "");
  user.write(original / "bin/app", "#!" + (linked / "env/bin/python").string() + "\nimport app\n");
  auto worktree = setUp(user.order("run-1")), own = worktree / "env";
  EXPECT_EQ(fs::read_symlink(own / packages / "linked"), worktree / "src/linked");
  for (const auto* name : {"app.pth", "_app_editable_loader.py"})
    EXPECT_EQ(user.read(own / packages / name), (worktree / "src").string());
  EXPECT_EQ(user.read(own / packages / "other.pth"), user.repository.string() + "-old/src");
  EXPECT_EQ(user.read(own / packages / "00-checkout.pth"), (original / packages).string() + "\n");
  auto line = fmt::format("'''exec' \"{}\" \"$0\" \"$@\"\n", (own / "bin/python").string());
  EXPECT_EQ(user.read(own / "bin/app"), "#!/bin/sh\n" + line + "' '''\nimport app\n");
  fs::create_directory(worktree / "src");
  auto found = runShellCommand(user.patience, worktree / "src", "command -v app; echo $VIRTUAL_ENV").output;
  EXPECT_EQ(found, fmt::format("{0}/bin/app\n{0}\n", own.string()));

  // So has a project without one of its own, if one is active in the user's shell.
  const auto active = user.home() / "conda";
  fs::rename(original, active);
  fs::remove(active / "pyvenv.cfg");
  user.write(active / "bin/app", "#!" + (active / "bin/python").string() + "\nimport app\n");
  user.write(active / "bin/conda", "#!" + (active / "bin/python").string() + "\n");
  const fakes::Variable conda("CONDA_PREFIX", active);
  EXPECT_FALSE(fs::exists(setUp(user.order("run-2")) / ".venv"));
  user.write("app/requirements.txt", "");
  user.commitAll("Python");
  own = setUp(user.order("run-3")) / ".venv";
  EXPECT_EQ(user.read(own / "pyvenv.cfg"), fmt::format("home = {}/bin\n", active.string()));
  EXPECT_EQ(user.read(own / packages / "app.pth"), (own.parent_path() / "src").string());
  EXPECT_THAT(user.read(own / "bin/app"), HasSubstr((own / "bin/python").string()));
  EXPECT_EQ(fs::read_symlink(own / "bin/conda"), active / "bin/conda") << "it finds its environments by that";
}

// An agent would change it there.
TEST_F(Worktrees, BorrowNothingThatTheUserWorksOn) {
  user.write("app/vendor/own", "");
  user.write("app/.gitignore", "target/\nnode_modules/\n");
  user.write("app/src/node_modules/own", "");
  user.write("app/target/built", "");  // what the agent builds there would pass for the user's
  user.git({"switch", "-q", "-c", "other"});
  user.git({"add", "--force", "src"});
  user.git({"init", "-q", "module"});
  user.write("app/module/node_modules/lib/index", "");
  user.git({"commit", "-q", "--allow-empty", "-m", "Module"}, user.repository / "module");
  user.git({"add", "module"});
  auto worktree = setUp(user.order("run-1"));
  EXPECT_FALSE(fs::exists(worktree / "target/built"));
  EXPECT_FALSE(fs::exists(worktree / "vendor"));
  EXPECT_FALSE(fs::exists(worktree / "src"));
  EXPECT_FALSE(fs::exists(worktree / "module"));
}

TEST_F(Worktrees, GetNoneOfTheUsersFilesForALinkOfTheAgents) {
  user.write("app/node_modules/lib/index", "");
  user.write("app/data/table", "");
  auto worktree = fakes::need(setUpTurn("worktree"));
  fs::create_directory_symlink(user.repository / "data", worktree / "data");
  user.write("app/notes", "private");
  EXPECT_TRUE(setUpTurn("worktree"));
  EXPECT_FALSE(fs::exists(worktree / "notes"));
}

TEST_F(Worktrees, AreSharedByTheTurnsOfAConversation) {
  auto worktree = fakes::need(setUpTurn("worktree"));
  EXPECT_EQ(fakes::need(setUpTurn("worktree")), worktree);
  EXPECT_THAT(worktree.filename().string(), testing::MatchesRegex("thread-42-[0-9a-f]{8}"));
  user.write(worktree / "draft", "unsaved");

  // Its link to the repository is lost, and points to the user's own checkout. The user's repository is a copy.
  user.git({"worktree", "add", "-q", user.home() / "original", "-b", "original"});
  user.write("original/.git", "gitdir: /its/own/repository");
  fs::remove(worktree / ".git");
  EXPECT_EQ(fakes::need(setUpTurn("worktree")), worktree);
  user.write(worktree / ".git", "gitdir: " + (user.repository / ".git").string());
  EXPECT_EQ(fakes::need(setUpTurn("worktree")), worktree);
  EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), "?? draft");
  EXPECT_EQ(user.read("original/.git"), "gitdir: /its/own/repository");
  // The home had another path.
  user.write(user.git({"rev-parse", "--git-dir"}, worktree) + "/gitdir",
             "/home/before/" + worktree.filename().string() + "/.git\n");
  EXPECT_EQ(fakes::need(setUpTurn("worktree")), worktree);
  EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), "?? draft");

  user.git({"switch", "-q", "-c", "aside"}, worktree);
  EXPECT_EQ(setUpTurn("worktree").error().text(),
            R"(the thread worktree is on branch "aside" rather than "thread" and has uncommitted changes; commit or )"
            "discard them in " +
                worktree.string() + " to continue");
  user.git({"switch", "-q", "--detach"}, worktree);
  user.git({"add", "draft"}, worktree);
  user.git({"commit", "-q", "-m", "On no branch"}, worktree);
  auto commit = user.git({"rev-parse", "HEAD"}, worktree);
  ASSERT_TRUE(setUpTurn("worktree"));
  EXPECT_EQ(user.git({"branch", "--show-current"}, worktree), "thread");
  EXPECT_THAT(user.git({"for-each-ref", "refs/pelora-agent"}), HasSubstr(commit));

  commit = user.git({"rev-parse", "HEAD"}, worktree);
  user.git({"branch", "-m", "thread", "users"});
  ASSERT_TRUE(setUpTurn("worktree"));
  EXPECT_EQ(user.git({"rev-parse", "thread"}, worktree), commit);

  // A repository of the agent's own can't be mended, and is kept.
  fs::remove(worktree / ".git");
  user.git({"init", "-q"}, worktree);
  user.write(worktree / "draft", "more");
  ASSERT_TRUE(setUpTurn("worktree"));
  EXPECT_FALSE(fs::exists(worktree / "draft"));
  auto lost = fs::directory_iterator(worktree.parent_path() / "lost")->path();
  EXPECT_EQ(user.read(lost / "draft"), "more");
}

TEST_F(Worktrees, LetGoOfABranchOnWhichTheConversationWorksElsewhere) {
  auto worktree = fakes::need(setUpTurn("worktree"));
  auto turn = user.turn("run-2", "worktree");
  turn.workspace = user.home() / "moved";
  fs::rename(user.repository, turn.workspace);
  user.write(worktree / "draft", "unsaved");
  EXPECT_THAT(setupThreadWorkspace(*user.bridge, user.patience, turn).error().text(), HasSubstr(worktree.string()));
  fs::remove(worktree / "draft");
  auto next = fakes::need(setupThreadWorkspace(*user.bridge, user.patience, turn));
  EXPECT_NE(next, worktree);
  EXPECT_EQ(user.git({"branch", "--show-current"}, next), "thread");
  fs::create_directory_symlink(turn.workspace, user.repository);  // and opens it by its old path again
  EXPECT_EQ(fakes::need(setUpTurn("worktree")), worktree);
  EXPECT_EQ(user.git({"branch", "--show-current"}, worktree), "thread");
  turn.location = ThreadPlace::checkout;
  EXPECT_TRUE(setupThreadWorkspace(*user.bridge, user.patience, turn));
  EXPECT_EQ(user.git({"branch", "--show-current"}, turn.workspace), "thread");
}

TEST_F(Worktrees, GiveWayToTheUsersCheckoutOnlyWhenNothingIsLost) {
  user.write("app/code", "unsaved");
  EXPECT_EQ(setUpTurn("checkout").error().text(),
            "the local checkout has uncommitted changes; commit or stash them in " + user.repository.string() +
                " before starting the agent");
  user.git({"checkout", "code"});
  user.git({"config", "--global", "status.showUntrackedFiles", "no"});  // as git advises for large repositories
  user.write("app/notes", "unsaved");
  EXPECT_THAT(setUpTurn("checkout").error().text(), HasSubstr("uncommitted changes"));
  fs::remove(user.repository / "notes");
  // The branch has a file that is ignored here.
  user.git({"switch", "-q", "-c", "thread"});
  user.write("app/.env", "theirs");
  user.git({"add", "-f", ".env"});
  user.git({"commit", "-q", "-m", "Env"});
  user.git({"switch", "-q", "main"});
  user.write("app/.env", "secret");
  EXPECT_THAT(setUpTurn("checkout").error().text(), HasSubstr(R"(could not switch the local checkout to "thread": )"));
  EXPECT_EQ(user.read("app/.env"), "secret");

  fs::remove(user.repository / ".env");
  EXPECT_EQ(fakes::need(setUpTurn("checkout")), user.repository);
  EXPECT_EQ(user.git({"branch", "--show-current"}), "thread");
}

TEST_F(Worktrees, LeaveARebaseInTheUsersCheckoutToTheConversation) {
  ASSERT_TRUE(setUpTurn("checkout"));
  for (const auto* branch : {"thread", "main"}) {
    user.git({"switch", "-q", branch});
    user.write("app/code", branch);
    user.commitAll(branch);
  }
  EXPECT_FALSE(gitRun(user.patience, user.repository, {"rebase", "main", "thread"}).succeeded());
  EXPECT_EQ(fakes::need(setUpTurn("checkout")), user.repository);
}

TEST_F(Worktrees, BeginWhereOnlyTheRemoteHasTheBranch) {
  user.git({"switch", "-q", "-c", "other"});
  user.git({"branch", "-D", "main"});
  ASSERT_TRUE(setUpTurn("checkout"));
  EXPECT_EQ(user.git({"branch", "--show-current"}), "thread");
  auto worktree = setUp(user.order("run-2"));
  EXPECT_FALSE(manifestChangedOnBranch(user.patience, worktree, "main"));
  // So may its own branch be.
  user.git({"push", "-q", "origin", "other:work-run-3"});
  user.git({"commit", "-q", "--allow-empty", "-m", "Later"});
  user.git({"push", "-q", "origin", "HEAD:work-run-3"});
  EXPECT_EQ(user.git({"log", "-1", "--format=%s"}, setUp(user.order("run-3"))), "Later");
  user.git({"update-ref", "-d", "refs/remotes/origin/main"});
  user.git({"switch", "-q", "other"});
  user.git({"branch", "-D", "thread"});
  EXPECT_EQ(setUpTurn("checkout").error().text(), R"(base branch "main" was not found locally or on origin)");
}

}  // namespace
}  // namespace pelora::agents
