#include "agents/builds/builds.h"

#include <future>
#include <thread>

#include "agents/build_place.h"
#include "agents/runs/retained_workspace.h"
#include "agents/runs/run_request.h"
#include "agents/worktrees/project_commands.h"
#include "base/json_value.h"
#include "base/shell_command.h"
#include "base/text.h"
#include "fakes/call.h"
#include "http/replies.h"

using testing::AllOf;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora::agents {
namespace {

// A service that has builds done on this machine, and hears how they end.
class BuildsTest : public testing::Test, public BuildPlace {
 protected:
  BuildsTest() {
    write("app/Makefile", "test:\n\tgrep -q done code\n");
    commitAll("Tests");
  }

  BuildRequest request() const {
    return {.access = {.cli = "claude"},
            .planner = {.planner = "claude"},
            .workspace = repository,
            .spec = "Finish it\nsoon",
            .criteria = {{"c1", "It is done"}},
            .testCmd = "make test",
            .caps = {.maxIterations = 3, .maxWallClockSecs = 300}};
  }

  // The record of a build at its end.
  RunRecord finished(std::function<Result<std::shared_ptr<AgentRun>>(BuildHooks hooks)> begin) {
    auto end = std::make_shared<std::promise<RunRecord>>();
    fakes::need(begin({.onFinished = [end](const RunRecord& run) { end->set_value(run); }}));
    return end->get_future().get();
  }
  RunRecord build(BuildRequest request) {
    return finished([&](BuildHooks hooks) { return builds.start(context, std::move(request), std::move(hooks)); });
  }
  RunRecord resume(ResumeRequest request) {
    return finished([&](BuildHooks hooks) { return builds.resume(context, std::move(request), std::move(hooks)); });
  }
  // As the service has seen its workspace.
  std::string inspect(const RunRecord& run) {
    return fakes::need(inspectAutomationWorkspace(*bridge->config(), context, run)).fingerprint;
  }
  // What its user reads.
  std::string toldOf(const RunRecord& run) { return bridge->generations().get(run.account, run.id)->contentString(); }
  json::Value reportOf(const RunRecord& run) { return json::Value::parse(run.build.report.text); }
};

TEST_F(BuildsTest, StandOnNoBranchThatAnEarlierRunHasLeftCheckedOut) {
  auto run = fakes::need(newRun(launcher, context, runs.registry(),
                                {.access = {.cli = "claude"},
                                 .workspace = repository,
                                 .task = "Try it",
                                 .location = "checkout",
                                 .conversationID = 42}));
  fakes::need(runs.start(context, run));
  ASSERT_TRUE(run->awaitEnd(context));
  ASSERT_EQ(git({"branch", "--show-current"}), run->record().branch);
  auto next = fakes::need(newRun(launcher, context, runs.registry(),
                                 {.access = {.cli = "claude"}, .workspace = repository, .task = "Another"}));
  EXPECT_EQ(next->record().baseBranch, "main");
  EXPECT_EQ(build(request()).baseBranch, "main");
}

TEST_F(BuildsTest, GoOnUntilTestsJudgeAndReviewAreContent) {
  auto finish = agent.work;
  agent.work = [&](auto& context, const TurnTask& task) {
    if (agent.tasks.size() > 1) return finish(context, task);
    return files::replace(task.folder / "code", "password = 'hunter22hunter'\n", 0644);
  };
  auto run = build(request());
  EXPECT_EQ(run.state, RunState::done) << run.error;
  EXPECT_EQ(run.task, "Finish it");
  EXPECT_EQ(run.mode, RunMode::build);
  EXPECT_THAT(run.files, ElementsAre("code"));
  EXPECT_EQ(git({"show", run.branch + ":code"}), "done");
  EXPECT_EQ(git({"branch", "--show-current"}), "main");
  auto report = reportOf(run);
  EXPECT_EQ(report["iterations"], 2);
  EXPECT_EQ(report["criteria"][0]["status"], "met");
  EXPECT_EQ(report["gateVerdict"], "pass");
  EXPECT_EQ(json::Value::parse(run.build.lifecycleEvidence.text).size(), 3u);  // two judges and a reviewer
  EXPECT_THAT(agent.tasks.at(1), HasSubstr("TEST STATUS: FAILED"));
  EXPECT_THAT(roles.questions.back().input, AllOf(HasSubstr("+done"), HasSubstr("1 file changed")));
}

// Who asks for a review or an explanation gets no change. Only the judge can tell that from doing nothing.
TEST_F(BuildsTest, MayEndWithAnAnswerInWords) {
  agent.work = [](auto&, const TurnTask& task) {
    task.output("main.cpp:3 is off by one.");
    return Result<>();
  };
  auto asked = request();
  asked.testCmd = "true";
  auto run = build(asked);
  EXPECT_EQ(run.state, RunState::done) << run.error;
  EXPECT_THAT(toldOf(run), testing::EndsWith("off by one."));
  ASSERT_EQ(roles.questions.size(), 1u) << "there is no change to review";
  EXPECT_THAT(roles.questions[0].input, HasSubstr("main.cpp:3 is off by one.\n\nGIT DIFF:\n"));
}

TEST_F(BuildsTest, AreRefusedBeforeAnythingBegins) {
  struct Case {
    std::string_view change;
    int status;
    std::string_view error;
  } const cases[] = {
      {R"("Spec":" ")", 400, "spec is required"},
      {R"("Criteria":[])", 400, "at least one acceptance criterion is required"},
      {R"("Cli":"vim")", 400, "unsupported cli: vim (expected claude, codex, cursor, or opencode)"},
      {R"("Cli":"opencode")", 400, "select a model for the opencode engine"},
      {R"("BaseBranch":"--output=/tmp/x")", 400, "not the name of a branch: --output=/tmp/x"},
      {R"("RepoURL":"/etc")", 400, "enter a valid git URL (https://, ssh://, or git@host:owner/repo)"},
      {R"("Workspace":"")", 400, "workspace is required (supply Workspace or RepoURL)"},
      {R"("Transport":"ssh")", 400, "unsupported transport: ssh"},
      {R"("Planner":"opencode")", 400,
       "the opencode planner needs an OpenRouter model and key - add an OpenRouter key in AI settings"},
  };
  for (const auto& [change, status, error] : cases) {
    SCOPED_TRACE(change);
    auto body = json::encode(request());
    body.insert(body.size() - 1, fmt::format(",{}", change));  // the last one counts
    auto reply = fakes::call(builds.room(), "POST", "/code-agent/build", body);
    EXPECT_EQ(reply.status, status);
    EXPECT_EQ(json::Value::parse(reply.body)["error"], error);
  }
  EXPECT_TRUE(runs.registry().list().empty());
}

TEST_F(BuildsTest, AStoppedOneGoesOnOnItsBranchOnce) {
  agent.work = [&](auto& context, const TurnTask& task) {
    fakes::need(files::replace(task.folder / "half", "half\n", 0644));
    runs.stopCodeAgentRun(patience, *runs.registry().get(task.run.id));
    return context.sleep(1min);
  };
  auto stopped = build(request());
  EXPECT_EQ(stopped.state, RunState::stopped);
  EXPECT_EQ(reportOf(stopped)["stopReason"], "cancelled");
  EXPECT_EQ(git({"show", stopped.branch + ":half"}), "half");

  agent.work = [](auto&, const TurnTask& task) { return files::replace(task.folder / "code", "done\n", 0644); };
  ResumeRequest next{.runID = " " + stopped.id,
                     .expectedWorkspaceFingerprint = inspect(stopped),
                     .continuationContext = "Go on",
                     .continuationAttemptID = 5,
                     .runtime = request()};
  next.runtime->criteria = {{"c1", "It is done well"}};
  auto done = resume(next);
  EXPECT_EQ(done.state, RunState::done) << done.error;
  EXPECT_EQ(done.branch, stopped.branch);
  EXPECT_EQ(done.build.spec, "Finish it\nsoon\n\nGo on");
  EXPECT_THAT(agent.tasks.back(), HasSubstr("- It is done well\n"));
  EXPECT_THAT(done.files, ElementsAre("code", "half"));
  auto turns = agent.tasks.size();
  EXPECT_EQ(resume(next).state, RunState::done);  // the same attempt
  EXPECT_EQ(agent.tasks.size(), turns);

  // Nor is one made again that the user has stopped.
  agent.work = [&](auto& context, const TurnTask& task) {
    runs.stopCodeAgentRun(patience, *runs.registry().get(task.run.id));
    return context.sleep(1min);
  };
  next.continuationAttemptID = 6;
  next.expectedWorkspaceFingerprint = inspect(done);
  for (int times = 0; times < 2; ++times) EXPECT_EQ(resume(next).state, RunState::stopped);
  EXPECT_EQ(agent.tasks.size(), ++turns);

  // Two of one attempt at once are told of its one end.
  agent.work = [](auto&, const TurnTask&) { return Result<>(); };
  next.continuationAttemptID = 7;
  next.expectedWorkspaceFingerprint = inspect(done);
  auto other = std::async([&] { return resume(next).build.report.text; });
  EXPECT_NE(resume(next).build.report.text, "");
  EXPECT_NE(other.get(), "");
  EXPECT_EQ(agent.tasks.size(), turns + 1);

  next.continuationAttemptID = 8;
  write(fs::path(done.worktreeDir) / "users", "");
  EXPECT_THAT(builds.resume(context, next).error().text(), HasSubstr("workspace changed since inspection"));
}

TEST_F(BuildsTest, KeepTheirResultWhenTheyCannotGoOn) {
  auto run = build(request());
  fs::remove_all(git({"rev-parse", "--absolute-git-dir"}) + "/worktrees");
  git({"branch", "-D", run.branch});
  EXPECT_EQ(resume({.runID = run.id}).state, RunState::error);
  auto after = runs.registry().get(run.id)->record();
  EXPECT_EQ(after.build.report.text, run.build.report.text);
  EXPECT_EQ(after.files, run.files);
}

TEST_F(BuildsTest, WaitForWhatPassesByItself) {
  auto finish = agent.work;
  agent.work = [&](auto& context, const TurnTask& task) -> Result<> {
    fakes::need(finish(context, task));
    if (agent.tasks.size() == 1) return fail("exit status 1: last status: 429 Too Many Requests");
    return {};
  };
  roles.troubles = {Error("HTTP 502"), Error("away", errors::unavailable)};
  auto run = build(request());
  EXPECT_EQ(run.state, RunState::done) << run.error;
  EXPECT_EQ(reportOf(run)["iterations"], 1);
  EXPECT_EQ(reportOf(run)["criteria"][0]["status"], "met");
  EXPECT_THAT(toldOf(run), HasSubstr("Too Many Requests). Trying again at "));
  EXPECT_EQ(agent.tasks.front(), agent.tasks.back());  // not that what it has written itself isn't committed

  // Longer than it may take.
  for (std::string limit : {"usage limit reached, try again in 2 hours", "You've hit your usage limit."}) {
    agent.tasks.clear();
    agent.work = [&](auto& context, const TurnTask& task) -> Result<> {
      fakes::need(finish(context, task));
      return fail("{}", limit);
    };
    run = build(request());
    EXPECT_EQ(run.error, limit);
    EXPECT_EQ(agent.tasks.size(), 1u);
    EXPECT_EQ(git({"show", run.branch + ":code"}), "done");
  }
}

TEST_F(BuildsTest, NameTheTroubleThatHasTakenTheirTime) {
  auto limited = context.child();
  agent.work = [&](const Context& working, auto&) -> Result<> {
    if (agent.tasks.size() == 1) return fail("API Error: 529 Overloaded");
    limited.cancel(Error("context deadline exceeded", errors::timedOut));
    return working.sleep(1min);
  };
  auto ended = finished([&](BuildHooks hooks) { return builds.start(limited, request(), std::move(hooks)); });
  EXPECT_THAT(toldOf(ended), ContainsRegex("- The time is up [(]..:..: API Error: 529 Overloaded[)]"));
}

TEST_F(BuildsTest, TestAgainWhereSomethingElseHadTakenThePort) {
  const std::pair<std::string, std::size_t> cases[] = {
      {"bind: Address already in use", 1},
      {"Error: http://localhost:3000 is already used, make sure that nothing is running on the port", 1},
      {"Error: Port 5173 is already in use", 1},
      {"Bind for 0.0.0.0:5432 failed: port is already allocated", 1},
      {"Error: Email address already in use", 2},
      {"12:30:05 Error: Email already in use", 2},
  };
  for (const auto& [said, turns] : cases) {
    agent.tasks.clear();
    auto wanted = request();
    wanted.testCmd = fmt::format("mkdir ../tested || {{ rmdir ../tested; exit 0; }}; echo '{}'; exit 1", said);
    auto run = build(wanted);
    EXPECT_TRUE(reportOf(run)["testsPassed"].get<bool>());
    EXPECT_EQ(run.state, RunState::done);
    EXPECT_EQ(agent.tasks.size(), turns) << said;
  }
}

TEST_F(BuildsTest, TestOneAfterTheOther) {
  const auto busy = fs::path(repository) / ".git/busy";  // as a port is that both want
  const auto take = "mkdir " + shellQuoted(busy.string());
  auto awaitTest = [&] {
    while (!fs::exists(busy)) fakes::need(patience.sleep(1ms));
  };
  auto passes = [&](const BuildRequest& wanted) { return reportOf(build(wanted))["testsPassed"].get<bool>(); };
  auto wanted = request();
  wanted.testCmd = take + " && sleep 0.3 && rm -r " + shellQuoted(busy.string());
  auto ticket = wanted;
  ticket.workspace = home() / "clone";
  fs::copy(repository, ticket.workspace, fs::copy_options::recursive);
  auto other = std::async(std::launch::async, [&] { return awaitTest(), passes(ticket); });
  EXPECT_TRUE(passes(wanted));
  EXPECT_TRUE(other.get());

  auto limited = context.child();
  wanted.testCmd = take + "; sleep 600";
  const Error timeIsUp("context deadline exceeded", errors::timedOut);
  std::jthread clock([&] {
    awaitTest();
    auto waiting = finished([&](BuildHooks hooks) {
      auto late = context.child();
      auto run = fakes::need(builds.start(late, wanted, std::move(hooks)));
      while (toldOf(run->record()).find("Waiting for the tests") == std::string::npos) fakes::need(patience.sleep(1ms));
      late.cancel(timeIsUp);
      return run;
    });
    EXPECT_THAT(toldOf(waiting), HasSubstr("- The time is up (the tests of another build hadn't ended)"));
    limited.cancel(timeIsUp);
  });
  auto ended = finished([&](BuildHooks hooks) { return builds.start(limited, wanted, std::move(hooks)); });
  EXPECT_THAT(toldOf(ended), HasSubstr(fmt::format("- The time is up (`{}` hadn't ended)", wanted.testCmd)));
}

TEST_F(BuildsTest, MayTakeANight) {
  auto wanted = request();
  wanted.caps = {.maxIterations = 1, .maxWallClockSecs = 10 * 60 * 60};
  Duration left{};
  agent.work = [&](const Context& working, auto&) {
    left = *working.deadline() - Clock::now();
    return Result<>();
  };
  build(wanted);
  EXPECT_GT(left, 9h);
}

TEST_F(BuildsTest, TellFirstWhatIsMissing) {
  roles.answers["judge"] = R"({"results":[{"id":"c1","status":"unmet","reason":"half of it"}]})";
  auto wanted = request();
  wanted.caps.maxIterations = 1;
  wanted.testCmd = "false";
  EXPECT_THAT(toldOf(build(wanted)), HasSubstr("\n\nThis build isn't finished:\n- `false` fails\n"
                                               "- Not met: It is done (half of it)\n\nProposed changes on branch"));
  EXPECT_THAT(toldOf(build(request())), HasSubstr("- Not met"));
  roles.answers["judge"] = R"({"results":[{"id":"c1","status":"met","reason":""}]})";
  EXPECT_THAT(toldOf(build(request())), testing::Not(HasSubstr("isn't finished")));

  agent.work = [](auto&, auto&) { return Result<>(); };
  EXPECT_THAT(toldOf(build(wanted)), testing::Not(HasSubstr("Proposed changes"))) << "there are none";
}

// The time is mostly up while the agent is at work.
TEST_F(BuildsTest, TellHowFarTheyHadComeBeforeTheirLastChanges) {
  roles.answers["judge"] = R"({"results":[{"id":"c1","status":"unmet","reason":"half of it"}]})";
  auto limited = context.child();
  agent.work = [&](auto&, const TurnTask& task) {
    const auto turns = agent.tasks.size();
    if (turns == 2) limited.cancel(Error("context deadline exceeded", errors::timedOut));
    return files::replace(task.folder / "code", fmt::format("done {}\n", turns), 0644);
  };
  auto ended = finished([&](BuildHooks hooks) { return builds.start(limited, request(), std::move(hooks)); });
  const auto judged = git({"rev-parse", ended.branch + "~"}).substr(0, 8);
  EXPECT_THAT(toldOf(ended), HasSubstr("- Nobody has tested and judged the last changes\n\nBefore them, at " + judged +
                                       ", only this was missing:\n- Not met: It is done (half of it)\n\nProposed"));
}

TEST_F(BuildsTest, NameTheQuestionThatNobodyHasAnswered) {
  auto limited = context.child();
  agent.work = [&](const Context& working, const TurnTask& task) {
    std::jthread clock([&] {
      while (!broker.isAsking(task.run.id)) fakes::need(patience.sleep(1ms));
      limited.cancel(Error("context deadline exceeded", errors::timedOut));
    });
    auto asker = *runs.whoAsks(task.run.id);
    return broker.ask(working, asker, "Bash", {{"command", {R"("vagrant up")"}}}).allowed() ? Result<>() : fail("no");
  };
  auto ended = finished([&](BuildHooks hooks) { return builds.start(limited, request(), std::move(hooks)); });
  const std::string reason = "Nobody has answered in time: May the agent run `vagrant up`?";
  EXPECT_THAT(toldOf(ended), HasSubstr("This build isn't finished:\n- The time is up (" + reason + ")"));
  EXPECT_EQ(reportOf(ended)["agentError"], reason);
  EXPECT_EQ(ended.state, RunState::stopped);
}

TEST_F(BuildsTest, MayDropStashesOfTheirOwn) {
  agent.work = [&](auto&, const TurnTask& task) {
    const ToolInput call{{"command", {R"("git stash pop || git stash drop")"}}};
    EXPECT_TRUE(broker.verdictOn(*runs.whoAsks(task.run.id), "Bash", call).allowed());
    return Result<>();
  };
  build(request());
}

TEST_F(BuildsTest, HaveNothingMendedWhereNobodyCouldReview) {
  auto wanted = request();
  wanted.caps.maxReviewRemediations = 2;
  roles.answers["review"] = fail("no reviewer");
  EXPECT_THAT(toldOf(build(wanted)), HasSubstr("could not run on the device: no reviewer)"));
  wanted.reviewSkillIDs = {7};
  wanted.gateSkillSnapshots.emplace();
  EXPECT_THAT(toldOf(build(wanted)), HasSubstr("skill 7 is unavailable)"));
  EXPECT_EQ(agent.tasks.size(), 2u);
}

TEST_F(BuildsTest, TellNoReviewerOfTestsThatThereAreNot) {
  auto wanted = request();
  wanted.buildCmd = "true";
  wanted.testCmd = "echo 'No tests were found!!!'";
  auto run = build(wanted);
  EXPECT_THAT(roles.questions.back().instructions, testing::Not(HasSubstr("the tests already pass")));
  EXPECT_THAT(toldOf(run), HasSubstr("No tests have run"));
}

// The next process knows a build by its manifest alone.
TEST_F(BuildsTest, GoOnAfterTheBridgeWasKilled) {
  const auto manifest = bridge->config()->dataFolder() / "worktrees" / "run-1.record";
  std::string atTheKill;
  agent.work = [&](auto&, const TurnTask& task) {
    if (agent.tasks.size() == 2) atTheKill = fakes::need(files::read(manifest));
    return files::replace(task.folder / "half", std::to_string(agent.tasks.size()), 0644);
  };
  auto first = build(request());
  fakes::need(files::replace(manifest, atTheKill, 0644));

  Runs nextRuns{*bridge, launcher, broker, answers, store, {&agent}};
  Builds next{*bridge, launcher, models, store, nextRuns, repositories, roles};
  auto left = nextRuns.registry().get("run-1")->record();
  EXPECT_EQ(left.state, RunState::stopped);
  EXPECT_EQ(reportOf(left)["iterations"], 2);
  EXPECT_FALSE(reportOf(left).contains("stopReason"));
  EXPECT_EQ(reportOf(left)["criteria"][0]["status"], "unmet");

  // Whoever looks at its workspace sees it as it stays.
  write(fs::path(left.worktreeDir) / "last", "");
  auto seen = fakes::call(nextRuns.room(), "GET", "/code-agent/runs?inspectRunId=run-1", "");
  auto fingerprint = json::Value::parse(seen.body)["runs"][0]["workspaceFingerprint"];
  nextRuns.room().loops.front().work(context);

  agent.work = [](auto&, const TurnTask& task) { return files::replace(task.folder / "code", "done\n", 0644); };
  const ResumeRequest approved{
      .runID = "run-1", .expectedWorkspaceFingerprint = fingerprint, .continuationAttemptID = 3, .runtime = request()};
  auto done = finished([&](BuildHooks hooks) { return next.resume(context, approved, std::move(hooks)); });
  EXPECT_EQ(done.state, RunState::done) << done.error;
  EXPECT_EQ(reportOf(done)["iterations"], 1);
  EXPECT_THAT(done.files, ElementsAre("code", "half", "last"));
  EXPECT_EQ(git({"show", done.branch + ":half"}), "3");  // of the first build's last turn
  bridge->tasks().stop();
}

TEST_F(BuildsTest, TellTheirEndToWhoeverAsked) {
  fakes::Cloud service;
  service.signIn("", 1);  // such a call brings a token of its own
  std::atomic<bool> isAway = true;
  service.replace("/result", [&](auto&, auto& reply) { reply.start(isAway.exchange(false) ? 503 : 200); });
  auto wanted = request();
  wanted.terminalResultCallbackURL = service.apiBase() + "/result";
  wanted.terminalResultToken = " t1 ";
  wanted.caps.maxIterations = 1;
  agent.work = [](auto&, auto&) { return fail("exit status 1: password=hunter22hunter"); };
  auto failed = build(wanted);
  EXPECT_EQ(failed.state, RunState::error);
  auto told = toldOf(failed);
  EXPECT_THAT(told, HasSubstr("error: claude: exit status 1"));
  EXPECT_EQ(told.find("exit status 1"), told.rfind("exit status 1")) << "once is enough: " << told;
  auto call = service.calls("/result", 2).at(1);
  EXPECT_EQ(call.headers.get("X-Code-Agent-Terminal-Result-Token"), "t1");
  EXPECT_TRUE(call.headers.has("X-Code-Agent-Tenant"));
  auto run = json::Value::parse(call.body)["Run"];
  EXPECT_EQ(run["report"]["agentError"], "claude: exit status 1: password=[redacted]");
  EXPECT_EQ(run["error"], run["report"]["agentError"]);

  wanted.baseBranch = "nowhere";  // it fails before there is anything to report
  EXPECT_EQ(build(wanted).state, RunState::error);
  EXPECT_EQ(service.calls("/result").size(), 2u);

  // Stopped while packages are installed.
  wanted.baseBranch = "main";
  write("app/package.json", "{}");
  commitAll("Package");
  write("app/package.json", R"({"name":"x"})");
  program("path/npm", "touch ~/installing; exec sleep 600");
  auto limited = context.child();
  std::jthread clock([&] {
    while (!fs::exists(home() / "installing")) fakes::need(patience.sleep(1ms));
    limited.cancel(Error("context deadline exceeded", errors::timedOut));
  });
  auto stopped = finished([&](BuildHooks hooks) { return builds.start(limited, wanted, std::move(hooks)); });
  EXPECT_EQ(reportOf(stopped)["stopReason"], "time_limit");
  EXPECT_EQ(service.calls("/result").size(), 3u);
}

// What an agent or a command leaves in the worktree must not keep the work from the branch, nor from the next build.
TEST_F(BuildsTest, GetAllOfTheWorkOntoTheBranch) {
  constexpr auto commit = "git add -A; git commit -qm ";
  struct Case {
    std::string_view name, first, then;
  } const cases[] = {
      {"rebase", "echo one > code; {}one; GIT_SEQUENCE_EDITOR='sed -i s/^pick/edit/' git rebase -qi HEAD~1",
       "git rebase --abort"},
      {"conflict", "git switch -qc other; echo a > code; {}a; git switch -q -; echo b > code; {}b; git merge -q other",
       "git merge --abort"},
      {"history of its own", "git checkout -q --orphan new; echo done > code; {}new", "git reset -q --soft main"},
      {"no branch", "git switch -q --detach; echo one > one; {}one", "true"},
      {"an earlier version", "echo one > one; {}one; git switch -q --detach main", "true"},
      {"hidden change", "echo hidden > code; git update-index --assume-unchanged code", "true"},
  };
  for (const auto& [name, first, then] : cases) {
    SCOPED_TRACE(name);
    agent.tasks.clear();
    agent.work = [&](auto&, const TurnTask& task) -> Result<> {
      auto line = text::replaceAll(std::string(agent.tasks.size() == 1 ? first : then), "{}", commit);
      (void)runShellCommand(context, task.folder, line);
      return files::replace(task.folder / "code", "done\n", 0644);
    };
    auto run = build(request());
    EXPECT_EQ(run.state, RunState::done) << run.error;
    EXPECT_EQ(reportOf(run)["criteria"][0]["status"], "met");
    EXPECT_EQ(git({"show", run.branch + ":code"}), "done");
    EXPECT_EQ(git({"-C", run.worktreeDir, "status", "--porcelain"}), "");
    EXPECT_EQ(agent.tasks.size(), then == "true" ? 1u : 2u);
  }
}

TEST_F(BuildsTest, TellWhatTheAgentHasSaidInsteadOfAChange) {
  agent.work = [](auto&, const TurnTask& task) -> Result<> {
    task.output("Running opencode with a model...\n\n> read: shop.c\n  (done: read: shop.c)\nEuros or francs?\n");
    return {};
  };
  EXPECT_EQ(reportOf(build(request()))["unanswered"], "The agent has said: Euros or francs?");
}

// The agent hears of it before it works for nothing.
TEST_F(BuildsTest, GoOnWithWhatCouldNotBeCommitted) {
  agent.work = [](auto& context, const TurnTask& task) -> Result<> {
    (void)runShellCommand(context, task.folder,
                          "echo a > code; git add code; git commit -qm a; git switch -qc other HEAD~1; echo b > code; "
                          "git add code; git commit -qm b; git merge -q @{-1}");
    return {};
  };
  auto wanted = request();
  wanted.caps.maxIterations = 1;
  auto run = build(wanted);
  EXPECT_THAT(run.error, HasSubstr("a merge is under way"));

  agent.work = [](auto& context, const TurnTask& task) {
    (void)runShellCommand(context, task.folder, "git merge --abort");
    return files::replace(task.folder / "code", "done\n", 0644);
  };
  EXPECT_EQ(resume({.runID = run.id, .runtime = wanted}).state, RunState::done);
  EXPECT_THAT(agent.tasks.back(), HasSubstr("COULD NOT BE COMMITTED:\na merge is under way"));
}

// Its packages are installed there and its commands run there, also when the agent works in a container.
TEST_F(BuildsTest, MayBeOfAPartOfTheRepository) {
  write("app/web/package.json", "{}");
  commitAll("Web");
  program("path/npm", "pwd; exit 1");
  program("path/docker", "");
  agent.work = [](auto&, const TurnTask& task) {
    return files::replace(task.folder / "package.json", R"({"name":"x"})", 0644);
  };
  auto wanted = request();
  wanted.workspace = repository / "web";
  wanted.testCmd = "npm test";
  wanted.caps.maxIterations = 1;
  for (std::string transport : {"", "local-sandbox"}) {
    wanted.transport = transport;
    auto run = build(wanted);
    EXPECT_EQ(reportOf(run)["testResult"]["output"], run.worktreeDir + "/web");
  }
}

// Agents without a network can't do it.
TEST_F(BuildsTest, InstallPackagesWheneverTheAgentHasChangedTheirList) {
  program("path/npm", "echo '{}' > package-lock.json; echo \"$1\" >> ~/called; ! grep -q none package.json");
  auto next = [lists = std::vector{R"({"none":1})", R"({"name":"x"})", "{}", "{}"}]() mutable {
    auto list = lists.front();
    if (lists.size() > 1) lists.erase(lists.begin());
    return list;
  };
  write("app/package.json", "{}");
  commitAll("Packages");
  agent.work = [&](auto&, const TurnTask& task) { return files::replace(task.folder / "package.json", next(), 0644); };
  roles.answers["judge"] = R"({"results":[{"id":"c1","status":"unmet","reason":"no"}]})";
  auto wanted = request();
  wanted.testCmd = "npm test";
  wanted.caps.maxIterations = 4;
  build(wanted);
  EXPECT_EQ(read("called"), "install\ninstall\ntest\ninstall\ntest\ninstall\ntest\ntest\n")
      << "the first one failed, but not in a copy without the change";
}

// There may be no network, or its user installs it in another way.
TEST_F(BuildsTest, GoByTheirTestsWhereNobodyCouldInstallTheProject) {
  write("app/package.json", "{}");
  commitAll("Packages");
  agent.work = [](auto&, const TurnTask& task) {
    fakes::need(files::replace(task.folder / "package.json", R"({"name":"x"})", 0644));
    return files::replace(task.folder / "code", "done\n", 0644);
  };
  const std::pair<const char*, const char*> cases[] = {
      {"echo no network; exit 1",
       "`npm install` fails here, and does so without this build's changes, too.\nno network"},
      {"echo >> ~/called; [ $(wc -l < ~/called) -gt 2 ]", ""},  // it was away for a minute
  };
  for (const auto& [npm, missing] : cases) {
    program("path/npm", npm);
    const auto report = reportOf(build(request()));
    EXPECT_EQ(report["iterations"], 1);
    EXPECT_EQ(report["buildPassed"], true);
    EXPECT_EQ(report.value("missing", ""), missing);
  }
  EXPECT_EQ(read("called"), "\n\n\n");
}

// Nobody has installed any in a clone, and the network may be away as the build begins.
TEST_F(BuildsTest, InstallAgainWhatCouldNotBeInstalledAtFirst) {
  write("app/package.json", "{}");
  commitAll("Packages");
  auto wanted = request();
  wanted.workspace = bridge->config()->dataFolder() / "repos/app";
  git({"clone", "-q", repository, wanted.workspace});
  program("path/npm", "echo >> ~/called; [ $(wc -l < ~/called) -gt 1 ]");
  EXPECT_EQ(reportOf(build(wanted)).value("missing", ""), "");
  EXPECT_EQ(read("called"), "\n\n");
}

TEST_F(BuildsTest, MissNoPackagesOnceTheyAreInstalledAgain) {
  write("app/package.json", "{}");
  commitAll("Packages");
  program("path/npm", "[ ! -e ~/away ]");
  agent.work = [&, lists = std::vector{"[1]", "[2]", "[1]"}, turn = 0](auto&, const TurnTask& task) mutable {
    if (turn == 1) write("away", "the network");
    if (turn == 2) fs::remove(home() / "away");
    return files::replace(task.folder / "package.json", lists.at(turn++), 0644);
  };
  roles.answers["judge"] = R"({"results":[{"id":"c1","status":"unmet","reason":"no"}]})";
  auto wanted = request();
  wanted.caps.maxIterations = 3;
  EXPECT_EQ(reportOf(build(wanted)).value("missing", ""), "");
}

TEST_F(BuildsTest, GoOnInTheirContainerHoweverManyOthersWork) {
  program("path/docker", "");
  fakes::need(bridge->configuration().update([](Config& config) { config.sandboxMaxConcurrent = 1; }));
  auto wanted = request();
  wanted.transport = "local-sandbox";
  auto run = build(wanted);
  auto other = fakes::need(
      newRun(launcher, context, runs.registry(),
             {.access = {.cli = "claude"}, .workspace = repository, .task = "Another", .transport = "local-sandbox"}));
  other->begin(context);
  runs.registry().put(other);
  EXPECT_EQ(resume({.runID = run.id}).state, RunState::done);
  EXPECT_FALSE(builds.start(context, wanted));
}

TEST_F(BuildsTest, BeginWhereTheRemoteStands) {
  git({"config", "--global", fmt::format("url.{}/.insteadOf", home().string()), "https://git.test/"}, home());
  auto wanted = request();
  wanted.workspace.clear();
  wanted.repoURL = "https://git.test/origin.git";
  wanted.caps.maxIterations = 1;
  for (const auto* name : {"one", "two"}) {
    write(repository / name, "");
    commitAll(name);
    git({"push", "-q", "origin", "main"});
    auto run = build(wanted);
    EXPECT_EQ(run.baseBranch, "main");
    EXPECT_TRUE(fs::exists(fs::path(run.worktreeDir) / name)) << run.error;
  }

  // What somebody has done in the clone stays as it is, and is in nobody's way.
  const fs::path clone = runs.registry().list().front().workspace;
  write(clone / "one", "mine");
  write("app/one", "theirs");
  commitAll("three");
  git({"push", "-q", "origin", "main"});
  auto run = build(wanted);
  EXPECT_EQ(run.baseBranch, "origin/main");
  EXPECT_EQ(read(fs::path(run.worktreeDir) / "one"), "theirs");
  EXPECT_EQ(read(clone / "one"), "mine");
  EXPECT_THAT(run.files, ElementsAre("code"));
}

// What the commands leave is on the branch before it is judged, also for users whose git hides new files.
TEST_F(BuildsTest, JudgeWhatTheirCommandsHaveMade) {
  git({"config", "--global", "status.showUntrackedFiles", "no"});
  auto wanted = request();
  wanted.testCmd = "echo made > made";
  auto run = build(wanted);
  EXPECT_THAT(run.files, ElementsAre("code", "made"));
  EXPECT_EQ(reportOf(run)["criteria"][0]["status"], "met");
  EXPECT_THAT(roles.questions.front().input, HasSubstr("+made"));

  // Neither many files nor a long line hide what has changed.
  wanted.testCmd =
      "for i in $(seq 700); do echo > many$i; done; head -c 3000000 /dev/zero | tr '\\0' x > zip; echo x > zz";
  roles.questions.clear();
  build(wanted);
  for (const auto& question : roles.questions) {
    EXPECT_THAT(question.input, AllOf(HasSubstr("b/zz"), HasSubstr("703 files changed")));
    EXPECT_LT(question.input.size(), 100'000u);
  }
}

TEST_F(BuildsTest, CommitNoBuiltProgramsButWhatTheAgentAdds) {
  agent.work = [&](auto& context, const TurnTask& task) {
    bool isTold = task.prompt.ends_with("\n\n# Not committed unless you `git add` it\nout/a b\npicture\ntool");
    EXPECT_EQ(isTold, agent.tasks.size() > 1) << task.prompt;
    if (isTold) fakes::need(answerOf(gitRun(context, task.folder, {"add", "picture"})));
    for (auto name : {"tool", "scan.so"}) write(task.folder / name, std::string("\177ELF\0", 5));
    auto file = agent.tasks.size() == 1 ? "logo" : "code";
    return files::replace(task.folder / file, std::string("done\n\0", 6), 0644);
  };
  auto wanted = request();
  wanted.buildCmd = "mkdir -p out; printf 'a\\0' | tee 'out/a b' > picture; echo locked > lock";
  auto run = build(wanted);
  EXPECT_EQ(run.state, RunState::done) << run.error;
  EXPECT_EQ(agent.tasks.size(), 2u);
  EXPECT_THAT(run.files, ElementsAre("code", "lock", "logo", "picture", "scan.so"));
  EXPECT_TRUE(fs::exists(fs::path(run.worktreeDir) / "out/a b"));
}

// zlib's CMake renames a header that git knows.
TEST_F(BuildsTest, TakeNothingOfWhatGuessedCommandsDoForWork) {
  git({"rm", "-q", "Makefile"});
  write("app/setup.py", "");
  write("app/header", "the user's");
  commitAll("Python");
  program("path/pytest", "mv header header.included; echo changed > setup.py");
  auto wanted = request();
  wanted.testCmd.clear();
  const auto run = build(wanted);
  EXPECT_EQ(run.build.testCmd, "pytest");
  EXPECT_EQ(run.state, RunState::done) << run.error;
  EXPECT_THAT(run.files, ElementsAre("code"));
  EXPECT_EQ(read(run.worktreeDir / fs::path("header")), "the user's");
}

// A key that stands beside the names of agent and planner is for OpenCode alone.
TEST_F(BuildsTest, LeaveAgentsTheirOwnSignIn) {
  auto wanted = request();
  wanted.access.openRouterBaseURL = "http://127.0.0.1:9/v1";
  wanted.access.openRouterSealedKey = "sealed";
  auto finish = agent.work;
  agent.work = [&](auto& context, const TurnTask& task) {
    EXPECT_FALSE(task.credentials->service.active());
    return finish(context, task);
  };
  auto run = build(wanted);
  EXPECT_EQ(run.state, RunState::done);
  EXPECT_FALSE(run.backendCredentialNeeded);
}

TEST_F(BuildsTest, ArePlannedInAnInterview) {
  auto ask = [&](std::string_view answers, std::string_view more = "") {
    auto body = fmt::format(R"({{"Workspace":"{}","Answers":[{}]{}}})", repository.string(), answers, more);
    auto reply = fakes::call(builds.room(), "POST", "/code-agent/interview", body);
    return json::Value::parse(reply.body);
  };
  roles.answers["plan"] = R"({"question":"Which colour?","options":["red"," "]})";
  auto first = ask(R"({"Q":"","A":"A button"})");
  EXPECT_EQ(first["DraftID"], "draft-1");
  EXPECT_EQ(first["Question"], "Which colour?");
  EXPECT_EQ(first["Options"], json::Value::parse(R"(["red"])"));

  roles.answers["plan"] = R"({"question":"What do you want me to do?"})";
  roles.answers["design"] = R"({"html":"<p>a button</p>"})";
  auto done = ask(R"({"Q":"","A":"A button"})", R"(,"DraftID":" d9 ","WantDesignPreview":true)");
  EXPECT_EQ(done["DraftID"], "d9");
  EXPECT_EQ(done["DraftSpec"], "A button");
  EXPECT_EQ(done["Criteria"].size(), 2u);
  EXPECT_EQ(done["SuggestedTestCmd"], "make test");
  EXPECT_EQ(done["DesignPreviewHTML"], "<p>a button</p>");
  EXPECT_EQ(done["Options"], nullptr);

  // One key serves agent and planner, as for a build.
  constexpr auto execution =
      R"(,"Execution":{"ProtocolVersion":2,"Agent":{"AdapterID":"claude-code","BackendID":"openrouter","ModelID":"m",)"
      R"("Credential":{"SchemaVersion":1,"AdapterID":"claude-code","Format":"openrouter.api-key.v1",)"
      R"("SealedPayload":"c2VhbGVk"}},"Planner":{"AdapterID":"claude-code","BackendID":"openrouter","ModelID":"m"}})";
  EXPECT_EQ(ask(R"({"Q":"","A":"A button"})", execution)["Done"], true);

  roles.answers["plan"] = fail("nobody is ready");
  EXPECT_EQ(ask("")["error"], "nobody is ready");
}

}  // namespace
}  // namespace pelora::agents
