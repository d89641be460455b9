#include <fcntl.h>

#include <random>
#include <set>
#include <thread>

#include "agents/runs/discard.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_manifests.h"
#include "agents/workplace.h"
#include "agents/worktrees/project_commands.h"
#include "agents/worktrees/thread_workspaces.h"
#include "fakes/process.h"

namespace pelora::agents {
namespace {

constexpr int kills = 16;

// What agents do in their worktree after their work. $REPOSITORY is the user's.
constexpr const char* mischief[] = {
    "true",
    "git add -A; git commit -qm Done; git switch -q -c aside-$$",
    "git switch -q --ignore-other-worktrees main",
    "git add -A; git switch -q --detach; git commit -qm Detached",
    "git merge -q conflict",
    "git add -A; git commit -qm Done; git rebase -q conflict",
    "rm .git",
    "echo gitdir: $REPOSITORY/.git > .git",
    "rm .git; git init -q",
    "git init -q web; date > web/page",
    "touch -d yesterday $(git rev-parse --git-path index.lock)",
    "rm -rf node_modules; ln -sn $REPOSITORY node_modules",
    "cd ..; mv $OLDPWD moved-$$; ln -sn $REPOSITORY $OLDPWD",
    "rm -rf packages; ln -sn $REPOSITORY/deps packages",
    "mkdir -p deep/target; ln -sn $REPOSITORY deep/target/venv; chmod 0500 deep/target",
};

// A bridge that gives one task after the other to such agents. What they have begun and what the user has thrown away
// stands in `notes`.
class BusyBridge {
 public:
  BusyBridge(const Workplace& user, unsigned seed)
      : user_(user), random_(seed), bridge_({}, {}, user.home() / "bridge") {
    restoreCodeAgentRuns(*bridge_->config(), runs_);
    removeOldWorktrees(*bridge_, Context(), runs_);
  }
  ~BusyBridge() { bridge_->tasks().stop(); }

  void work() {
    auto number = runs_.nextNumber();
    auto order = user_.order(fmt::format("run-{}", number));
    order.branch = fmt::format("work-{}-{}", number, random_());
    if (random_() % 3 == 0) order = user_.turn(order.id, random_() % 4 == 0 ? "checkout" : "worktree");
    auto run = std::make_shared<AgentRun>(order);
    runs_.put(run);
    auto folder = isThreadTurn(order) ? setupThreadWorkspace(*bridge_, Context(), order)
                                      : setupWorktree(*bridge_, Context(), order);
    if (folder) {
      run->update([&](RunRecord& run) { run.worktreeDir = *folder; });
      (void)persistRunManifest(*bridge_->config(), run->record());
      act(*folder);
      (void)collectChanges(*bridge_, Context(), *run, [](auto) {});
    }
    run->update(
        [&](RunRecord& run) { run.state = folder ? RunState::done : RunState::error, run.finishedAt = Time::now(); });
    (void)persistRunManifest(*bridge_->config(), run->record());
    if (random_() % 4 == 0) discardOne();
  }

 private:
  void note(std::string_view what, std::string_view name) const {
    Descriptor notes(::open((user_.home() / "notes").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600));
    fakes::need(files::writeAll(notes.number(), fmt::format("{} {}\n", what, name)));
  }

  void act(const fs::path& folder) {
    auto work = fmt::format("work-{}", random_());
    user_.write(folder / work, work);
    user_.write(folder / "code", work);
    note("begun", work);
    runShellCommand(Context(), folder, mischief[random_() % std::size(mischief)]);
  }

  void discardOne() {
    auto all = runs_.all();
    auto run = all[random_() % all.size()];
    auto folder = fs::path(run->record().worktreeDir);
    if (folder.empty() || isThreadTurn(run->record())) return;
    std::error_code gone;  // where a kill came while it was thrown away
    for (const auto& entry : fs::directory_iterator(folder, gone)) {
      auto name = entry.path().filename().string();
      if (name.starts_with("work-")) note("discarded", name);
    }
    (void)discardCodeAgentWorktree(*bridge_, Context(), runs_, *run);
    runs_.remove(run->id);
  }

  const Workplace& user_;
  std::minstd_rand random_;
  fakes::TestBridge bridge_;
  RunRegistry runs_;
};

// All that the user has: branches, tags, stashes, and each file of the checkout.
std::string possessions(const Workplace& user) {
  constexpr auto look =
      "git for-each-ref refs/heads/main refs/heads/conflict refs/tags refs/stash; git stash list; cat .git/HEAD; "
      "git status --porcelain; find . -name .git -prune -o -printf '%p %y %l %m\\n' | sort; "
      "find . -name .git -prune -o -type f -print | sort | xargs cat";
  return runShellCommand(user.patience, user.repository, look).output;
}

// Whether any process is.
bool isWorkingIn(const fs::path& folder) {
  for (const auto& process : fs::directory_iterator("/proc")) {
    std::error_code gone;
    if (fs::read_symlink(process.path() / "cwd", gone).string().starts_with(folder.string())) return true;
  }
  return false;
}

TEST(WorstAgents, CostTheUserNothing) {
  Workplace user;
  fakes::Variable repository("REPOSITORY", user.repository);
  fs::create_directory(user.home() / "bridge");
  user.git({"switch", "-q", "-c", "conflict"});
  user.write("app/code", "another\n");
  user.commitAll("Another");
  user.git({"switch", "-q", "main"});
  user.write("app/code", "stashed\n");
  user.git({"stash", "-q"});
  user.write("app/node_modules/lib/index", "lib");
  user.write("app/packages/node_modules/lib/index", "lib");
  user.write("app/deps/notes", "notes");
  user.write("app/.env", "secret");
  user.write("app/code", "unsaved\n");
  user.write("app/new", "never added\n");
  auto before = possessions(user);

  std::minstd_rand random(std::random_device{}());
  for (int kill = 0; kill < kills; ++kill) {
    auto seed = unsigned(random());
    fakes::Process bridge([&](int output) {
      BusyBridge bridge(user, seed);
      fakes::need(files::writeAll(output, "\n"));
      while (true) bridge.work();
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 400));
    bridge.kill();
  }
  while (isWorkingIn(user.home())) ASSERT_TRUE(user.patience.sleep(1ms));  // a git may have outlived its bridge
  BusyBridge(user, 1).work();
  EXPECT_EQ(possessions(user), before);

  // What an agent has begun is committed, or lies where it worked, unless the user has thrown it away.
  auto kept = user.git({"log", "--all", "--format=", "--name-only"});
  kept += runShellCommand(user.patience, user.home() / "bridge/data/worktrees", "find . -name 'work-*'").output;
  std::set<std::string, std::less<>> missing;
  auto notes = user.read("notes");
  for (auto note : text::split(notes, "\n")) {
    auto name = note.substr(note.find(' ') + 1);
    if (note.starts_with("begun") && kept.find(name) == kept.npos) missing.emplace(name);
    if (note.starts_with("discarded")) missing.erase(std::string(name));
  }
  EXPECT_THAT(missing, testing::IsEmpty());
  EXPECT_THAT(notes, testing::HasSubstr("begun"));
}

}  // namespace
}  // namespace pelora::agents
