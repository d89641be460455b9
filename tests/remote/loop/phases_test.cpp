#include "remote/loop/phases.h"

#include "agents/build_place.h"
#include "agents/runs/run_manifests.h"
#include "base/json_value.h"
#include "remote/loop/work_branch.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

namespace pelora::remote {
namespace {

using agents::PlayedAgent;

// A user whose machine carries out phases on a repository that lies on a host.
class PhasesTest : public testing::Test, protected agents::BuildPlace {
 protected:
  PhasesTest() {
    git({"config", "--global", fmt::format("url.{}/.insteadOf", home().string()), "https://git.test/"}, home());
  }
  ~PhasesTest() override { bridge->tasks().stop(); }

  CodeAgentLocalLoopRun phase(const std::string& name = "build") const {
    CodeAgentLocalLoopRun run{.tenantID = 3, .runID = 8, .kind = name, .repoURL = "https://git.test/origin.git"};
    run.baseBranch = "main";
    run.workBranch = "feature/login";
    run.goal = "Finish it\nsoon";
    run.reviewRound = 1;
    run.account = bridge.account();
    return run;
  }
  LocalLoopBuildOutcome build() { return fakes::need(phases.build(context, phase(), ignore)); }
  std::string published(const std::string& file) const {  // on the work branch
    git({"fetch", "-q"});
    return git({"show", "origin/feature/login:" + file});
  }

  const LocalLoopProgress ignore = [](auto, auto&) {};
  agents::CodexModels codexModels{launcher};
  Capabilities capabilities{launcher, adapters, codexModels};
  Phases phases{*bridge, capabilities, runs, repositories, builds, roles, models};
};

TEST_F(PhasesTest, BuildAndBringTheResultToTheWorkBranch) {
  std::vector<std::string> progress;
  auto outcome =
      fakes::need(phases.build(context, phase(), [&](auto, const std::string& status) { progress.push_back(status); }));
  EXPECT_THAT(progress, ElementsAre("Iteration 1 of 5"));
  EXPECT_EQ(outcome.title, "Finish it");
  EXPECT_TRUE(outcome.report.criteria.value().at(0).isMet());
  EXPECT_THAT(outcome.summary, HasSubstr("- Independent review: pass"));
  EXPECT_THAT(outcome.summary, HasSubstr("- [x] The repository diff implements the approved scope"));
  fakes::need(phases.push(context, phase(), outcome));
  EXPECT_EQ(published("code"), "done");
  EXPECT_EQ(git({"rev-parse", "origin/feature/login"}), outcome.headSHA);

  agent.work = [](auto&, auto&) { return Result<>(); };
  auto other = phase();
  other.runID = 9;
  other.workBranch = "feature/other";
  EXPECT_EQ(fakes::need(phases.build(context, other, ignore)).headSHA, "");
}

TEST_F(PhasesTest, GiveAResultAgainUntilTheServiceHasIt) {
  auto first = build();
  auto turns = agent.tasks.size();
  EXPECT_EQ(build().headSHA, first.headSHA);
  EXPECT_EQ(agent.tasks.size(), turns);
  fakes::need(phases.push(context, phase(), first));
  phases.noteDelivered(first);

  // What an earlier build of the same work has pushed is replaced, but nobody else's.
  agent.work = PlayedAgent::writes("better\n");
  auto second = build();
  EXPECT_NE(second.headSHA, first.headSHA);
  program("path/git",
          R"(case "$*" in *ls-remote*) echo "Could not resolve host" >&2; exit 128; esac; /usr/bin/git "$@")");
  EXPECT_TRUE(mayPass(phases.push(context, phase(), second).error())) << "nobody knows yet what stands there";
  fs::remove(home() / "path/git");
  fakes::need(phases.push(context, phase(), second));
  EXPECT_EQ(published("code"), "better");
  phases.noteDelivered(second);

  agent.work = PlayedAgent::writes("late\n");
  auto third = build();
  git({"switch", "-q", "feature/login"});
  write("app/code", "Ann's\n");
  commitAll("By hand");
  git({"push", "-q", "origin", "feature/login"});
  auto refused = phases.push(context, phase(), third);
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().text(), StartsWith("git push feature/login failed: "));
  EXPECT_FALSE(mayPass(refused.error()));
  EXPECT_EQ(published("code"), "Ann's");

  turns = agent.tasks.size();
  auto next = phase();
  next.goal = "More";
  EXPECT_FALSE(phases.build(context, next, ignore));
  EXPECT_EQ(agent.tasks.size(), turns) << "it would work for nothing";
}

// Hosts have a button for that.
TEST_F(PhasesTest, ReplaceTheirOwnWorkAlsoWithTheBaseMergedIntoIt) {
  auto changeBase = [this](const std::string& code) {
    git({"switch", "-q", "main"});
    write("app/code", code);
    commitAll("On the base");
    git({"push", "-q"});
  };
  auto merge = [this](const std::string& way) {
    git({"fetch", "-q"});
    git({"switch", "-q", "-C", "feature/login", "origin/feature/login"});
    git({"merge", "-q", "--no-edit", way, "main"});
  };
  changeBase("first\n\n\n\nlast\n");
  agent.work = PlayedAgent::writes("done\n\n\n\nlast\n");
  fakes::need(phases.push(context, phase(), build()));
  changeBase("first\n\n\n\nAnn's\n");
  merge("--commit");
  git({"push", "-q"});
  agent.work = PlayedAgent::writes("reviewed\n\n\n\nAnn's\n");
  fakes::need(phases.push(context, phase("review"), fakes::need(phases.review(context, phase("review"), ignore))));

  auto next = phase();
  next.goal = "Otherwise";
  agent.work = PlayedAgent::writes("other\n\n\n\nAnn's\n");
  fakes::need(phases.push(context, next, fakes::need(phases.build(context, next, ignore))));
  EXPECT_THAT(published("code"), StartsWith("other"));

  changeBase("first\n\n\n\nBob's\n");
  merge("--no-commit");
  write("app/code", "other\n\nby hand\n\nBob's\n");
  commitAll("Merged");
  git({"push", "-q"});
  next.goal = "Once more";
  EXPECT_THAT(phases.build(context, next, ignore).error().text(), HasSubstr("has other work already"));
}

TEST_F(PhasesTest, SayThatANewRepositoryIsEmpty) {
  git({"init", "-q", "--bare", home() / "new.git"});
  auto first = phase();
  first.repoURL = "https://git.test/new.git";
  first.baseBranch.clear();
  EXPECT_THAT(phases.build(context, first, ignore).error().text(), HasSubstr("push a first commit to it"));
}

// Hooks are whatever the agent has made of them.
TEST_F(PhasesTest, PushLargeFilesButRunNoHooks) {
  auto outcome = build();
  const fs::path clone = runs.registry().get("run-1")->record().workspace;
  program(clone / ".git/hooks/pre-push", "touch ~/hooked");
  program("path/git-lfs", "echo $1 $2 >~/lfs");
  write(clone / ".git/lfs/objects/1", "large");
  fakes::need(phases.push(context, phase(), outcome));
  EXPECT_EQ(read("lfs"), "push origin\n");
  EXPECT_EQ(read("hooked"), "(none)");

  phases.noteDelivered(outcome);
  agent.work = PlayedAgent::writes("better\n");
  auto better = build();
  program("path/git-lfs", "exit 1");
  EXPECT_FALSE(phases.push(context, phase(), better));
  EXPECT_EQ(published("code"), "done") << "others couldn't check it out";
}

// Its script excepts the company's own servers.
TEST_F(PhasesTest, PushPastAProxyWhereTheServerNeedsNone) {
  fakes::Variable proxy("https_proxy", "http://office:3128"), direct("no_proxy", ".test");
  auto outcome = build();
  program("path/git",
          R"(case "$*" in *" ls-remote "*|*" push "*) echo "by $https_proxy" >> ~/ways; esac; /usr/bin/git "$@")");
  fakes::need(phases.push(context, phase(), outcome));
  EXPECT_EQ(read("ways"), "by \nby \n");
}

TEST_F(PhasesTest, ReviewWhatTheBuildHasPushed) {
  fakes::need(phases.push(context, phase(), build()));
  agent.work = PlayedAgent::writes("reviewed\n");
  auto outcome = fakes::need(phases.review(context, phase("review"), ignore));
  EXPECT_THAT(agent.tasks.back(), HasSubstr("+done"));
  EXPECT_EQ(outcome.title, "AI review round 1");
  fakes::need(phases.push(context, phase("review"), outcome));
  EXPECT_EQ(published("code"), "reviewed");

  // Once more, as if the service hadn't heard of it.
  auto turns = agent.tasks.size();
  EXPECT_EQ(fakes::need(phases.review(context, phase("review"), ignore)).headSHA, outcome.headSHA);
  EXPECT_EQ(agent.tasks.size(), turns);

  // What the agent itself has reviewed isn't somebody else's when the work is wanted in another way.
  auto next = phase();
  next.goal = "Otherwise";
  agent.work = PlayedAgent::writes("other\n");
  fakes::need(phases.push(context, next, fakes::need(phases.build(context, next, ignore))));
  EXPECT_EQ(published("code"), "other");
}

TEST_F(PhasesTest, AreDoneWhenAReviewHasFoundNothingToMend) {
  auto built = build();
  fakes::need(phases.push(context, phase(), built));
  agent.work = [](auto&, auto&) { return Result<>(); };
  auto outcome = fakes::need(phases.review(context, phase("review"), ignore));
  EXPECT_EQ(outcome.headSHA, built.headSHA);
  EXPECT_THAT(outcome.summary, HasSubstr("- Independent review: pass"));
  fakes::need(phases.push(context, phase("review"), outcome));
  EXPECT_EQ(git({"ls-remote", "origin", "feature/login"}).substr(0, 40), built.headSHA);

  agent.work = [](auto&, auto&) { return fail("no model"); };
  auto next = phase("review");
  next.reviewRound = 2;
  EXPECT_FALSE(phases.review(context, next, ignore));

  git({"push", "-q", "origin", "--delete", "feature/login"});
  EXPECT_THAT(phases.push(context, phase("review"), outcome).error().text(), HasSubstr("somebody has deleted"));
  EXPECT_EQ(git({"ls-remote", "origin", "feature/login"}), "") << "it was merged and deleted";
}

TEST_F(PhasesTest, ReviewAgainWhatOthersHavePushedMeanwhile) {
  auto push = [this](const std::vector<std::string>& options) {
    std::vector<std::string> arguments{"push", "-q"};
    arguments.insert(arguments.end(), options.begin(), options.end());
    arguments.insert(arguments.end(), {"origin", "HEAD:refs/heads/feature/login"});
    git(arguments);
  };
  fakes::need(phases.push(context, phase(), build()));
  agent.work = PlayedAgent::writes("reviewed\n");
  auto outcome = fakes::need(phases.review(context, phase("review"), ignore));
  git({"fetch", "-q"});
  git({"switch", "-q", "feature/login"});
  write("app/other", "Ann's\n");
  commitAll("By hand");
  push({});
  auto refused = phases.push(context, phase("review"), outcome);
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().text(), AllOf(HasSubstr("Start this step again"), Not(HasSubstr("delete"))));
  auto again = fakes::need(phases.review(context, phase("review"), ignore));
  fakes::need(phases.push(context, phase("review"), again));
  EXPECT_EQ(published("code") + published("other"), "reviewedAnn's");
  phases.noteDelivered(again);

  // Somebody makes one commit of all.
  git({"reset", "-q", "--hard", "origin/feature/login"});
  git({"reset", "-q", "--soft", "origin/main"});
  commitAll("Squashed");
  push({"--force"});
  auto next = phase("review");
  next.reviewRound = 2;
  agent.work = PlayedAgent::writes("better\n");
  fakes::need(phases.push(context, next, fakes::need(phases.review(context, next, ignore))));
  EXPECT_EQ(published("code"), "better");
}

TEST_F(PhasesTest, TellOfABranchThatWasMergedAndDeleted) {
  fakes::need(phases.push(context, phase(), build()));
  agent.work = PlayedAgent::writes("reviewed\n");
  auto outcome = fakes::need(phases.review(context, phase("review"), ignore));
  git({"push", "-q", "origin", "--delete", "feature/login"});
  EXPECT_THAT(phases.push(context, phase("review"), outcome).error().text(), HasSubstr("deleted"));
  EXPECT_EQ(published("code"), "reviewed") << "else it would be lost";
  fakes::need(phases.push(context, phase("review"), outcome));

  git({"push", "-q", "origin", "--delete", "feature/login"});
  EXPECT_THAT(phases.review(context, phase("review"), ignore).error().text(),
              HasSubstr("the repository has no branch feature/login"));
}

// The branch would name a commit that nobody else can get.
TEST_F(PhasesTest, PushNothingThatNeedsACommitOfThisMachineAlone) {
  auto commitTo = [this](const fs::path& module, const std::string& content) {
    write(module / "a", content);
    git({"init", "-q"}, module);
    git({"add", "-A"}, module);
    git({"commit", "-q", "-m", "Work"}, module);
  };
  commitTo(repository / "lib", "1\n");
  commitAll("Use a library");
  git({"push", "-q"});
  agent.work = [&](auto&, const agents::TurnTask& task) -> Result<> {
    commitTo(task.folder / "lib", "2\n");
    write(task.folder / "lib/a", "3\n");
    return {};
  };
  auto outcome = build();
  EXPECT_THAT(outcome.summary, HasSubstr("\n M lib/a\n")) << "which no commit has";
  auto pushed = phases.push(context, phase(), outcome);
  ASSERT_FALSE(pushed);
  EXPECT_THAT(pushed.error().text(), HasSubstr("committed changes in the submodule lib"));
  EXPECT_EQ(git({"ls-remote", "origin", "feature/login"}), "");
}

TEST_F(PhasesTest, GoOnInTheWorkspaceOfAStoppedOne) {
  auto life = context.child();
  auto cutOff = [&](auto& working, const agents::TurnTask& task) {
    fakes::need(files::replace(task.folder / "half", "half\n", 0644));
    life.cancel();
    return working.sleep(1min);
  };
  agent.work = cutOff;
  auto stopped = fakes::need(phases.build(life, phase(), ignore));
  EXPECT_EQ(stopped.report.stopReason, agents::StopReason::cancelled);
  EXPECT_EQ(stopped.headSHA, "");
  phases.notePaused(phase());
  auto waiting = runs.registry().get("run-1")->record();
  waiting.finishedAt = Time::now() - 30 * 24h;
  EXPECT_FALSE(agents::isOld(waiting));  // however long the decision takes

  auto state = phases.inspect(context, {.tenantID = 3, .runID = 8, .account = bridge.account()});
  EXPECT_EQ(state.inspectionError, "");
  EXPECT_EQ(json::Value::parse(state.inspectionProgressJSON)["state"], "stopped");

  // The service hands it out again after what may pass, and after a restart.
  auto next = phase();
  next.continuation = Continuation{.attemptID = 5, .decision = "go on"};
  next.continuation->liveStateFingerprint = state.inspectionFingerprint;
  agent.work = [](auto&, auto&) { return fail("usage limit reached, try again in 2 hours"); };
  EXPECT_TRUE(mayPass(phases.build(context, next, ignore).error()));
  life = context.child();
  agent.work = cutOff;
  EXPECT_EQ(fakes::need(phases.build(life, next, ignore)).report.stopReason, agents::StopReason::cancelled);
  agent.work = PlayedAgent::writes("done\n");
  auto outcome = fakes::need(phases.build(context, next, ignore));
  EXPECT_EQ(outcome.localRun, "run-1");
  EXPECT_THAT(agent.tasks.back(), HasSubstr("User decision: go on"));
  fakes::need(phases.push(context, next, outcome));
  EXPECT_EQ(published("half"), "half");

  next.runID = 9;
  EXPECT_THAT(phases.build(context, next, ignore).error().text(), StartsWith("The stopped phase workspace could not"));
  EXPECT_THAT(phases.inspect(context, {.tenantID = 3, .runID = 9}).inspectionError, Not(IsEmpty()));
}

// Else nobody could see what is there, nor have it go on.
TEST_F(PhasesTest, CountAsStoppedWhenTheStopCameBeforeTheResultWasTold) {
  auto outcome = build();
  phases.notePaused(phase());
  EXPECT_EQ(runs.registry().get(outcome.localRun)->record().state, agents::RunState::stopped);
  auto state = phases.inspect(context, {.tenantID = 3, .runID = 8, .account = bridge.account()});
  EXPECT_EQ(state.inspectionError, "");
}

TEST_F(PhasesTest, AreOfferedForAgentsThatCanWork) {
  program("path/codex", "exit 1");  // signed out
  EXPECT_THAT(phases.localLoopEngines(context), ElementsAre("claude"));
  bridge->configuration().keepDataFolder("/proc");  // has no room
  EXPECT_THAT(phases.localLoopEngines(context), ElementsAre());
}

TEST_F(PhasesTest, ScopeWhatSomebodyAskedFor) {
  auto run = phase("scope");
  run.baseBranch.clear();
  run.scopeAnswers = "In red";
  roles.answers["plan"] = R"({"question":" Which colour? "})";
  EXPECT_EQ(fakes::need(phases.scope(context, run)).question, "Which colour?");
  EXPECT_THAT(roles.questions.back().input, HasSubstr("A: In red"));
  roles.answers["plan"] = R"({"question":"What would you like built?"})";
  auto outcome = fakes::need(phases.scope(context, run));
  EXPECT_EQ(outcome.spec, "Finish it\nsoon\n\nAnswers to the earlier scope questions\nIn red");
  EXPECT_EQ(outcome.criteria.size(), 2u);
  roles.answers["plan"] = fail("HTTP 429: slow down");
  EXPECT_TRUE(mayPass(phases.scope(context, run).error()));
}

TEST_F(PhasesTest, RefuseWhatGitCouldMisread) {
  struct Case {
    std::string CodeAgentLocalLoopRun::*member;
    std::string value, error;
  } const cases[] = {
      {&CodeAgentLocalLoopRun::workBranch, " ", "the run has no work branch"},
      {&CodeAgentLocalLoopRun::workBranch, "Main", "refusing to push to the protected branch Main"},
      {&CodeAgentLocalLoopRun::workBranch, "feature/a..b", "the work branch name is not safe: feature/a..b"},
      {&CodeAgentLocalLoopRun::workBranch, "-fix", "the work branch name is not safe: -fix"},
      {&CodeAgentLocalLoopRun::workBranch, std::string(256, 'a'),
       "the work branch name is not safe: " + std::string(256, 'a')},
      {&CodeAgentLocalLoopRun::repoURL, "--upload-pack=touch x",
       "the project repository URL is not a git URL the bridge can clone"},
  };
  for (const auto& [member, value, error] : cases) {
    auto run = phase("review");
    run.*member = value;
    EXPECT_EQ(phases.review(context, run, ignore).error().text(), error);
  }
  auto run = phase("scope");
  run.baseBranch = "--output=x";
  EXPECT_THAT(phases.scope(context, run).error().text(), HasSubstr("not the name of a branch"));
}

}  // namespace
}  // namespace pelora::remote
