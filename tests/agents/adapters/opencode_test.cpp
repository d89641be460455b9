#include "agents/access/agent_facts.h"
#include "agents/adapters/opencode/opencode_adapter.h"
#include "agents/adapters/opencode/opencode_models.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/opencode_server.h"
#include "fakes/patience.h"
#include "ruled_approvals.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::agents {
namespace {

using fakes::patience;

TEST(OpencodeModels, AreNamedByTheirProvider) {
  struct Case {
    std::string page;
    std::vector<std::string> models;  // id, label and efforts
  };
  const Case cases[] = {
      {R"({"all": [{"id": "router", "models": {"k": {"id": "ai/x-1", "providerID": "router", "name": " X ",
                                                     "variants": {"low": {}, "high": {}}}}},
                   {"id": "unused", "models": {"y": {"id": "y", "providerID": "unused"}}}],
           "connected": ["router"]})",
       {"router/ai/x-1 X low,high"}},
      {R"({"providers": [{"id": "maker", "models": {"b": {}, "a": {"name": "A"}, "c": {"id": "other/c"}}}]})",
       {"maker/a A minimal,low,medium,high", "maker/b maker/b minimal,low,medium,high",
        "other/c other/c minimal,low,medium,high"}},
      {R"([{"id": "maker", "models": {"a": {"variants": {}}}}])", {"maker/a maker/a "}},
      {"Oops", {}},
  };
  for (const auto& [page, models] : cases) {
    std::vector<std::string> found;
    for (const auto& model : parseModels(page)) {
      found.push_back(model.id + " " + model.label + " " + text::join(model.reasoningEfforts, ","));
    }
    EXPECT_EQ(found, models) << page;
  }
}

TEST(OpencodeClient, TriesTheOtherPathOnlyWhenTheFirstIsUnknown) {
  fakes::OpencodeServer server;
  OpencodeClient client(server.address() + "/", "/my repo",
                        [](int status, std::string_view body) { return fmt::format("{} {}", status, body); });
  server.set("/session/a/b/permissions/p 1", 404);
  EXPECT_TRUE(client.replyPermission(patience(), "a/b", "p 1", true));
  EXPECT_EQ(server.heard(), R"(POST /session/a%2Fb/permissions/p%201 {"response":"once"})");
  EXPECT_EQ(server.heard(), R"(POST /permission/p%201/reply {"reply":"once"})");

  server.set("/question/q/reply", 500, "\"no\" ");
  EXPECT_EQ(client.replyQuestion(patience(), "q", {"Red"}).error().text(), "500 \"no\"");
  EXPECT_EQ(server.heard(), R"(POST /question/q/reply {"answer":"Red","answers":[["Red"]]})");
  EXPECT_TRUE(client.abort(patience(), "s"));
  EXPECT_EQ(server.heard(), "POST /session/s/abort");
}

class Opencode : public testing::Test {
 protected:
  static runtime::ExecutionRequest request() {
    return {.requestID = "r",
            .tenantID = 1,
            .userID = 1,
            .logicalConversationID = "talk",
            .segmentID = "seg",
            .providerInstanceID = "opencode-desktop",
            .runnerID = "desktop:1",
            .workingDirectory = "/home/ann/app",
            .profile = "chat",
            .permissionPosture = "auto",
            .input = "Do it"};
  }

  // A turn whose prompt the server has got, after the requests that `heard` keeps.
  void start(const runtime::ExecutionRequest& asked = request()) {
    turn = fakes::need(asked.resumeCursor.empty() ? adapter.start(life, asked) : adapter.resume(life, asked));
    for (heard.clear();
         !(prompt = server.heard()).starts_with("POST /session/" + turn.nativeSessionRef + "/message");) {
      heard.push_back(prompt);
    }
  }

  // The events up to this one, or all that are left: their kind and what matters of their data.
  std::vector<std::string> events(std::string_view last = {}) {
    std::vector<std::string> told;
    while (told.empty() || told.back() != last) {
      auto event = turn.events->pop(patience());
      if (!event) break;
      const auto& data = event->data;
      told.push_back(event->kind + " " + data.text + data.status + data.message + data.summary);
      if (data.code == runtime::refusedByModel) told.back() += " (refused)";
      if (data.tool) told.back() += data.tool->command + data.tool->result;
      if (data.usage) told.back() += std::to_string(data.usage->inputTokens);
      if (data.approval)
        told.back() += data.approval->requestID + " " + data.approval->command + data.approval->decision;
      if (data.question) told.back() += data.question->requestID + " " + data.question->prompt + data.question->answer;
    }
    return told;
  }

  void tellPermission(std::string_view id, std::string_view session, std::string_view command) {
    constexpr auto asked =
        R"({{"id":"{}","sessionID":"{}","permission":"bash","patterns":["{}"],"always":["deploy *"]}})";
    server.tell("permission.asked", fmt::format(asked, id, session, command));
  }

  fakes::OpencodeServer server;
  OpencodeOptions options{
      {.instance = {.id = "opencode-desktop", .provider = "opencode", .capabilities = factsOf("opencode").capabilities},
       .workingDirectory = "/managed",
       .approvals = std::make_shared<RuledApprovals>()},
      [this](auto&) { return server.address(); }};
  OpencodeAdapter adapter{options};
  Context life;
  runtime::SessionHandle turn;
  std::string prompt;
  std::vector<std::string> heard;
};

constexpr auto allDone =
    R"({"info": {"id": "m2", "tokens": {"input": 7}}, "parts": [{"type": "text", "text": "Done"}]})";

TEST_F(Opencode, TellsWhatTheAgentSaysAndDoes) {
  auto asked = request();
  asked.modelID = "router/ai/x-1";
  asked.reasoningEffort = "high";
  asked.instructions = "Be brief";
  start(asked);
  EXPECT_THAT(prompt, HasSubstr(R"({"model":{"modelID":"ai/x-1","providerID":"router"},)"
                                R"("parts":[{"text":"Be brief\n\nDo it","type":"text"}],"variant":"high"})"));
  const std::pair<const char*, const char*> told[] = {
      {"session.status", R"({"sessionID":"ses_1","status":{"type":"busy"}})"},
      {"message.part.updated", R"({"part":{"id":"t","sessionID":"ses_1","type":"reasoning"}})"},
      {"message.part.delta", R"({"sessionID":"ses_1","messageID":"m1","partID":"t","field":"text","delta":"Hm"})"},
      {"message.part.delta", R"({"sessionID":"ses_1","messageID":"m1","partID":"a","field":"text","delta":"I look"})"},
      {"message.part.delta", R"({"sessionID":"ses_other","field":"text","delta":"Not ours"})"},
      {"message.part.updated", R"({"part":{"id":"b","sessionID":"ses_1","type":"tool","tool":"bash",
                                           "state":{"status":"running","input":{"command":"ls"}}}})"},
      {"message.part.updated", R"({"part":{"id":"b","sessionID":"ses_1","type":"tool","tool":"bash",
                                           "state":{"status":"running","input":{"command":"ls"}}}})"},
      {"message.part.updated", R"({"part":{"id":"b","sessionID":"ses_1","type":"tool","tool":"bash",
                                           "state":{"status":"completed","output":"a.cpp"}}})"},
      {"message.updated", R"({"info":{"id":"m1","sessionID":"ses_1","tokens":{"input":5}}})"},
      {"message.part.delta", R"({"sessionID":"ses_1","messageID":"m2","field":"text","delta":"Done"})"},
  };
  for (auto [type, properties] : told) server.tell(type, properties);
  EXPECT_THAT(events("message.delta \n\nDone"),
              ElementsAre("status.changed running", "message.delta I look", "tool.started ls", "tool.completed a.cpp",
                          "usage.updated 5", "message.delta \n\nDone"));
  server.answerPrompt(allDone);
  EXPECT_THAT(events(),
              ElementsAre("message.completed I look\n\nDone", "usage.updated 12", "status.changed completed"));
}

// On a busy computer.
TEST_F(Opencode, TellsAlsoWhatItHearsOnlyAfterTheAnswer) {
  server.isLate = true;
  start();
  server.answerPrompt(allDone);
  EXPECT_EQ(server.heard(), "answered");
  server.tell("message.part.delta", R"({"sessionID":"ses_1","messageID":"m1","field":"text","delta":"I look"})");
  server.tell("message.part.updated", R"({"part":{"id":"b","sessionID":"ses_1","type":"tool","tool":"bash",
                                                  "state":{"status":"completed","output":"a.cpp"}}})");
  server.tellIdle("ses_1");
  EXPECT_THAT(events(), ElementsAre("status.changed running", "message.delta I look", "tool.completed a.cpp",
                                    "message.completed I look\n\nDone", "usage.updated 7", "status.changed completed"));
}

TEST_F(Opencode, AnswersAlsoWhatComesTooLateForItsAnswer) {
  server.isLate = true;
  start();
  auto say = [&](std::string_view id) {
    server.tell("message.updated", fmt::format(R"({{"info":{{"id":"{}","sessionID":"ses_1","role":"user"}}}})", id));
  };
  say("m1");
  EXPECT_TRUE(turn.turn->steer(patience(), "In red"));
  EXPECT_THAT(server.heard(), HasSubstr("prompt_async"));
  server.answerPrompt(allDone);
  EXPECT_EQ(server.heard(), "answered");
  server.tellIdle("ses_1");
  say("m3");
  server.set("/session/ses_1/message", 200, R"([{"info": {"id": "m4"}, "parts": [{"type": "text", "text": "Red"}]}])");
  server.tellIdle("ses_1");
  EXPECT_THAT(events(), ElementsAre("status.changed running", "message.completed Red", "status.changed completed"));
}

TEST_F(Opencode, CallsToolsByTheirOwnNames) {
  start();
  for (auto [name, shown] :
       {std::pair("pelora-ea42cfa1_pelora_search", "pelora_search"), std::pair("git_log", "git_log")}) {
    constexpr auto call =
        R"({{"part":{{"id":"{0}","sessionID":"ses_1","type":"tool","tool":"{0}","state":{{"status":"running"}}}}}})";
    server.tell("message.part.updated", fmt::format(call, name));
    std::optional<runtime::EventEnvelope> event;
    while ((event = turn.events->pop(patience())) && !event->data.tool) {
    }
    ASSERT_TRUE(event);
    EXPECT_EQ(event->data.tool->name, shown);
  }
}

TEST_F(Opencode, KeepsAnAnswerThatBrokeOffAndNeverTellsItAsWhole) {
  for (auto [finish, why] : {std::pair("unknown", "connection broke"), std::pair("length", "length limit")}) {
    start();
    server.answerPrompt(fmt::format(
        R"({{"info": {{"id": "m", "finish": "{}"}}, "parts": [{{"type": "text", "text": "Half"}}]}})", finish));
    EXPECT_THAT(events(), ElementsAre("status.changed running", "message.completed Half", HasSubstr(why),
                                      "status.changed failed"));
  }
}

TEST_F(Opencode, AsksTheUserAlsoForItsSubagents) {
  start();
  server.tell("session.created", R"({"info":{"sessionID":"ses_sub","parentID":"ses_1"}})");
  tellPermission("p1", "ses_sub", "deploy a");
  EXPECT_EQ(events("approval.requested p1 deploy a").size(), 2u);
  EXPECT_FALSE(turn.turn->resolveApproval(patience(), {"p1", "perhaps", ""}));
  EXPECT_FALSE(turn.turn->resolveQuestion(patience(), {"p1", "yes"}));
  server.set("/permission/p1/reply", 500);
  EXPECT_EQ(turn.turn->resolveApproval(patience(), {"p1", "deny", "once"}).error().text(),
            "OpenCode request failed (HTTP 500)");
  server.set("/permission/p1/reply", 200);
  EXPECT_TRUE(turn.turn->resolveApproval(patience(), {"p1", "deny", "once"}));
  (void)server.heard();
  // With a reason, or the agent stops in the middle of its work.
  EXPECT_THAT(server.heard(), HasSubstr(R"(/permission/p1/reply {"message":"The user)"));
  EXPECT_THAT(events("approval.resolved p1 deny"), ElementsAre("approval.resolved p1 deny"));
}

TEST_F(Opencode, AsksOnlyForWhatNoRuleSettles) {
  auto run = request();
  run.runID = "r1";
  start(run);
  server.tell("session.created", R"({"info":{"sessionID":"ses_sub","parentID":"ses_1"}})");
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"bash", "make", "once"},
      {"bash", "terraform apply", "ask"},
      {"webfetch", "", "ask"},
      {"bash", "git push", "reject"},
  };
  for (int number = 0; const auto& [permission, command, answer] : cases) {
    auto id = fmt::format("p{}", ++number);
    constexpr auto asked = R"({{"id":"{}","sessionID":"ses_sub","permission":"{}","metadata":{{"command":"{}"}}}})";
    server.tell("permission.asked", fmt::format(asked, id, permission, command));
    if (answer == "ask") {
      EXPECT_THAT(events(fmt::format("approval.requested {} {}", id, command)), Not(testing::IsEmpty()));
    } else {
      EXPECT_THAT(server.heard(), AllOf(HasSubstr(id), HasSubstr(fmt::format(R"("{}")", answer))));
    }
  }
}

TEST_F(Opencode, AsksOnceForACommandThatNeedsTwoPermissions) {
  auto run = request();
  run.runID = "r1";
  start(run);
  auto ask = [&](std::string_view id, std::string_view permission, std::string_view command, std::string_view call) {
    constexpr auto asked = R"({{"id":"{}","sessionID":"ses_1","permission":"{}","patterns":["/a/*"],)"
                           R"("metadata":{{"command":"{}"}},"tool":{{"callID":"{}"}}}})";
    server.tell("permission.asked", fmt::format(asked, id, permission, command, call));
  };
  for (auto [command, answer] : {std::pair("deploy /a", "\"once\""), std::pair("git push", "\"reject\"")}) {
    ask("p1", "external_directory", command, command);
    auto asked = fmt::format("approval.requested p1 {}", command);
    EXPECT_EQ(events(asked).back(), asked);
    EXPECT_TRUE(turn.turn->resolveApproval(patience(), {"p1", "allow", "once"}));
    EXPECT_THAT(server.heard(), HasSubstr("p1"));
    ask("p2", "bash", command, command);
    EXPECT_THAT(server.heard(), AllOf(HasSubstr("p2"), HasSubstr(answer)));
  }
  ask("p3", "bash", "deploy /a", "another call");
  EXPECT_EQ(events("approval.requested p3 deploy /a").back(), "approval.requested p3 deploy /a");
}

// OpenCode looks at names only.
TEST_F(Opencode, AsksBeforeItChangesWhatALinkLeadsTo) {
  fakes::Folder place;
  auto folder = place.path() / "work";
  fakes::need(files::makeFolders(folder));
  fs::create_symlink(place.path(), folder / "linked");
  auto asked = request();
  asked.workingDirectory = folder;
  start(asked);
  EXPECT_THAT(heard[0], HasSubstr(R"({"action":"ask","pattern":"*","permission":"edit"})"));
  auto ask = [&](std::string_view id, const std::string& metadata) {
    constexpr auto edit =
        R"({{"id":"{}","sessionID":"ses_1","permission":"edit","patterns":["a"],"always":["*"],"metadata":{}}})";
    server.tell("permission.asked", fmt::format(edit, id, metadata));
  };
  ask("p1", fmt::format(R"({{"filepath":"{}/a"}})", folder.string()));
  EXPECT_EQ(server.heard(), R"(POST /session/ses_1/permissions/p1 {"response":"once"})");
  ask("p2", fmt::format(R"({{"filepath":"{}/linked/a"}})", folder.string()));
  EXPECT_THAT(events("approval.requested p2 a"), Not(testing::IsEmpty()));
  ask("p3",
      fmt::format(R"({{"filepath":"a","files":[{{"filePath":"{0}/a","movePath":"{0}/linked/a"}}]}})", folder.string()));
  EXPECT_THAT(events("approval.requested p3 a"), Not(testing::IsEmpty()));
}

TEST_F(Opencode, GivesUpWhenTheModelsProviderDoes) {
  start();
  server.tell("session.created", R"({"info":{"sessionID":"ses_sub","parentID":"ses_1"}})");
  auto retry = [&](std::string_view session, int attempt, Duration pause) {
    constexpr auto told =
        R"({{"sessionID":"{}","status":{{"type":"retry","attempt":{},"message":"Slow down","next":{}}}}})";
    server.tell("session.status", fmt::format(told, session, attempt, (Time::now() + pause).seconds() * 1000));
  };
  retry("ses_1", 1, 4s);
  retry("ses_sub", 2, 10min);
  EXPECT_EQ(server.heard(), "POST /session/ses_1/abort");
  EXPECT_THAT(events(), ElementsAre("status.changed running", HasSubstr("(Slow down); OpenCode tries again"),
                                    "error The model provider doesn't answer: Slow down (again in 10 min)",
                                    "status.changed failed"));
}

TEST_F(Opencode, GivesUpWhenEachRequestIsRefused) {
  start();
  auto refuse = [&] {
    server.tell("session.error", R"({"sessionID":"ses_1","error":{"name":"ContextOverflowError",
                                     "data":{"message":"prompt is too long"}}})");
    // It makes room, and tries again.
    server.tell("message.updated", R"({"info":{"id":"c","sessionID":"ses_1","mode":"compaction"}})");
    server.tell("message.part.delta", R"({"sessionID":"ses_1","messageID":"c","field":"text","delta":"In short"})");
  };
  refuse();
  refuse();
  server.tell("message.part.delta", R"({"sessionID":"ses_1","messageID":"m","field":"text","delta":"Now"})");
  refuse();
  refuse();
  EXPECT_THAT(events("message.delta Now"), testing::AllOf(testing::Contains(testing::EndsWith(" (refused)")),
                                                          testing::Contains("message.delta Now")));
  refuse();
  EXPECT_EQ(server.heard(), "POST /session/ses_1/abort");
  auto told = events();
  ASSERT_GE(told.size(), 2u);
  EXPECT_EQ(told[told.size() - 2], "error The model provider refuses this conversation: prompt is too long");
  EXPECT_EQ(told.back(), "status.changed failed");
}

TEST_F(Opencode, EndsATurnWhoseModelHasFallenSilent) {
  const std::string asked = "approval.requested p1 deploy a";
  std::optional<OpencodeAdapter> impatient;
  auto& silence = options.longestSilence;
  bool waits = false;                                              // for the user, who may take their time
  for (silence = 500ms; !waits && silence < 1min; silence *= 2) {  // a slow machine needs some of it
    impatient.emplace(options);
    turn = fakes::need(impatient->start(life, request()));
    while (!server.heard().starts_with("POST /session/" + turn.nativeSessionRef)) {  // the prompt, or the end
    }
    tellPermission("p1", turn.nativeSessionRef, "deploy a");
    waits = events(asked).back() == asked && !turn.events->pop(Context().within(silence));
  }
  EXPECT_TRUE(waits);
  EXPECT_TRUE(turn.turn->resolveApproval(patience(), {"p1", "allow", "once"}));
  server.tell("permission.replied",
              fmt::format(R"({{"sessionID":"{}","requestID":"p1","reply":"once"}})", turn.nativeSessionRef));
  EXPECT_THAT(events(),
              ElementsAre("approval.resolved p1 allow", "error The model has fallen silent", "status.changed failed"));
}

TEST_F(Opencode, AllowsForTheSessionWhatTheUserHasAllowedThere) {
  start();
  tellPermission("p1", "ses_1", "deploy a");
  events("approval.requested p1 deploy a");
  EXPECT_TRUE(turn.turn->resolveApproval(patience(), {"p1", "allow", "session"}));
  EXPECT_EQ(server.heard(), R"(POST /session/ses_1/permissions/p1 {"response":"once"})");
  tellPermission("p2", "ses_1", "deploy a");
  EXPECT_EQ(server.heard(), R"(POST /session/ses_1/permissions/p2 {"response":"once"})");
  server.answerPrompt(allDone);
  EXPECT_THAT(events(), ElementsAre("approval.resolved p1 allow", "message.completed Done", "usage.updated 7",
                                    "status.changed completed"));
  start();
  tellPermission("p3", "ses_2", "deploy c");
  EXPECT_EQ(events("approval.requested p3 deploy c").size(), 2u);
  server.tell("permission.replied", R"({"sessionID":"ses_2","requestID":"p3","reply":"reject"})");
  EXPECT_EQ(events("approval.resolved p3 deny").size(), 1u);
}

TEST_F(Opencode, PutsQuestionsOneAfterTheOther) {
  start();
  server.tell("question.asked", R"({"id":"q","sessionID":"ses_1","questions":[
      {"question":"Colour?","options":[{"label":""},{"label":"As /srv/a"}]},{"question":"How many?"}]})");
  events("question.requested q Colour?");
  EXPECT_TRUE(turn.turn->resolveQuestion(patience(), {"q", "option-2"}));
  EXPECT_TRUE(turn.turn->resolveQuestion(patience(), {"q-2", "7"}));
  EXPECT_EQ(server.heard(), R"(POST /question/q/reply {"answer":"As /srv/a","answers":[["As /srv/a"],["7"]]})");
  EXPECT_THAT(events("question.resolved q-2 How many?7"),
              ElementsAre("question.resolved q Colour?As /srv/a", "question.requested q-2 How many?",
                          "question.resolved q-2 How many?7"));
}

TEST_F(Opencode, HearsWhatWasAskedWhileNobodyListened) {
  start();
  server.set("/permission", 200, R"([{"id":"p1","sessionID":"ses_1","patterns":["x"]},{"id":"p2","sessionID":"no"}])");
  server.hangUp();
  EXPECT_EQ(events("approval.requested p1 x").size(), 2u);
}

TEST_F(Opencode, EndsATurnOnce) {
  struct Case {
    std::string reply;
    std::vector<std::string> end;
  };
  const Case cases[] = {
      {R"({"info":{"error":{"name":"MessageAbortedError"}}})", {"status.changed cancelled"}},
      {R"({"info":{"role":"user"},"parts":[{"type":"text","text":"Do it"}]})", {"status.changed cancelled"}},
      {R"({"info":{"time":{"created":1767225600000}},"parts":[{"type":"text","text":"Answer to an earlier prompt"}]})",
       {"status.changed cancelled"}},
      {R"({"info":{"error":{"name":"APIError","data":{"statusCode":429}}}})",
       {"error OpenCode is temporarily rate limited", "status.changed failed"}},
      {R"({"info":{"error":{"name":"APIError","data":{"statusCode":402,"message":"No credits left"}}}})",
       {"error OpenCode provider reported an error: No credits left", "status.changed failed"}},
      {"", {"error OpenCode request failed", "status.changed failed"}},
  };
  for (const auto& [reply, end] : cases) {
    start();
    events("status.changed running");
    server.answerPrompt(reply);
    EXPECT_EQ(events(), end);
  }
  start();
  server.tell("session.error",
              fmt::format(R"({{"sessionID":"{}","error":{{"name":"APIError"}}}})", turn.nativeSessionRef));
  server.tell("session.status", fmt::format(R"({{"sessionID":"{}","status":"idle"}})", turn.nativeSessionRef));
  events("status.changed failed");
  server.answerPrompt(R"({"info":{"error":{"name":"APIError"}}})");
  EXPECT_THAT(events(), ElementsAre("status.changed failed"));
  EXPECT_TRUE(turn.turn->stop(patience()));
  EXPECT_FALSE(turn.turn->interrupt(patience()));
}

TEST_F(Opencode, StopsTheAgentWithItsTurn) {
  start();
  server.set("/session/ses_1/abort", 500);
  EXPECT_FALSE(turn.turn->interrupt(patience()));
  EXPECT_TRUE(turn.turn->steer(patience(), "Faster"));
  EXPECT_EQ(server.heard(), "POST /session/ses_1/abort");
  EXPECT_EQ(server.heard(), R"(POST /session/ses_1/prompt_async {"parts":[{"text":"Faster","type":"text"}]})");

  auto first = turn;
  start();  // takes the first one's place
  std::swap(turn, first);
  EXPECT_THAT(events(), ElementsAre("status.changed running", "status.changed cancelled"));
  std::swap(turn, first);
  server.set("/session/ses_2/abort", 200);
  life.cancel();
  for (int early = 0; early < 2; ++early) EXPECT_EQ(server.heard(), "POST /session/ses_2/abort");
  server.answerPrompt("{}");
  EXPECT_THAT(events(), ElementsAre("status.changed running", "status.changed cancelled"));
}

TEST_F(Opencode, SetsWhatASessionMayDo) {
  auto asked = request();
  asked.workspaceAccess = "read-only";
  start(asked);
  auto created = heard[0];
  EXPECT_THAT(created, HasSubstr(R"({"action":"deny","pattern":"*","permission":"edit"},)"
                                 R"({"action":"ask","pattern":"*","permission":"bash"})"));
  asked.profile = "structured";
  start(asked);
  EXPECT_THAT(heard, Contains(HasSubstr(R"({"action":"deny","pattern":"*","permission":"question"})")));
  EXPECT_THAT(heard, Not(Contains(HasSubstr("\"ask\""))));
  server.tell("message.part.delta", R"({"sessionID":"ses_2","messageID":"m1","field":"text","delta":"I look"})");
  events("message.delta I look");
  server.answerPrompt(allDone);
  EXPECT_EQ(events()[0], "message.completed Done");

  asked.profile = "chat";
  asked.resumeCursor = "ses_1";
  server.set("/session/ses_1", 404);
  EXPECT_EQ(adapter.resume(life, asked).error().text(), "OpenCode doesn't know this session any more");
  server.set("/session/ses_1", 200, R"({"id":"ses_1","directory":"/home/ann/other"})");
  EXPECT_EQ(adapter.resume(life, asked).error().text(), "OpenCode doesn't know this session any more");
  server.set("/session/ses_1", 200, created.substr(created.find('{')));
  start(asked);
  EXPECT_THAT(heard, Not(Contains(StartsWith("PATCH"))));
  asked.workspaceAccess.clear();
  start(asked);
  // Nothing of the stricter turn is left.
  constexpr auto all = R"(PATCH /session/ses_1 {"permission":[{"action":"allow","pattern":"*","permission":"*"},)";
  EXPECT_THAT(heard, Contains(StartsWith(all)));
}

TEST_F(Opencode, TakesItsOwnModelWhenATurnNamesNone) {
  auto asked = request();
  asked.resumeCursor = "talk";
  server.set("/session/talk", 200, R"({"id":"talk"})");
  server.set("/session/ses_1/message", 200, R"({"info":{"model":{"providerID":"router","modelID":"ai/own"}}})");
  start(asked);
  EXPECT_THAT(prompt, HasSubstr(R"("model":{"modelID":"ai/own","providerID":"router"})"));
  EXPECT_THAT(heard, Contains("DELETE /session/ses_1")) << "the user's list shows no empty session";
  asked.modelID = "router/ai/x-1";
  start(asked);
  EXPECT_THAT(prompt, HasSubstr(R"("model":{"modelID":"ai/x-1","providerID":"router"})"));
}

TEST_F(Opencode, GetsTheInstructionsOfTheRepository) {
  fakes::Folder repository;
  fakes::need(files::makeFolders(repository.path() / ".git"));
  fakes::need(files::replace(repository.path() / "AGENTS.md", "Use tabs"));
  auto asked = request();
  asked.workingDirectory = repository.path() / "src";
  asked.knownInstructions = "Be brief";
  start(asked);
  EXPECT_THAT(prompt, HasSubstr(R"("system":"Instructions from AGENTS.md:\nUse tabs\n\nBe brief")"));
  asked.knownInstructions.clear();
  fs::create_directory(repository.path() / "src");
  fs::create_symlink("../AGENTS.md", repository.path() / "src/CLAUDE.md");
  fakes::need(files::makeFolders(repository.path() / ".venv"));
  fakes::need(files::replace(repository.path() / ".venv/pyvenv.cfg", ""));
  start(asked);
  EXPECT_THAT(prompt, HasSubstr(R"("system":"Instructions from CLAUDE.md:\nUse tabs\n\nThe project's Python)"));
  EXPECT_THAT(prompt, HasSubstr(R"(\"../.venv/bin/python -m pytest\")"));
  fs::remove_all(repository.path() / ".venv");
  fakes::Folder home;
  fs::rename(repository.path() / "AGENTS.md", home.path() / "secret");
  fs::create_symlink(home.path() / "secret", repository.path() / "AGENTS.md");
  start(asked);
  EXPECT_THAT(prompt, Not(HasSubstr("Use tabs"))) << "a link could lead to any file of the user's";
  fs::rename(home.path() / "secret", repository.path() / "AGENTS.md");
  asked.profile = "structured";  // it judges the repository
  start(asked);
  EXPECT_THAT(prompt, Not(HasSubstr("Use tabs")));
}

TEST_F(Opencode, TakesBackTheToolsOfATurn) {
  std::weak_ptr<int> file;
  options.tools = [&](auto&, auto&) {
    auto held = std::make_shared<int>();
    file = held;
    return TurnTools{{"bridge", "serve"}, std::move(held)};
  };
  OpencodeAdapter withTools(options);
  auto asked = request();
  asked.segmentID = "0b5e0c1c-5d43-4d0e-9a53-6f3f1c2f7a10";  // longer than services take it in a tool's name
  server.set("/session", 401);
  EXPECT_EQ(withTools.start(life, asked).error().text(), "OpenCode authentication is required");
  EXPECT_EQ(server.heard(), R"(POST /mcp {"config":{"command":["bridge","serve"],"enabled":true,"type":"local"},)"
                            R"("name":"pelora-52c2d9b2"})");
  (void)server.heard();
  EXPECT_EQ(server.heard(), "POST /mcp/pelora-52c2d9b2/disconnect");
  EXPECT_TRUE(file.expired());

  server.set("/session", 200, R"({"id":"ses_1"})");
  server.answerPrompt(allDone);
  turn = fakes::need(withTools.start(life, asked));
  events();
  EXPECT_TRUE(file.expired());
}

}  // namespace
}  // namespace pelora::agents
