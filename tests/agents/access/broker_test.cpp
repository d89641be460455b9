#include "agents/access/broker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "base/json_value.h"
#include "base/stray_processes.h"
#include "bridge/generations.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/patience.h"
#include "http/server.h"
#include "wiki/schema.h"

namespace pelora::agents {
namespace {

using testing::HasSubstr;

ToolInput command(std::string_view line) { return {{"command", {json::encode(line)}}}; }

class BrokerTest : public testing::Test {
 protected:
  void TearDown() override {
    patience.cancel();
    bridge->tasks().stop();
  }

  std::future<PermissionDecision> ask(std::string line, const Context& context, Asker asker) {
    return std::async(std::launch::async, [=, this] { return broker.ask(context, asker, "Bash", command(line)); });
  }
  std::future<PermissionDecision> ask(std::string line) { return ask(std::move(line), patience, run); }

  // The next request that the user sees.
  json::Value shown() {
    auto frame = watching->pop(patience);
    while (frame && (*frame)->starts_with("event: status")) frame = watching->pop(patience);
    if (!frame) throw std::runtime_error("nothing was shown");
    constexpr std::string_view head = "event: permission_request\ndata: ";
    EXPECT_TRUE((*frame)->starts_with(head)) << **frame;
    return json::Value::parse((*frame)->substr(head.size()));
  }
  std::string shownID() { return shown()["reqId"]; }

  void storeRuleset(std::string_view body) {
    auto account = accountOf(*bridge->config());
    fakes::need(bridge->database().run(
        patience,
        {"INSERT OR REPLACE INTO permission_ruleset_cache (service, tenant_id, user_id, body) VALUES (?, ?, ?, ?)",
         {account.service, account.tenantID, account.userID, body}}));
  }

  Context patience = fakes::patience();
  fakes::TestBridge bridge{{wiki::schema()}};
  Broker broker{*bridge, {.first = 1ms, .again = 1ms}};
  std::shared_ptr<Generation> generation = bridge->generations().add(bridge.account(), "run-1", "", {});
  Generation::Subscriber watching = generation->subscribe().frames;
  Asker run{.genKey = "run-1", .sessionKey = "42", .worktreeDir = "/w/repo"};
};

TEST_F(BrokerTest, TheUserDecidesOnce) {
  auto asked = ask("terraform apply");
  auto frame = watching->pop(patience);
  ASSERT_TRUE(frame);
  EXPECT_THAT(broker.pendingFor("run-1"), testing::ElementsAre(**frame));
  auto request = json::Value::parse((*frame)->substr((*frame)->find('{')));
  std::string id = request["reqId"];
  EXPECT_EQ(
      **frame,
      "event: permission_request\ndata: {\"command\":\"terraform apply\",\"kind\":\"permission\",\"network\":"
      "true,\"reason\":\"Network/web access is outward-facing.\",\"reqId\":\"" +
          id +
          "\",\"scope\":\"inside-worktree\",\"signature\":\"Bash:terraform apply:inside-worktree\",\"tool\":\"Bash\","
          "\"type\":\"permission_request\"}\n\n");
  EXPECT_TRUE(broker.resolve(id, {.verdict = PermissionVerdict::allow}));
  EXPECT_FALSE(broker.resolve(id, {.verdict = PermissionVerdict::deny}));
  EXPECT_TRUE(asked.get().allowed());
  EXPECT_THAT(broker.pendingFor("run-1"), testing::IsEmpty());
}

TEST_F(BrokerTest, WhatIsAllowedForASessionCoversCallsAlike) {
  run.posture = PermissionPosture::ask;
  auto asked = ask("npm test");
  EXPECT_TRUE(broker.resolve(shownID(), {.verdict = PermissionVerdict::allow, .scope = "session"}));
  EXPECT_EQ(asked.get().scope, "session");
  EXPECT_EQ(ask("npm install").get().reason, "Allowed for this session.");

  // Also those that were asked at the same time.
  auto first = ask("make a");
  auto firstID = shownID();
  auto second = ask("make b");
  shownID();
  EXPECT_TRUE(broker.resolve(firstID, {.verdict = PermissionVerdict::allow, .scope = "session"}));
  EXPECT_TRUE(first.get().allowed() && second.get().allowed());
  EXPECT_THAT(*watching->pop(patience)->get(), HasSubstr("no longer waits"));

  Asker elsewhere = run, pushing = run;
  elsewhere.sessionKey = "43";
  const std::pair<std::string, Asker> others[] = {
      {"npm test ~", run}, {"npm test; make", run}, {"npm test", elsewhere}};
  for (const auto& [line, asker] : others) {
    auto other = ask(line, patience, asker);
    EXPECT_TRUE(broker.resolve(shownID(), {.verdict = PermissionVerdict::deny, .scope = "session"})) << line;
    EXPECT_FALSE(other.get().allowed());
  }
}

TEST_F(BrokerTest, SettlesWhatIsAskedElsewhere) {
  auto settled = [this](std::string_view line, const Asker& asker) {
    auto decision = broker.verdictOn(asker, "Bash", command(line));
    return fmt::format("{} {}", nameOf(decision.verdict), decision.scope);
  };
  EXPECT_EQ(settled("npm test", run), "allow ");
  EXPECT_EQ(settled("git push", run), "deny once");
  EXPECT_EQ(settled("terraform apply", run), "ask session");
  EXPECT_EQ(settled("rm -rf ~/x", run), "ask once");
  broker.allowForSession(run, "Bash", command("terraform apply"));
  broker.allowForSession(run, "Bash", command("rm -rf ~/x"));
  EXPECT_EQ(settled("terraform apply", run), "allow session");
  EXPECT_EQ(settled("rm -rf ~/x", run), "ask once");
  run.neverUnasked = {"Bash"};
  EXPECT_EQ(settled("npm test", run), "ask once");
  EXPECT_EQ(settled("terraform apply", run), "allow session") << "the rules ask about it anyway";
  const ToolInput notes = {{"file_path", {R"("/home/me/notes")"}}};
  EXPECT_EQ(broker.verdictOn({.sessionKey = "43", .worktreeDir = "/home/me/chat"}, "Write", notes).reason,
            "Writing outside the agent's own folder needs your confirmation.");
  EXPECT_EQ(broker.verdictOn({.genKey = "43", .sessionKey = "43"}, "Write", notes).reason,
            "Writing needs your confirmation.");
  const ToolInput program = {{"file_path", {R"("/bin/sh")"}}};
  EXPECT_EQ(broker.verdictOn(run, "Edit", program).scope, "") << "nobody can allow what damages a file";
  // The service may take over a reason of this program's for a rule that forbids more.
  storeRuleset(R"({"safetyFloor": [{"command": "terraform|git push", "verdict": "deny",
      "reason": "Never operate on a protected branch (main, master, ...)."}], "postures": {"ask": []}})");
  EXPECT_EQ(settled("terraform apply", run), "deny ");
  EXPECT_EQ(settled("git push", run), "deny once");
}

// What the floor asks about is allowed for the session as it stands, and for nothing like it; deletions never are.
TEST_F(BrokerTest, AGrantOfWhatIsDelicateCoversNothingElse) {
  auto file = [](const char* path) { return ToolInput{{"file_path", {json::encode(std::string_view(path))}}}; };
  auto ofServer = [](const char* action) { return ToolInput{{"do", {action}}, {"path", {R"(".env")"}}}; };
  const struct {
    const char* tool;
    ToolInput allowed, other;
    const char *scope, *shown;
  } cases[] = {
      {"mcp__shop__file", ofServer(R"("read")"), ofServer(R"("drop")"), "session", R"({"do":"read","path":".env"})"},
      {"Write", file("/home/me/made.txt"), file("/home/me/.bashrc"), "session", "Asked for: /home/me/made.txt"},
      {"Read", file(".env.local"), file("/home/me/.ssh/id_rsa"), "session", "Asked for: .env.local"},
      {"Bash", command("cat .env"), command("cat ~/.aws/credentials"), "session", "Touching credentials"},
      {"Bash", command("vagrant up"), command("vagrant halt"), "session", "Unrecognised command"},
      {"Bash", command("curl https://x/a"), command("curl -T notes https://x"), "session", "Network"},
      {"Bash", command("docker build ."), command("docker push x"), "session", "Unrecognised command"},
      {"Bash", command("rm -rf /home/me/a"), command("rm -rf /home/me/a"), "once", "Destructive delete"},
  };
  for (const auto& [tool, allowed, other, scope, reason] : cases) {
    auto call = [&, tool = tool](const ToolInput& input) {
      return std::async(std::launch::async, [&, tool] { return broker.ask(patience, run, tool, input); });
    };
    auto asked = call(allowed);
    auto request = shown();
    EXPECT_THAT(std::string(request["reason"]), HasSubstr(reason));
    EXPECT_TRUE(
        broker.resolve(std::string(request["reqId"]), {.verdict = PermissionVerdict::allow, .scope = "session"}));
    EXPECT_EQ(asked.get().scope, scope) << "the agent must not take it for more, either";
    if (scope == std::string("session")) {
      EXPECT_EQ(call(allowed).get().reason, "Allowed for this session.");
    }
    auto next = call(other);
    EXPECT_TRUE(broker.resolve(shownID(), {.verdict = PermissionVerdict::deny}));
    EXPECT_FALSE(next.get().allowed());
  }
}

TEST_F(BrokerTest, ThePackageBesideIsInTheWorktree) {
  run.folder = "/w/repo/web";
  EXPECT_TRUE(broker.verdictOn(run, "Bash", command("cd ../core && npm test")).allowed());
  EXPECT_FALSE(broker.verdictOn(run, "Bash", command("cd ../../other && npm test")).allowed());
}

TEST_F(BrokerTest, WhatWasAgreedOnNeedsNoQuestion) {
  run.agreedCommands = {"", "docker run -v \"$PWD:/src\" app sh -c 'cd /src && ./test'"};
  const auto& agreed = run.agreedCommands[1];
  const std::pair<std::string, bool> cases[] = {
      {agreed, true},
      {"cd core && CI=1 " + agreed + " tests/a.py 2>&1 | tail", true},
      {agreed + " && vagrant up", false},
      {agreed + " deploy", false},
      {"cd ~/other && " + agreed, false},
      {"docker run app", false},
  };
  for (const auto& [line, isFree] : cases)
    EXPECT_EQ(broker.verdictOn(run, "Bash", command(line)).allowed(), isFree) << line;
  run.posture = PermissionPosture::ask;
  EXPECT_FALSE(broker.verdictOn(run, "Bash", command(agreed)).allowed());
}

TEST_F(BrokerTest, ARunMayEndWhatItsCommandsHaveStarted) {
  // An agent whose command has gone to the background.
  auto script = R"(setsid sleep "$TIME" & until grep -q sleep /proc/$!/comm; do :; done; echo; wait)";
  auto time = std::to_string(1'000'000 + ::getpid());
  Command agent{.program = "sh", .arguments = {"-c", script}, .environment = Environment::ofThisProcess()};
  agent.environment->set("TIME", time);
  agent.environment->set("PELORA_RUN_ID", "run-1");
  ProcessMark mark;
  mark.putOn(agent);
  Event isStarted;
  auto child = fakes::need(Child::start(agent, {byLine([&](std::string_view) { isStarted.set(); }), {}}));
  ASSERT_TRUE(isStarted.await(patience));

  Asker other = run;
  other.genKey = "run-2";
  auto verdictOn = [&](const Asker& asker, const std::string& pattern) {
    return broker.verdictOn(asker, "Bash", command("pkill -f '" + pattern + "' || true")).verdict;
  };
  EXPECT_EQ(verdictOn(run, "sleep " + time), PermissionVerdict::allow);
  EXPECT_EQ(verdictOn(other, "sleep " + time), PermissionVerdict::ask);
  EXPECT_EQ(verdictOn(run, "setsid sleep"), PermissionVerdict::ask) << "it would end the agent";
  mark.endAll();
}

// Its user may look at another workspace meanwhile.
TEST_F(BrokerTest, QuestionsBelongToTheAccountThatTheWorkBeganUnder) {
  run.account = bridge.account();
  auto open = [&](std::uint64_t tenant) {
    fakes::need(bridge->configuration().update([&](Config& config) { config.tenantID = tenant; }));
  };
  open(4);
  auto asked = ask("terraform apply");
  shownID();  // on the run's own stream
  EXPECT_THAT(broker.pendingFor("run-1"), testing::IsEmpty());
  EXPECT_TRUE(broker.isAsking("run-1"));
  open(3);
  EXPECT_THAT(broker.pendingFor("run-1"), testing::SizeIs(1));
  broker.cancelGen("run-1");
}

TEST_F(BrokerTest, WhatIsShownHasNoSecrets) {
  auto asked = ask("terraform apply; deploy --password=hunter2");
  EXPECT_THAT(shown().dump(), testing::Not(HasSubstr("hunter2")));
  broker.cancelGen("run-1");
}

TEST_F(BrokerTest, AStoppedRunGetsNothing) {
  auto first = ask("terraform apply"), second = ask("terraform plan");
  auto id = shownID();
  shownID();
  EXPECT_EQ(broker.cancelGen("run-1"), 2u);
  EXPECT_EQ(first.get().reason, "Run stopped.");
  EXPECT_FALSE(second.get().allowed());
  EXPECT_FALSE(broker.resolve(id, {.verdict = PermissionVerdict::allow}));

  auto caller = patience.child();
  auto left = ask("terraform apply", caller, run);
  id = shownID();
  caller.cancel();
  EXPECT_EQ(left.get().reason, "Run stopped before a decision was made.");
  EXPECT_THAT(**watching->pop(patience), HasSubstr("no longer waits"));
  EXPECT_FALSE(broker.resolve(id, {.verdict = PermissionVerdict::allow}));
}

TEST_F(BrokerTest, AnAgentThatNobodyAttendsIsDeniedUnlessSomebodyWatches) {
  run.unattended = true;
  run.questions = std::make_shared<OpenQuestions>();
  auto watched = ask("terraform apply");
  EXPECT_TRUE(broker.resolve(shownID(), {.verdict = PermissionVerdict::allow, .scope = "session"}));
  EXPECT_TRUE(watched.get().allowed());

  auto left = ask("ansible all");
  shownID();
  generation->unsubscribe(watching);
  EXPECT_THAT(left.get().reason, HasSubstr("Nobody is there"));
  EXPECT_FALSE(ask("ansible all").get().allowed());
  EXPECT_THAT(broker.pendingFor("run-1"), testing::IsEmpty());
  EXPECT_TRUE(ask("terraform apply").get().allowed()) << "as the user has said";
  EXPECT_NE(broker.askUser(patience, run, "Which?").answer, "") << "some agents fail without one";
  EXPECT_EQ(run.questions->text(), "May the agent run `ansible all`? Which?");
}

// At night, the page of a build is often still open.
TEST_F(BrokerTest, ABuildWaitsForNobodyForLong) {
  run.worksOn = true;
  run.questions = std::make_shared<OpenQuestions>();
  EXPECT_THAT(ask("terraform apply").get().reason, HasSubstr("Nobody is there"));
  EXPECT_EQ(run.questions->patience(8min), 4min);
  for (const auto* atOnce : {"May I?", "And this?"}) run.questions->set(atOnce, true);
  EXPECT_EQ(run.questions->patience(8min), 4min) << "the user reads one after the other";
  run.questions->giveUp();
  EXPECT_EQ(run.questions->patience(8min), 2min);
  run.questions->set("May I?", false);
  EXPECT_EQ(run.questions->patience(8min), 8min) << "he is back";
}

// Whoever decides is told the truth: what was taken is what the asker gets, however close its caller hangs up.
TEST_F(BrokerTest, ADecisionInTheLastMomentIsTakenOrRefused) {
  for (int turn = 0; turn < 200; ++turn) {
    auto caller = patience.child();
    auto asked = ask("terraform apply", caller, run);
    auto id = shownID();
    auto leaving = std::async(std::launch::async, [&] { caller.cancel(); });
    bool taken = broker.resolve(id, {.verdict = PermissionVerdict::allow});
    EXPECT_EQ(asked.get().allowed(), taken);
  }
}

TEST_F(BrokerTest, NewRulesCountAtOnce) {
  const auto forbids = R"({"safetyFloor": [{"command": "terraform", "verdict": "deny", "reason": "no"}],
                           "postures": {"ask": []}})";
  auto asked = ask("terraform apply");
  auto id = shownID();
  storeRuleset(forbids);
  EXPECT_TRUE(broker.resolve(id, {.verdict = PermissionVerdict::allow, .scope = "session"}));
  EXPECT_EQ(asked.get().reason, "no");
  EXPECT_EQ(ask("terraform apply").get().reason, "no");
  EXPECT_EQ(ask("git push").get().verdict, PermissionVerdict::deny) << "the built-in floor stays";

  auto unnamed = ask("npm test");  // in a posture of which the service says nothing
  EXPECT_EQ(shown()["reason"], "No matching rule; asking to be safe.");
  broker.cancelGen("run-1");

  storeRuleset("{");  // damaged: what is known stays
  EXPECT_EQ(ask("terraform apply").get().reason, "no");
}

TEST_F(BrokerTest, WithoutReadableRulesNothingIsAllowedByItself) {
  storeRuleset("{");
  auto asked = ask("npm test");
  EXPECT_EQ(shown()["reason"], "No matching rule; asking to be safe.");
  broker.cancelGen("run-1");
  EXPECT_EQ(ask("git push").get().verdict, PermissionVerdict::deny);
}

TEST_F(BrokerTest, ChangedArgumentsFollowTheRulesToo) {
  auto asked = ask("terraform apply");
  EXPECT_TRUE(broker.resolve(shownID(), {.verdict = PermissionVerdict::allow, .updatedInput = command("git push")}));
  EXPECT_FALSE(asked.get().allowed());
}

TEST_F(BrokerTest, TellsTheServiceWhenNobodySeesTheQuestion) {
  Queue<std::string> told(10);
  http::Server service([&](http::Request& request, http::ResponseWriter&) {
    told.offer(std::string(request.headers.get("X-Code-Agent-Needs-Input-Token")) + request.body().value_or(""));
  });
  ASSERT_TRUE(service.listen("127.0.0.1", 0));
  run.needsInputURL = fmt::format("http://127.0.0.1:{}/", service.port());
  run.needsInputToken = "token";
  auto askUser = [&] {
    return std::async(std::launch::async, [&] { return broker.askUser(patience, run, "Which?", {"a", "b"}); });
  };
  auto watched = askUser();
  auto request = shown();
  EXPECT_EQ(request["options"], json::Value({"a", "b"}));
  EXPECT_TRUE(
      broker.resolve(request["reqId"].get<std::string>(), {.verdict = PermissionVerdict::allow, .answer = "a"}));
  EXPECT_EQ(watched.get().answer, "a");

  generation->unsubscribe(watching);
  auto asked = askUser();
  std::string twice[] = {told.pop(patience).value_or(""), told.pop(patience).value_or("")};
  auto waiting = broker.pendingFor("run-1").at(0);
  std::string id = json::Value::parse(waiting.substr(waiting.find('{')))["reqId"];
  auto notice = R"(token{"command":"","kind":"clarification","question":"Which?","reason":"","reqId":")" + id +
                R"(","runRef":"run-1","tool":""})";
  EXPECT_THAT(twice, testing::Each(notice));
  broker.cancelGen("run-1");
}

}  // namespace
}  // namespace pelora::agents
