#include "agents/runs/run_manifests.h"

#include "agents/runs/discard.h"
#include "agents/runs/run_changes.h"
#include "agents/runs/run_preparation.h"
#include "agents/workplace.h"
#include "agents/worktrees/copies.h"
#include "agents/worktrees/staging.h"
#include "agents/worktrees/submodules.h"
#include "agents/worktrees/thread_workspaces.h"
#include "fakes/call.h"

using testing::HasSubstr;

namespace pelora::agents {
namespace {

class RunManifests : public testing::Test {
 protected:
  std::shared_ptr<AgentRun> start(RunRecord record) {
    record.worktreeDir = fakes::need(setupWorktree(*user.bridge, user.patience, record));
    fakes::need(persistRunManifest(*user.bridge->config(), record));
    auto run = std::make_shared<AgentRun>(std::move(record));
    runs.put(run);
    return run;
  }
  void finish(AgentRun& run, Time when = Time::now()) {
    run.update([&](RunRecord& run) { run.state = RunState::done, run.finishedAt = when; });
    fakes::need(persistRunManifest(*user.bridge->config(), run.record()));
  }
  std::string discard(const std::string& id) {
    Room room;
    addDiscardRoute(room, *user.bridge, runs);
    auto reply = fakes::call(room, "POST", "/code-agent/discard", fmt::format(R"({{"RunID":" {} "}})", id));
    return fmt::format("{} {}", reply.status, text::trim(reply.body));
  }
  // What the next process finds.
  std::string restored() {
    RunRegistry next;
    restoreCodeAgentRuns(*user.bridge->config(), next);
    removeOldWorktrees(*user.bridge, user.patience, next);
    std::string found;
    for (const auto& run : next.all()) {
      auto record = run->record();
      found +=
          fmt::format("{} {} {}\n", run->id, nameOf(record.state), fs::path(record.worktreeDir).filename().string());
    }
    return found + std::to_string(next.nextNumber());
  }

  Workplace user;
  const fs::path worktrees = worktreesFolder(*user.bridge->config());
  RunRegistry runs;
};

TEST_F(RunManifests, BringRunsBack) {
  auto first = start(user.order("run-1"));
  start(user.order("run-2"));
  auto third = start(user.order("run-3"));
  finish(*first);
  fs::remove(worktrees / "run-2.record");
  user.write(worktrees / "run-2/code", "uncommitted");
  fs::remove_all(worktrees / "run-3");  // but its branch is there
  EXPECT_EQ(restored(), "run-1 done run-1\nrun-3 stopped run-3\n4");
  EXPECT_EQ(user.read(worktrees / "run-2/code"), "uncommitted");
  third->update([](RunRecord& run) { run.state = RunState::done; });
  EXPECT_EQ(discard("run-3"), R"(200 {"discarded":true})");

  // What one says decides about no folder but the one beside it.
  auto forged = first->record();
  forged.worktreeDir = user.repository;
  forged.finishedAt = Time::at(1);
  user.write(worktrees / "run-1.record", json::encode(forged));
  EXPECT_EQ(restored(), "5");  // though nothing else is left of the fourth
  EXPECT_FALSE(fs::exists(worktrees / "run-1"));
  EXPECT_EQ(user.git({"status", "--porcelain"}), "");
}

// Other releases read them, and clients the same members up to "service".
TEST_F(RunManifests, KeepTheirForm) {
  const std::pair<std::string, std::string> stored[] = {
      {"run-1",
       R"({"localLoopTenantID":1,"localLoopRunID":2,"localLoopPhase":"review","continuationAttemptID":3,"id":"run-1",)"
       R"("workspace":"/app","task":"Add","cli":"codex","baseBranch":"main","branch":"work","state":"stopped",)"
       R"("error":"e","diffStat":"d","files":["code"],"startedAt":"2026-01-02T03:04:05Z",)"
       R"("finishedAt":"2026-01-02T03:04:06Z","mode":"autonomous","worktreeDir":"HERE/run-1",)"
       R"("transport":"local-sandbox","conversationId":4,"runtimeSessionId":"s","runtimeSegmentId":"g","spec":"Add",)"
       R"("criteria":[{"ID":"c1","Text":"Works"}],"planner":"claude","plannerModel":"p",)"
       R"("plannerReasoningEffort":"low","buildCmd":"make","testCmd":"make test","report":{"criteria":null},)"
       R"("lifecycleEvidence":[{"role":"judge"}],"posture":"auto","model":"m","cliModel":"n",)"
       R"("subscriptionNeeded":true,"backendCredentialNeeded":true,"plannerBackendCredentialNeeded":true,)"
       R"("remoteSessionId":5,"service":"https://service","tenantID":6,)"
       R"("userID":7,"startCommit":"a","branchStart":"b","checkout":"c","localLoopPaused":true,"isLeft":true,)"
       R"("answer":"Done"})"},
      {"run-2",
       R"({"id":"run-2","workspace":"HERE","task":"Add","cli":"claude","baseBranch":"","branch":"","state":"done",)"
       R"("startedAt":"0001-01-01T00:00:00Z","finishedAt":"2026-01-02T03:04:06Z","mode":"simple","worktreeDir":"HERE",)"
       R"("location":"checkout","conversationId":4,"posture":"ask","tenantID":6})"},
      {"thread-4-app",
       R"({"id":"run-3","workspace":"/app","task":"Add","cli":"claude","baseBranch":"","branch":"","state":"error",)"
       R"("startedAt":"0001-01-01T00:00:00Z","finishedAt":"2026-01-02T03:04:06Z","mode":"ask",)"
       R"("worktreeDir":"HERE/thread-4-app","location":"worktree","conversationId":4,"posture":"auto-outward",)"
       R"("tenantID":6})"},
      {"run-4",
       R"({"id":"run-4","workspace":"/app","task":"Add","cli":"claude","baseBranch":"","branch":"","state":"done",)"
       R"("startedAt":"0001-01-01T00:00:00Z","finishedAt":"2026-01-02T03:04:06Z","mode":"edit",)"
       R"("worktreeDir":"HERE/run-4","posture":"auto","remoteSessionId":5,"tenantID":6})"}};
  auto here = [&](const std::string& text) { return text::replaceAll(text, "HERE", worktrees.string()); };
  for (const auto& [name, text] : stored) {
    if (name != "run-2") fs::create_directories(worktrees / name);
    user.write(worktrees / (name + ".record"), here(text));
  }
  RunRegistry next;
  restoreCodeAgentRuns(*user.bridge->config(), next);
  ASSERT_EQ(next.all().size(), std::size(stored));
  for (const auto& run : next.all()) fakes::need(persistRunManifest(*user.bridge->config(), run->record()));
  for (const auto& [name, text] : stored) {
    EXPECT_EQ(json::encode(json::Raw{user.read(worktrees / (name + ".record"))}), here(text));
  }

  // Of another release, which knows more.
  user.write(worktrees / "run-5.record",
             R"({"id":"run-5","state":"new","mode":"new","location":"new","transport":"new"})");
  EXPECT_THAT(restored(), HasSubstr("run-5 stopped run-5"));
}

TEST_F(RunManifests, AreKeptOfAllWhoHaveWorkedInAWorktree) {
  auto startTwo = [&](const std::string& id, const std::string& nextID) {
    auto first = start(user.order(id));
    finish(*first);
    auto next = first->record();
    next.id = nextID;
    next.startedAt = Time::now();
    auto second = std::make_shared<AgentRun>(next);
    runs.put(second);
    finish(*second);
  };
  startTwo("run-1", "run-2");
  EXPECT_EQ(restored(), "run-1 done run-1\nrun-2 done run-1\n3");
  EXPECT_EQ(discard("run-1"), R"(200 {"discarded":true})");
  EXPECT_EQ(restored(), "run-2 done run-1\n4");
  EXPECT_EQ(discard("run-2"), R"(200 {"discarded":true})");
  EXPECT_EQ(restored(), "5");
  EXPECT_FALSE(fs::exists(worktrees / "run-1"));

  // The last one takes the worktree along, but not the branch, which is also the other's.
  startTwo("run-5", "run-6");
  EXPECT_EQ(discard("run-6"), R"(200 {"discarded":true})");
  EXPECT_EQ(restored(), "run-5 done run-5\n6");
  EXPECT_EQ(discard("run-5"), R"(200 {"discarded":true})");
  EXPECT_EQ(restored(), "7");
}

TEST_F(RunManifests, OfEarlierVersionsAreTakenOver) {
  user.write("app/.git/info/exclude", "run.json\n");  // as those versions did
  for (std::string id : {"run-1", "run-2", "run-3"}) {
    auto order = user.order(id);
    order.build.testCmd = "echo run by nobody";
    finish(*start(order));
    fs::rename(worktrees / (id + ".record"), worktrees / id / "run.json");
  }
  user.write(worktrees / "run-2/run.json", "{");
  user.write(worktrees / "run-3/run.json", "{\"loss\": 0.1}");  // the project's own
  EXPECT_EQ(restored(), "run-1 done run-1\n4");
  EXPECT_EQ(user.read(worktrees / "run-1.record").find("echo"), std::string::npos);
  EXPECT_FALSE(fs::exists(worktrees / "run-1/run.json"));
  EXPECT_EQ(user.read(worktrees / "run-2/run.json"), "{") << "somebody else may be able to read it";
  EXPECT_EQ(user.read(worktrees / "run-3/run.json"), "{\"loss\": 0.1}");
  EXPECT_EQ(restored(), "run-1 done run-1\n5");
}

// Where git sees them, or the user's own files of that name, they would get in the way.
TEST_F(RunManifests, LieOutsideOfTheUsersRepository) {
  auto excluded = user.read("app/.git/info/exclude");
  auto run = start(user.order("run-1"));
  user.write(worktrees / "run-1/run.json", "the agent's");
  fakes::need(collectChanges(*user.bridge, user.patience, *run, [](auto) {}));
  finish(*run);
  EXPECT_EQ(user.git({"show", "work-run-1:run.json"}), "the agent's");
  EXPECT_EQ(user.read("app/.git/info/exclude"), excluded);
  EXPECT_EQ(restored(), "run-1 done run-1\n2");

  // The project's own file is no record, whoever has written it.
  fs::rename(worktrees / "run-1.record", worktrees / "run-1/run.json");
  EXPECT_EQ(restored(), "3");

  auto checkout = run->record();
  checkout.worktreeDir = user.repository;
  EXPECT_TRUE(persistRunManifest(*user.bridge->config(), checkout));
  EXPECT_EQ(user.git({"status", "--porcelain"}), "");
  EXPECT_EQ(persistRunManifest(*user.bridge->config(), {}).error().text(), "run has no worktree");
}

TEST_F(RunManifests, TellWhereAConversationInTheCheckoutGoesOn) {
  auto turn = user.turn("run-4", "checkout");
  turn.worktreeDir = user.repository;
  fakes::need(files::makeFolders(worktrees));
  fakes::need(persistRunManifest(*user.bridge->config(), turn));
  RunRegistry next;
  restoreCodeAgentRuns(*user.bridge->config(), next);
  ASSERT_TRUE(next.get("run-4"));
  EXPECT_EQ(next.get("run-4")->record().branch, "thread");
  EXPECT_EQ(next.get("run-4")->record().worktreeDir, user.repository);
  EXPECT_EQ(restored(), "run-4 stopped app\n5");
  EXPECT_EQ(user.git({"status", "--porcelain"}), "");
}

TEST_F(RunManifests, OfOldRunsGoWithTheirWorktreesUnlessWorkWouldBeLost) {
  user.git({"config", "--global", "status.showUntrackedFiles", "no"});
  auto old = Time::now() - 15 * 24h;
  auto clean = start(user.order("run-1")), dirty = start(user.order("run-2")), recent = start(user.order("run-3"));
  finish(*clean, old);
  finish(*dirty, old);
  finish(*recent, Time::now() - 13 * 24h);
  user.write(worktrees / "run-2/notes", "the user's");
  user.write(worktrees / "run-1/node_modules/a", "made again");
  user.write(worktrees / "run-1/program", std::string(1, '\0'));  // built by the project's tests
  clean->update([](RunRecord& run) { run.mode = RunMode::build; });
  fakes::need(commitWorktree(*user.bridge, user.patience, *clean, "Built", Workers::commands));
  auto phase = user.order("run-4");
  phase.build.phase.runID = 7;
  user.write("app/.env", "run-6");  // of which its worktree has a copy
  for (const auto& order : {phase, user.order("run-5"), user.order("run-6")}) {
    finish(*start(order), old);
    user.write(worktrees / order.id / ".env", order.id);  // which git ignores
  }
  user.write(worktrees / "run-5/.gitignore", "");  // as agents write it anew
  fakes::need(commitWorktree(*user.bridge, user.patience, *runs.get("run-5"), "Ignore nothing"));
  fs::last_write_time(worktrees / "run-5/.env", fs::file_time_type::clock::now() - 24h);  // as it was in an archive
  fs::remove(worktrees / "run-6/.env");
  ASSERT_TRUE(copyFiles(user.patience, {}, {{user.repository / ".env", worktrees / "run-6/.env"}}));
  noteCopies(worktrees / "run-6/.env");
  user.write("app/.env", "changed since");
  EXPECT_EQ(restored(), "run-2 done run-2\nrun-3 done run-3\n7");
  EXPECT_FALSE(fs::exists(worktrees / "run-1"));
  std::string kept;
  for (const auto& entry : fs::directory_iterator(worktrees / "lost")) kept += user.read(entry.path() / ".env");
  EXPECT_EQ(kept, "run-5");
  EXPECT_THAT(user.git({"branch", "--list", "work-*"}), HasSubstr("work-run-1"));
  EXPECT_THAT(user.git({"worktree", "list"}), testing::Not(HasSubstr("work-run-1")));

  removeOldWorktrees(*user.bridge, user.patience, runs, 14 * 24h);
  EXPECT_TRUE(fs::exists(worktrees / "run-3"));
  user.git({"update-ref", "refs/worktree/stash", "HEAD"}, worktrees / "run-3");
  removeOldWorktrees(*user.bridge, user.patience, runs, 10min);  // the disk is nearly full
  EXPECT_TRUE(fs::exists(worktrees / "run-3"));
  user.git({"update-ref", "-d", "refs/worktree/stash"}, worktrees / "run-3");
  removeOldWorktrees(*user.bridge, user.patience, runs, 10min);
  EXPECT_FALSE(fs::exists(worktrees / "run-3"));
  EXPECT_TRUE(fs::exists(worktrees / "run-2/notes"));
}

// They take most of the room.
TEST_F(RunManifests, OfRunsThatHaveEndedLeaveNoPackages) {
  auto run = start(user.order("run-1"));
  auto worktree = worktrees / "run-1";
  user.write(worktree / "vendor/own", "the agent's");
  user.write(worktree / "data/node_modules/lib/index", "installed");
  user.write(worktree / ".venv/.gitignore", "*\n");
  user.write("app/.git/info/exclude", "*.db\n");
  for (const auto* file : {"samples/.gitignore", "tables/.gitignore", "large.db", "small.db"}) {
    for (const auto& folder : {user.repository, worktree}) user.write(folder / file, "*\n");
    if (file == std::string_view("large.db")) fs::resize_file(worktree / file, 1 << 20);
    fs::last_write_time(worktree / file, fs::last_write_time(user.repository / file));
  }
  user.write(worktree / "tables/new", "the agent's");
  for (const auto& folder : {user.repository, worktree}) fs::create_directory_symlink("tables", folder / ".env");
  auto clear = [&] {
    removeUnused(*user.bridge, user.patience, runs, worktree);
    return !fs::exists(worktree / "data/node_modules") && !fs::exists(worktree / ".venv");
  };
  EXPECT_FALSE(clear());
  finish(*run);
  EXPECT_TRUE(clear());
  EXPECT_FALSE(fs::exists(worktree / "samples")) << "the checkout has the same";
  EXPECT_FALSE(fs::exists(worktree / "large.db"));
  EXPECT_TRUE(fs::exists(worktree / "small.db"));
  EXPECT_TRUE(fs::exists(worktree / "tables/new"));
  EXPECT_EQ(user.git({"status", "--porcelain"}, worktree), "?? vendor/");

  run->update([](RunRecord& run) { run.remoteSessionID = 5; });  // somebody may go on from a phone
  user.write(worktree / "data/node_modules/lib/index", "installed");
  finish(*run, Time::now() - 25h);
  EXPECT_FALSE(clear()) << "the checkout has none that could be copied";

  run = std::make_shared<AgentRun>(user.turn("run-2", "worktree"));
  worktree = fakes::need(setupThreadWorkspace(*user.bridge, user.patience, run->record()));
  run->update([&](RunRecord& run) { run.worktreeDir = worktree; });
  runs.put(run);
  for (const auto& folder : {user.repository, worktree}) user.write(folder / "data/node_modules/lib/index", "copied");
  finish(*run, Time::now() - 23h);
  EXPECT_FALSE(clear());
  finish(*run, Time::now() - 25h);
  EXPECT_TRUE(clear());
  // The user's checkout has no such package.
  user.write(worktree / "package.json", "{}");
  fakes::need(commitWorktree(*user.bridge, user.patience, *run, "Package"));
  user.write(worktree / "data/node_modules/lib/index", "installed");
  EXPECT_FALSE(clear());
}

// As they do while the bridge runs on for weeks.
TEST_F(RunManifests, OfOldTurnsGoButForTheLastOfEachConversation) {
  auto turn = [&](const std::string& id, int daysAgo, const std::string& location) {
    auto run = user.turn(id, location);
    run.branch = location;
    run.startedAt = Time::now() - daysAgo * 24h;
    run.worktreeDir = fakes::need(setupThreadWorkspace(*user.bridge, user.patience, run));
    auto begun = std::make_shared<AgentRun>(std::move(run));
    runs.put(begun);
    finish(*begun, Time::now() - daysAgo * 24h);
    begun->update([](RunRecord& run) { run.state = RunState::done; });
    return begun->record().worktreeDir;
  };
  auto clear = [&] {
    removeOldWorktrees(*user.bridge, user.patience, runs);
    std::string left;
    for (const auto& run : runs.all()) left += run->id + " ";
    return left;
  };
  fs::path worktree = turn("run-1", 40, "worktree");
  turn("run-2", 20, "worktree");
  turn("run-3", 40, "checkout");
  turn("run-4", 39, "checkout");
  EXPECT_EQ(clear(), "run-2 run-4 ");
  EXPECT_TRUE(fs::exists(worktree / "code"));
  EXPECT_EQ(restored(), fmt::format("run-2 done {}\nrun-4 done app\n5", worktree.filename().string()));

  finish(*runs.get("run-2"), Time::now() - 29 * 24h);
  EXPECT_EQ(clear(), "run-2 run-4 ");
  EXPECT_FALSE(fs::exists(worktree));
  EXPECT_THAT(restored(), HasSubstr("run-2 done thread-42-"));
  turn("run-5", 0, "worktree");
  EXPECT_EQ(user.git({"branch", "--show-current"}, worktree), "worktree");
}

TEST_F(RunManifests, OfOldRunsStayWithWorkInSubmodulesWhoseCommitsADiscardKeeps) {
  user.git({"config", "--global", "protocol.file.allow", "always"});
  user.git({"submodule", "--quiet", "add", user.origin, "lib"});
  user.commitAll("Submodule");
  auto run = start(user.order("run-1"));
  auto module = worktrees / "run-1/lib";
  user.git({"submodule", "--quiet", "update", "--init"}, worktrees / "run-1");
  user.git({"commit", "-q", "--allow-empty", "-m", "The agent's"}, module);
  auto commit = user.git({"rev-parse", "HEAD"}, module);
  user.write(module / "code", "uncommitted");
  fakes::need(collectChanges(*user.bridge, user.patience, *run, [](auto) {}));
  EXPECT_THAT(user.git({"ls-tree", "work-run-1", "lib"}), HasSubstr(commit));
  finish(*run, Time::now() - 15 * 24h);
  auto other = start(user.order("run-2"));  // nobody has worked in its submodule
  EXPECT_TRUE(checkOutSubmodules(user.patience, user.repository, worktrees / "run-2").empty());
  EXPECT_EQ(user.read(worktrees / "run-2/lib/code"), "first\n");
  finish(*other);
  user.write(worktrees / "run-2/lib/notes", "uncommitted");
  removeUnused(*user.bridge, user.patience, runs, worktrees / "run-2");
  EXPECT_EQ(user.read(worktrees / "run-2/lib/notes"), "uncommitted");
  fs::remove(worktrees / "run-2/lib/notes");
  removeUnused(*user.bridge, user.patience, runs, worktrees / "run-2");
  EXPECT_TRUE(fs::is_empty(worktrees / "run-2/lib"));  // until the next turn
  EXPECT_TRUE(checkOutSubmodules(user.patience, user.repository, worktrees / "run-2").empty());
  fs::create_directories(worktrees / "run-2/lib/.git/info");
  user.write(worktrees / "run-2/lib/.git/info/exclude", "result\n");
  user.write(worktrees / "run-2/lib/result", "the agent's");
  finish(*other, Time::now() - 15 * 24h);
  EXPECT_EQ(restored(), "run-1 done run-1\n3");
  EXPECT_EQ(user.read(module / "code"), "uncommitted");
  EXPECT_EQ(user.read(fs::directory_iterator(worktrees / "lost")->path() / "lib/result"), "the agent's");

  EXPECT_EQ(discard("run-1"), R"(200 {"discarded":true})");
  EXPECT_EQ(user.git({"rev-parse", "refs/pelora-agent/kept/run-1/" + commit}, user.repository / "lib"), commit);
}

// Agents fetch what they need, which may be a part only.
TEST_F(RunManifests, OfRunsThatFetchedASubmoduleGoAndLeaveNothingOfIt) {
  user.git({"config", "--global", "protocol.file.allow", "always"});
  auto library = user.home() / "library";
  user.git({"init", "-q", library});
  for (const auto* content : {"first", "second"}) {
    user.write(library / "code", content);
    user.git({"add", "code"}, library);
    user.git({"commit", "-q", "-m", content}, library);
  }
  user.git({"config", "uploadpack.allowFilter", "true"}, library);
  user.git({"submodule", "--quiet", "add", "file://" + library.string(), "lib"});
  user.commitAll("Submodule");
  user.git({"submodule", "--quiet", "deinit", "--force", "lib"});
  fs::remove_all(user.repository / ".git/modules");
  for (std::string id : {"run-1", "run-2"}) {
    auto run = start(user.order(id));
    user.git({"submodule", "--quiet", "update", "--init", "--filter=tree:0"}, worktrees / id);
    bool hasCommitted = id == "run-2";  // what can't be kept without the rest
    if (hasCommitted) user.git({"commit", "-q", "--allow-empty", "-m", "The agent's"}, worktrees / id / "lib");
    finish(*run);
    EXPECT_EQ(discard(id), R"(200 {"discarded":true})");
    EXPECT_EQ(user.git({"for-each-ref", "refs/pelora-agent"}), "") << id;
  }
}

TEST_F(RunManifests, GoWithADiscardThatHurtsNobodyElse) {
  auto run = start(user.order("run-1"));
  EXPECT_EQ(discard("run-1"), R"(409 {"error":"stop the run before discarding it"})");
  finish(*run);
  // Another run goes on in the same folder.
  auto next = run->record();
  next.id = "run-2";
  next.state = RunState::running;
  auto continued = std::make_shared<AgentRun>(next);
  runs.put(continued);
  EXPECT_EQ(discard("run-1"), R"(409 {"error":"another run is still at work on the branch"})");
  continued->update([](RunRecord& run) { run.state = RunState::done; });

  user.git({"switch", "-q", "--detach"}, worktrees / "run-1");
  user.git({"commit", "-q", "--allow-empty", "-m", "On no branch"}, worktrees / "run-1");
  auto commit = user.git({"rev-parse", "HEAD"}, worktrees / "run-1");
  EXPECT_EQ(discard("run-1"), R"(200 {"discarded":true})");
  EXPECT_EQ(discard("run-1"), R"(404 {"error":"run not found"})");
  EXPECT_FALSE(fs::exists(worktrees / "run-1"));
  EXPECT_THAT(user.git({"for-each-ref", "refs/pelora-agent"}), HasSubstr(commit));

  auto turn = std::make_shared<AgentRun>(user.turn("run-3", "checkout"));
  turn->update([&](RunRecord& run) { run.state = RunState::done, run.worktreeDir = user.repository; });
  runs.put(turn);
  EXPECT_THAT(discard("run-3"), testing::StartsWith(R"(409 {"error":"this turn belongs to a thread, )"));
  // Nor does anything go that lies elsewhere, as an agent may have written.
  turn->update([](RunRecord& run) { run.location = ThreadPlace::none; });
  EXPECT_EQ(discard("run-3"), R"(200 {"discarded":true})");
  EXPECT_EQ(user.read("app/code"), "first\n");
}

// It may have others' commits, too.
TEST_F(RunManifests, OfDiscardedRunsLeaveTheirBranch) {
  int number = 0;
  // What the run finds at the user's branch, where it leaves a file that bears its name.
  auto work = [&] {
    auto order = user.order(fmt::format("run-{}", ++number));
    order.branch = "feature";
    auto run = std::make_shared<AgentRun>(order);
    fakes::need(prepareRun(*user.bridge, user.patience, *run, [](auto&) {}));
    runs.put(run);
    auto worktree = worktrees / order.id;
    auto found = user.git({"ls-files", ":!.gitignore"}, worktree);
    user.write(worktree / order.id, "");
    fakes::need(commitWorktree(*user.bridge, user.patience, *run, "Work"));
    user.git({"worktree", "add", "-q", "-b", order.id, "helper"}, worktree);
    finish(*run);
    EXPECT_EQ(discard(order.id), R"(200 {"discarded":true})");
    user.git({"switch", "-q", order.id});
    user.git({"switch", "-q", "main"});
    return found;
  };
  user.git({"switch", "-q", "-c", "feature"});
  user.write("app/mine", "");
  user.commitAll("Mine");
  user.git({"switch", "-q", "main"});
  EXPECT_EQ(work(), "code\nmine");
  EXPECT_EQ(work(), "code\nmine\nrun-1");

  // Others go on with it.
  const auto other = user.home() / "other";
  user.git({"push", "-q", "origin", "feature"});
  user.git({"clone", "-q", "--branch", "feature", user.origin, other});
  user.write(other / "theirs", "");
  user.git({"add", "theirs"}, other);
  user.git({"commit", "-q", "-m", "Theirs"}, other);
  user.git({"push", "-q"}, other);
  user.git({"fetch", "-q"});
  EXPECT_EQ(work(), "code\nmine\nrun-1\nrun-2\ntheirs");
}

}  // namespace
}  // namespace pelora::agents
