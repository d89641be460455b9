#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/runs/run_manifests.h"
#include "fakes/call.h"
#include "remote/relay_rooms.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::remote {
namespace {

// A project of the service whose repository this machine can clone, and an agent to work on it.
class ProjectRunsTest : public testing::Test, public RelayRooms {
 protected:
  ProjectRunsTest() {
    machine.program("setup", R"(
      git config --global user.name Ann && git config --global user.email ann@example.com
      git init -q -b main "$HOME/app" && cd "$HOME/app" && echo first > code && git add . && git commit -qm First
      git config --global url."$HOME/app".insteadOf https://git.test/app)");
    fakes::need(
        pelora::run(machine.patience, {.program = machine.home() / "setup", .folder = machine.home()}).succeeded());
    cloud.replace("/code-agent/repo-token",
                  fakes::answers(200, R"({"Token": "t0ken", "RepoURL": "https://git.test/app"})"));
    machine.program("path/claude", R"(echo more >> code; echo "Token: abc123def in $HOME/app"; echo Done)");
    run(relay.room());
  }

  // The events up to the one that tells the end of a run.
  std::vector<json::Value> eventsToTheEnd(std::size_t ends = 1) {
    for (std::size_t count = 1;; ++count) {
      auto events = service.events(count);
      if (events.size() < count) return events;
      if (events[count - 1]["Kind"] != "state" || --ends > 0) continue;
      events.resize(count);  // more may have come
      return events;
    }
  }
  // The first one of this command. A refused one may have been offered again meanwhile.
  json::Value acknowledgementOf(const CommandEnvelope& command) {
    for (std::size_t count = 1;; ++count) {
      auto all = service.acknowledgements(count);
      for (auto& each : all) {
        if (each["CommandID"] == command.commandID) return each;
      }
      if (all.size() < count) return {};
    }
  }
};

constexpr auto order = R"({"ProjectID":4,"Prompt":" Add it ","Harness":"cli:claude"})";

TEST_F(ProjectRunsTest, WorkInTheirOwnWorktreeAndGoOnThere) {
  service.send("project.code-agent.run", order);
  auto accepted = service.acknowledgements(1).at(0);
  EXPECT_EQ(accepted["State"], "completed") << accepted;
  EXPECT_EQ(accepted["Result"]["State"], "running");
  auto events = eventsToTheEnd();
  auto last = events.back();
  EXPECT_EQ(last["Result"]["State"], "ready_to_review") << last;
  EXPECT_EQ(last["Result"]["ChangedFileCount"], 1);
  std::string said;
  for (const auto& each : events) said += each.value("Content", "") + "\n";
  EXPECT_THAT(said, AllOf(HasSubstr("[redacted]"), HasSubstr("Done"), Not(HasSubstr("abc123def")),
                          Not(HasSubstr(machine.home().string()))));
  EXPECT_EQ(service.events(events.size() + 1).back()["Kind"], "checkpoint");

  service.send("message", R"({"Content":"More"})");
  EXPECT_EQ(service.acknowledgements(2).at(1)["Result"]["Branch"], accepted["Result"]["Branch"]);
  EXPECT_EQ(eventsToTheEnd(2).back()["Result"]["State"], "ready_to_review");

  // The phone has shown too long that it runs.
  service.send("stop", R"({"Operation":"project"})");
  EXPECT_EQ(service.acknowledgements(3).at(2)["Result"]["State"], "cancelled");
  EXPECT_EQ(eventsToTheEnd(3).back()["Result"]["State"], "ready_to_review");

  service.send("discard");
  EXPECT_EQ(service.acknowledgements(4).at(3)["Result"]["Summary"], "The isolated worktree was discarded.");
  service.send("message", R"({"Content":"More"})");
  EXPECT_EQ(service.acknowledgements(5).at(4)["State"], "rejected");
}

// "No, make it 28 days" means nothing to an agent that has forgotten what it did.
TEST_F(ProjectRunsTest, GoOnWithTheAgentsSessionOrWhatWasSaid) {
  machine.program("path/claude", R"(case "$*" in *-p*) ;; *) exit;; esac
    cat > ~/prompt; echo "$*" > ~/arguments
    case "$*" in *--resume*) [ -e ~/forgotten ] && { echo "No conversation found" >&2; exit 1; };; esac
    echo '{"type":"system","subtype":"init","session_id":"s"}'; echo "14 days as asked")");
  auto noted = [this](const std::string& what) { return fakes::need(files::read(machine.home() / what)); };
  service.send("project.code-agent.run", order);
  eventsToTheEnd();
  EXPECT_THAT(noted("prompt"), StartsWith("Add it"));
  service.send("message", R"({"Content":"No, 28 days"})");
  eventsToTheEnd(2);
  EXPECT_THAT(noted("arguments"), HasSubstr("--resume "));
  EXPECT_THAT(noted("prompt"), StartsWith("No, 28 days"));

  fakes::need(files::replace(machine.home() / "forgotten", ""));
  service.send("message", R"({"Content":"Go on"})");
  eventsToTheEnd(3);
  EXPECT_THAT(noted("arguments"), HasSubstr("--session-id "));
  EXPECT_THAT(
      noted("prompt"),
      AllOf(StartsWith("Conversation so far:\n\nUser: Add it\n\nUser: No, 28 days\n\nAssistant: 14 days as asked"),
            HasSubstr("\n\nUser: Go on\n\n")));
  agents::RunRegistry next;  // of the next process
  agents::restoreCodeAgentRuns(*bridge.config(), next);
  EXPECT_THAT(next.list().at(0).answer, HasSubstr("14 days as asked"));
}

TEST_F(ProjectRunsTest, TakeWhatComesRightBehindAStop) {
  machine.program("path/claude", "case \"$*\" in *-p*) touch ~/begun; sleep 60;; esac");
  service.send("project.code-agent.run", order);
  while (!fs::exists(machine.home() / "begun") && machine.patience.sleep(1ms)) {
  }
  const std::string posting = "/remote-desktop-host/12/command/event";
  cloud.replace(posting, fakes::answers(503));
  service.send("stop", R"({"Operation":"project"})");
  auto next = service.send("message", R"({"Content":"Go on"})");
  cloud.calls(posting, cloud.calls(posting).size() + 5);
  EXPECT_EQ(service.acknowledgements().size(), 2u) << "the end of the first would pass for that of the next";
  cloud.replace(posting);
  EXPECT_EQ(acknowledgementOf(next)["State"], "completed");
  EXPECT_EQ(runs.registry().list().at(0).task, "Add it\n\nGo on");
  service.send("stop", R"({"Operation":"project"})");
  EXPECT_EQ(acknowledgementOf(service.send("discard"))["Result"]["Summary"], "The isolated worktree was discarded.");
}

TEST_F(ProjectRunsTest, AreStoppedFromElsewhereAndOneAtATime) {
  machine.program("path/claude", "case \"$*\" in *-p*) echo more >> code; sleep 60;; esac");
  EXPECT_EQ(acknowledgementOf(service.send("project.code-agent.run", order))["State"], "completed");
  EXPECT_EQ(acknowledgementOf(service.send("project.code-agent.run", order, 6))["State"], "rejected");
  EXPECT_EQ(acknowledgementOf(service.send("message", R"({"Content":"More"})"))["State"], "rejected");
  auto stopped = acknowledgementOf(service.send("stop", R"({"Operation":"project"})"));
  EXPECT_EQ(stopped["Result"]["Summary"], "Project Code Agent cancellation requested");
  auto events = eventsToTheEnd();
  EXPECT_EQ(events.back()["Result"]["State"], "cancelled");
  EXPECT_THAT(events.front().value("Content", ""), HasSubstr("still at work")) << "why the message was refused";
}

// The pairing of a stolen phone is revoked, and the machine paired anew at once.
TEST_F(ProjectRunsTest, EndWithTheirPairing) {
  machine.program("path/claude", "case \"$*\" in *-p*) echo more >> code; sleep 60;; esac");
  service.send("project.code-agent.run", order);
  auto run = runs.registry().get(service.acknowledgements(1).at(0)["Result"]["BridgeRunID"].get<std::string>());
  service.forgetOnce();
  service.heartbeats(service.heartbeats().size() + 2);
  EXPECT_TRUE(run->record().running() && !run->isStopping()) << "one list may be a mistake";
  cloud.replace("/remote-desktop-host/13/", fakes::answers(200, "{}"));
  service.setID(13);
  EXPECT_TRUE(run->awaitEnd(machine.patience));
  EXPECT_EQ(run->record().state, agents::RunState::stopped);
}

// Just then the service has no ear for this machine.
TEST_F(ProjectRunsTest, TellTheirEndWhenTheyWereSwitchedOff) {
  machine.program("path/claude", "case \"$*\" in *-p*) echo more >> code; sleep 60;; esac");
  service.send("project.code-agent.run", order);
  auto run = runs.registry().get(service.acknowledgements(1).at(0)["Result"]["BridgeRunID"].get<std::string>());
  const std::string posting = "/remote-desktop-host/12/command/event";
  cloud.replace(posting, fakes::answers(409, R"({"error":"This desktop is not available for remote commands"})"));
  auto switchAccess = [&](const std::string& to) {
    fakes::call(relay.room(), "POST", "/remote-host/access", R"({"enabled":)" + to + "}",
                {{"Authorization", "Bearer access-token"}}, machine.patience);
  };
  switchAccess("false");
  EXPECT_TRUE(run->awaitEnd(machine.patience));
  cloud.calls(posting, cloud.calls(posting).size() + 1);
  switchAccess("true");
  cloud.replace(posting);
  EXPECT_EQ(eventsToTheEnd().back()["Result"]["State"], "cancelled");
}

// The service is away, and the user quits Pelora.
TEST_F(ProjectRunsTest, LeaveTheirLastWordsToTheNextProcess) {
  const std::string posting = "/remote-desktop-host/12/command/event";
  cloud.replace(posting, fakes::answers(503));
  service.send("project.code-agent.run", order);
  auto run = runs.registry().get(service.acknowledgements(1).at(0)["Result"]["BridgeRunID"].get<std::string>());
  EXPECT_TRUE(run->awaitEnd(machine.patience));
  cloud.calls(posting, 1);
  bridge.tasks().stop();
  cloud.replace(posting);
  auto left = fakes::need(AcceptedCommands(bridge.database()).unreported({}, accountOf(*bridge.config())));
  ASSERT_EQ(left.size(), 1u);
  EXPECT_TRUE(tellRunEnd(machine.patience, host, left[0], {.state = "cancelled", .summary = "The end"}));
  std::string said;
  for (const auto& event : service.events()) said += event["Content"].get<std::string>() + "\n";
  EXPECT_THAT(said, AllOf(HasSubstr("\nDone\n"), EndsWith("\nThe end\n"))) << "without a checkpoint";
}

TEST(RunResults, TellWhetherSomebodyHasStoppedIt) {
  const auto since = Time::now();
  struct Case {
    agents::RunState state;
    Time startedAt;
    std::string told;
  } const cases[] = {
      {agents::RunState::done, since, "ready_to_review"},
      {agents::RunState::error, since, "failed_recoverable"},
      {agents::RunState::stopped, since + 1s, "cancelled"},
      {agents::RunState::stopped, since - 1s, "failed_recoverable"},  // with the process before
  };
  for (const auto& [state, startedAt, told] : cases) {
    agents::RunRecord run{.state = state};
    run.startedAt = startedAt;
    run.finishedAt = since + 2s;  // when what it had done was collected
    EXPECT_EQ(resultOf(&run, "run-1", since).state, told) << nameOf(state);
  }
}

TEST_F(ProjectRunsTest, AreRefusedForWhatNobodyOffers) {
  for (auto harness : {"cli:cursor", "harness:ollama", "harness:local-llama"}) {
    service.send("project.code-agent.run",
                 fmt::format(R"({{"ProjectID":4,"Prompt":"a","Harness":"{}","Model":"a.b"}})", harness));
  }
  for (const auto& each : service.acknowledgements(3)) EXPECT_EQ(each["State"], "rejected");
  cloud.replace("/code-agent/repo-token", fakes::answers(200, R"({"Token": "t0ken", "RepoURL": "file:///home"})"));
  service.send("project.code-agent.run", order);
  EXPECT_EQ(service.acknowledgements(4).at(3)["State"], "rejected");
  EXPECT_TRUE(runs.registry().list().empty());
}

// Its record has only the name of the model.
TEST_F(ProjectRunsTest, GoOnWithTheUsersOwnServerAfterARestart) {
  fakes::need(bridge.configuration().update([](Config& config) {
    config.remoteLocalAdapters = {{R"({"id":"mine","kind":"ollama","base_url":"http://127.0.0.1:9","model":"qwen"})"}};
  }));
  agents::RunRecord earlier{
      .id = "run-7", .cli = "opencode", .state = agents::RunState::done, .worktreeDir = machine.home()};
  earlier.model = "qwen";
  earlier.remoteSessionID = 5;
  earlier.account = accountOf(*bridge.config());
  runs.registry().put(std::make_shared<agents::AgentRun>(earlier));
  AcceptedCommands accepted{bridge.database()};
  Capabilities capabilities{launcher, adapters, codexModels};
  ProjectRuns projects{host, launcher, runs, capabilities, accepted};
  auto work = fakes::need(projects.continueRemoteProjectCodeAgent(
      machine.patience, {.account = earlier.account, .commandID = 1, .sessionID = 5}, "More"));
  auto next = runs.registry().get(work.accepted.bridgeRunID);
  EXPECT_EQ(next->credentials()->service.baseURL, "http://127.0.0.1:9/v1");
  work.takeBack();
}

}  // namespace
}  // namespace pelora::remote
