#include "agents/adapters/claude/claude_adapter.h"

#include <thread>

#include "agents/access/agent_facts.h"
#include "agents/adapters/claude/claude_words.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/scripted_agent.h"
#include "ruled_approvals.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora::agents {
namespace {

using fakes::patience;

// Steps of a scripted helper.
using Steps = std::vector<std::string>;

std::string await(std::string_view op) { return fmt::format(R"({{"await": "{}"}})", op); }

std::string answer(std::string_view members) {
  return fmt::format(R"({{"say": {{"type": "response", "id": "$/id", {}}}}})", members);
}

std::string tell(std::string_view event) {
  constexpr auto line = R"({{"say": {{"type": "event", "segmentId": "$/segmentId", "event": {}}}}})";
  return fmt::format(line, text::onOneLine(event));
}

std::string describe(std::string_view info) {
  constexpr auto line =
      R"({{"standing": "describe", "say": {{"type": "response", "id": "$/id", "ok": true, "info": {}}}}})";
  return fmt::format(line, text::onOneLine(info));
}

const std::string ready = describe(R"({"version": "2.1", "protocolVersion": "1", "health": "ready"})");
const std::string begin = answer(R"("ok": true, "nativeSessionRef": "s")");
const std::string complete = tell(R"({"type": "status", "status": " Completed "})");
const std::string stop = R"({"standing": "stop", "say": {"type": "response", "id": "$/id", "ok": true}})";

class ClaudeAdapterTest : public testing::Test {
 protected:
  void follow(const Steps& steps) {
    helper.emplace(text::join(steps, "\n"));
    ClaudeOptions options{{.workingDirectory = "/home/ann"}, helper->command()};
    options.instance = {.id = "claude-desktop",
                        .provider = "anthropic",
                        .label = "Claude",
                        .runnerID = "runner",
                        .location = "desktop",
                        .capabilities = factsOf("claude").capabilities,
                        .health = {.state = "unavailable", .checkedAt = Time::now()}};
    options.tools = [this](auto&, auto&) -> Result<TurnTools> {
      auto release = [this](int*) { toolsReleased = true; };
      return TurnTools{{"bridge"}, std::shared_ptr<int>(nullptr, release)};
    };
    options.approvals = std::make_shared<RuledApprovals>();
    adapter = fakes::need(ClaudeAdapter::start(std::move(options)));
  }

  std::shared_ptr<runtime::EventQueue> start() {
    auto session = fakes::need(adapter->start(patience(), request));
    turn = session.turn;
    return session.events;
  }

  static std::vector<std::string> rest(runtime::EventQueue& events) {
    std::vector<std::string> told;
    while (auto event = events.pop(patience())) told.push_back(event->kind + " " + json::encode(event->data));
    return told;
  }

  std::optional<fakes::ScriptedAgent> helper;
  std::atomic<bool> toolsReleased = false;
  std::shared_ptr<ClaudeAdapter> adapter;
  std::shared_ptr<runtime::RunningTurn> turn;
  runtime::ExecutionRequest request{.requestID = "r",
                                    .tenantID = 1,
                                    .userID = 1,
                                    .logicalConversationID = "talk",
                                    .segmentID = "seg",
                                    .providerInstanceID = "claude-desktop",
                                    .runnerID = "runner",
                                    .workingDirectory = "/home/ann/app",
                                    .profile = "coding",
                                    .permissionPosture = "ask",
                                    .input = "Go"};
};

TEST_F(ClaudeAdapterTest, DescribesItselfAsTheHelperSays) {
  follow({describe(R"({"version": "2.1", "protocolVersion": "1", "models": [
      {"id": " opus ", "reasoningEfforts": ["low", "not one"]}, {"id": "/home/ann/model"}, {"id": "C:\\model"}]})")});
  auto instance = fakes::need(adapter->describe(patience()));
  EXPECT_EQ(instance.health.state, "ready");
  ASSERT_EQ(instance.models.size(), 1u);
  EXPECT_EQ(instance.models[0].label, "opus");
  EXPECT_THAT(instance.models[0].reasoningEfforts, ElementsAre("low"));

  struct Case {
    std::string info, state, message;
  };
  const Case cases[] = {
      {R"({"protocolVersion": "2", "health": "ready"})", "degraded", "Claude helper protocol is incompatible"},
      {R"({"protocolVersion": "2", "health": "Updating"})", "updating", "Claude is updating"},
      {R"("no description")", "unavailable", "Claude is unavailable"},
  };
  for (const auto& [info, state, message] : cases) {
    follow({describe(info)});
    instance = fakes::need(adapter->describe(patience()));
    EXPECT_EQ(instance.health.state + ": " + instance.health.message, state + ": " + message);
    EXPECT_FALSE(adapter->start(patience(), request));
  }
}

TEST_F(ClaudeAdapterTest, IsToldWithEachMessageWhatStillHolds) {
  request.knownInstructions = "Be brief. ";
  request.instructions = "Be kind.";
  follow({ready, await("start"), begin, tell(R"({"type": "text.delta", "text": "$/instructions"})"), complete});
  EXPECT_THAT(rest(*start()), testing::Contains(HasSubstr("Be brief. Be kind.")));
}

TEST_F(ClaudeAdapterTest, TellsWhatClaudeDoes) {
  const std::pair<std::string, std::string> cases[] = {
      {R"({"type": "text.delta", "text": "in /home/ann/app/a "})", R"(message.delta {"text":"in a "})"},
      {R"({"type": "progress", "summary": "in /home/ann/app/a"})", R"(progress.updated {"summary":"in local path"})"},
      {R"({"type": "tool.started", "tool": {"id": "1", "name": "Bash", "status": "running", "command": "make"}})",
       R"(tool.started {"tool":{"callId":"1","name":"Bash","summary":"running","command":"make"}})"},
      {R"({"type": "tool.failed", "tool": {"id": "1", "name": "Bash", "status": "odd"}})",
       R"(tool.failed {"tool":{"callId":"1","name":"Bash","result":"failed"}})"},
      {R"({"type": "usage", "usage": {"inputTokens": 1, "outputTokens": 2, "cachedTokens": 9,
                                      "cacheSplit": {"readTokens": 4, "writeTokens": 4}}})",
       R"(usage.updated {"usage":{"inputTokens":1,"outputTokens":2,"cachedTokens":9,"costMicros":0,"currency":"USD",)"
       R"("contextInputTokens":12,"contextCachedTokens":9,"contextMaxTokens":0}})"},
      {R"({"type": "question.requested", "question": {"requestId": "q", "prompt": "", "options": ["A", " ", "C"]}})",
       R"(question.requested {"question":{"requestId":"q","prompt":"Claude needs more information.","options":)"
       R"([{"id":"option-1","label":"A"},{"id":"option-3","label":"C"}],"answer":""}})"},
      {R"({"type": "permission.requested", "permission": {"requestId": "q"}})",
       R"(error {"message":"Claude interaction request conflicted","code":"interaction_conflict"})"},
      {R"({"type": "message.completed", "structured": {"password": "/home/ann/app/a", "say": "token='a1b2c3'"}})",
       R"(message.completed {"text":"{\"password\":\"a\",\"say\":\"token='[redacted]'\"}"})"},
      {R"({"type": "error", "code": "Overloaded"})",
       R"(error {"message":"Claude is temporarily overloaded","code":"overloaded"})"},
  };
  Steps steps = {ready, await("start"), begin};
  std::vector<std::string> expected = {R"(status.changed {"status":"running"})"};
  for (const auto& [event, told] : cases) {
    steps.push_back(tell(event));
    expected.push_back(told);
  }
  expected.push_back(R"(status.changed {"status":"failed"})");
  follow(steps);
  EXPECT_EQ(rest(*start()), expected);
}

TEST(ClaudeWords, TellWhyATurnFailed) {
  EXPECT_EQ(claude::providerError("rate_limit", "You've hit your session limit"), "You've hit your session limit");
  EXPECT_EQ(claude::providerError("rate_limit", ""), "Claude is temporarily rate limited");
  EXPECT_EQ(claude::providerError("authentication_failed", "Please run /login"), "Claude authentication is required");
}

TEST_F(ClaudeAdapterTest, LeavesAnAnswerForAProgramAsItIs) {
  const std::string answer = R"({"at":"/home/ann/app/a","say":"token: x"})";
  follow({ready, await("start"), begin, tell(R"({"type": "message.completed", "structured": )" + answer + "}"),
          tell(R"({"type": "message.completed", "text": "token: x"})"), complete});
  request.profile = "structured";
  auto events = start();
  events->pop(patience());
  EXPECT_EQ(events->pop(patience())->data.text, answer);
  EXPECT_EQ(events->pop(patience())->data.text, "token: x");
}

TEST_F(ClaudeAdapterTest, TakesTheUsersWordToClaude) {
  follow({ready, stop, await("start"), begin,
          tell(R"({"type": "permission.requested", "permission": {"requestId": "p", "action": "Bash"}})"),
          await("permission.resolve"), answer(R"("ok": false)"), await("permission.resolve"), answer(R"("ok": true)")});
  auto events = start();
  while (events->pop(patience())->kind != "approval.requested") {
  }
  auto resolve = [&](const std::string& id, const std::string& decision) {
    auto resolved = turn->resolveApproval(patience(), {id, decision, "always"});
    return resolved ? "" : resolved.error().text();
  };
  EXPECT_EQ(resolve("other", "allow"), "Claude interaction request is not pending");
  EXPECT_EQ(resolve("p", "maybe"), "Claude approval decision is unsupported");
  EXPECT_EQ(resolve("p", "Approved"), "Claude request failed");
  EXPECT_EQ(resolve("p", "Approved"), "");
  EXPECT_EQ(resolve("p", "Approved"), "Claude interaction request is not pending");
  EXPECT_EQ(helper->heard().back()["decision"], "allow");
  EXPECT_EQ(helper->heard().back()["scope"], "once");
  EXPECT_EQ(events->pop(patience())->data.approval->decision, "Approved");
}

TEST_F(ClaudeAdapterTest, TakesAChosenEffortBeforeTheHelperHasToldItsModels) {
  follow({ready, await("start"), begin, complete});
  request.modelID = "opus";
  request.reasoningEffort = "high";
  rest(*start());
  EXPECT_EQ(helper->heard().back()["reasoningEffort"], "high");
  EXPECT_TRUE(helper->heard().back().at("attachments").is_null()) << "told also when there are none";
}

TEST_F(ClaudeAdapterTest, TellsClaudeTheOptionThatTheUserHasChosen) {
  follow({ready, stop, await("start"), begin,
          tell(R"({"type": "question.requested", "question": {"requestId": "q", "options": ["A", "In /srv/b"]}})"),
          await("question.resolve"), answer(R"("ok": true)")});
  auto events = start();
  while (events->pop(patience())->kind != "question.requested") {
  }
  ASSERT_TRUE(turn->resolveQuestion(patience(), {"q", "option-2"}));
  EXPECT_EQ(helper->heard().back()["answer"], "In /srv/b");
  EXPECT_EQ(events->pop(patience())->data.question->answer, "In /srv/b");
}

TEST_F(ClaudeAdapterTest, AsksOnlyForWhatNoRuleSettles) {
  fakes::Folder place;  // where links of the project lead
  auto folder = place.path() / "work";
  fakes::need(files::makeFolders(folder));
  fs::create_symlink(place.path(), folder / "linked");
  request.workingDirectory = folder;
  request.runID = "r1";
  const std::pair<std::string, std::string> calls[] = {
      {"Write", R"({"file_path": "a"})"},      {"Write", R"({"file_path": "linked/a"})"},
      {"Bash", R"({"command": "make"})"},      {"Bash", R"({"command": "terraform apply"})"},
      {"Bash", R"({"command": "git push"})"},  {"Read", R"({"file_path": ".env"})"},
      {"mcp__x__y", R"({"command": "make"})"},
  };
  const std::pair<std::string, std::string> cases[] = {
      {"ask", "0 1 2 3 5 6"}, {"auto-accept-edits", "1 2 3 5 6"}, {"auto", "1 3 5 6"}, {"auto-outward", "1 5"}};
  for (const auto& [posture, expected] : cases) {
    Steps steps = {ready, await("start"), begin};
    for (int id = 0; const auto& [tool, arguments] : calls) {
      constexpr auto event =
          R"({{"type": "permission.requested", "permission": {{"requestId": "{}", "action": "{}", "arguments": {}}}}})";
      steps.push_back(tell(fmt::format(event, id++, tool, arguments)));
    }
    steps.push_back(complete);
    follow(steps);
    request.permissionPosture = posture;
    std::vector<std::string> asked;
    auto events = start();
    while (auto event = events->pop(patience())) {
      if (event->data.approval) asked.push_back(event->data.approval->requestID);
    }
    EXPECT_EQ(text::join(asked, " "), expected) << posture;
  }
}

TEST_F(ClaudeAdapterTest, ASegmentIsFreeWhenItsEventsEnd) {
  follow({ready, stop, await("start"), begin, await("start"), begin, complete});
  auto events = start();
  EXPECT_EQ(adapter->start(patience(), request).error().text(), "Claude session is already active");
  ASSERT_TRUE(turn->stop(patience()));
  EXPECT_EQ(rest(*events).size(), 1u);
  EXPECT_TRUE(toolsReleased);
  EXPECT_FALSE(turn->steer(patience(), "more"));
  EXPECT_TRUE(turn->stop(patience()));
  EXPECT_EQ(rest(*start()).back(), R"(status.changed {"status":"completed"})");
}

TEST_F(ClaudeAdapterTest, TheNextTurnWaitsForOneThatIsBeingStopped) {
  follow({ready, await("start"), begin, await("stop"), R"({"pause": 100})", answer(R"("ok": true)"), await("start"),
          begin, complete});
  auto events = start();
  EXPECT_FALSE(turn->stop(Context().within(1ms)));
  EXPECT_EQ(rest(*start()).back(), R"(status.changed {"status":"completed"})");
}

TEST_F(ClaudeAdapterTest, SaysWhyATurnCantBeginOrGoOn) {
  const std::pair<std::string, std::string> cases[] = {
      {answer(R"("ok": true, "nativeSessionRef": "other")"), "Claude resumed an unexpected session"},
      {answer(R"("ok": false, "error": {"message": "OAuth expired"})"), "Claude authentication is required"},
      {R"({"exit": 1})", "Claude request failed"},
  };
  request.resumeCursor = "s";
  for (const auto& [step, error] : cases) {
    follow({ready, stop, await("resume"), step});
    EXPECT_EQ(adapter->resume(patience(), request).error().text(), error);
    EXPECT_TRUE(toolsReleased.exchange(false));
  }
  EXPECT_FALSE(adapter->usable());

  follow({ready, await("start"), begin, R"({"exit": 1})"});
  EXPECT_THAT(rest(*start()), ElementsAre(HasSubstr("running"), HasSubstr("execution failed"), HasSubstr("failed")));
}

// Otherwise claude would work unseen.
TEST_F(ClaudeAdapterTest, ATurnThatBeginsTooLateIsStopped) {
  fakes::Folder place;
  auto asked = place.path() / "asked";
  follow({ready, await("start"), fmt::format(R"({{"run": "touch \"{}\""}})", asked.string()), await("start"),
          R"({"say": {"type": "response", "id": "2", "ok": true, "nativeSessionRef": "late"}})", await("stop"),
          R"({"say": {"type": "response", "id": "3", "ok": true, "nativeSessionRef": "s"}})",
          R"({"say": {"type": "event", "segmentId": "seg#3", "event": {"type": "status", "status": "completed"}}})"});
  fakes::need(adapter->describe(patience()));
  Context caller;
  std::jthread impatient([&] {
    while (!fs::exists(asked)) fakes::need(patience().sleep(1ms));
    caller.cancel();
  });
  EXPECT_TRUE(adapter->start(caller, request).error().is(errors::cancelled));
  EXPECT_EQ(rest(*start()).size(), 2u);
}

}  // namespace
}  // namespace pelora::agents
