#include "agents/adapters/agent_event_stream.h"
#include "agents/adapters/agent_text_cleaner.h"
#include "agents/adapters/approvals.h"
#include "agents/adapters/json_rpc_process.h"
#include "base/product_settings.h"
#include "base/tasks.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/scripted_agent.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora::agents {
namespace {

const runtime::ExecutionRequest request{
    .logicalConversationID = "talk", .segmentID = "seg", .workingDirectory = "/home/ann/app"};

using fakes::patience;

TEST(AgentTexts, PiecesOfAnAnswerShowWhatTheWholeShows) {
  const auto home = product::homeFolder().string();
  const std::vector<std::vector<std::string>> answers = {
      {"See ", "/home", "/ann/app", "/src/a.cpp", ", please"},
      {"Keep ", "/home/", "bob/notes", " and", "/or", " his ", "/Users/", "bob"},
      {"In /mnt", "/Müller", " &", " Söhne", " (2024)", "/a", ".py, [a](", "<", "/mnt/Müller & S",
       "öhne (2024)/a.py>)"},
      {"gcc -", "I", "/mnt/M%", "C3%BCller%20&%20S%C3%B6hne%20(2024)", "/a, file:", "//", "/home/ann", "/app/x"},
      {"In ", home, "/My", " Projects/notes", " it is, ", "and", " /mnt/", "Müller is else", "where"},
      {"the ", "api", "_", "key", ":", " s3cret", "-value", ", then"},
      {"clone https", "://", "ann:", "pw@host", "/r.git"},
      {"// TODO", "\n/* x */ get(\"", "/users", "\") <br", " />"},
      {"It is in `", "/home/ann", "/app/a", "` and `/usr", "/src`"},
      {"the token: `", "a1b2c3", "`, const password = ", "\"hunter2", "\""},
      {"Ein", "fach ", "schön"},
      {"It is **", "s", "k", "-", "proj", "-a1b2c3d4", "e5f6g7h8", "** or:", "gh", "p", "_0123456789", "abcdefghij",
       ". Bye"},
      {"A ", "key", ":\n", "-----", "BEGIN", " RSA", " PRIVATE KEY", "-----\nMIIEvQIBADANBgkq", "hkiG9w0B\nAAA=", "\n",
       "-----", "END RSA", " PRIVATE KEY-----", "\n- done"},
  };
  auto elsewhere = request;
  elsewhere.workingDirectory = "/mnt/Müller & Söhne (2024)";
  for (const auto& asked : {request, elsewhere}) {
    for (const auto& pieces : answers) {
      StreamedAnswer streamed(asked);
      std::string shown;
      for (const auto& piece : pieces) shown += streamed.add(piece);
      EXPECT_EQ(shown + streamed.rest(), sanitizeTextForWorkspace(text::join(pieces, ""), asked));
    }
  }
  EXPECT_EQ(StreamedAnswer(request).add("Hello, "), "Hello, ");
}

TEST(AgentTexts, AnswersInJSONStayJSON) {
  auto wanted = request;
  wanted.response.format = "json";
  StreamedAnswer streamed(wanted);
  const std::string answer = R"({"b":"/home/ann/app/x\nthen","a":1})";
  EXPECT_EQ(streamed.add(answer.substr(0, 20)), "");
  EXPECT_EQ(streamed.add(answer.substr(20)), "");
  EXPECT_EQ(streamed.rest(), R"({"a":1,"b":"x\nthen"})");
  EXPECT_EQ(sanitizeTextForWorkspace(answer, wanted), R"({"a":1,"b":"x\nthen"})");

  EXPECT_EQ(sanitizeTextForWorkspace("{} is in /home/ann/app/x", wanted), "{} is in x");

  EXPECT_EQ(sanitizeTextForWorkspace(R"({"token":"abc123def","id":"abc123def"})", wanted),
            R"({"id":"abc123def","token":"[redacted]"})");

  wanted.profile = "structured";  // a program needs the path
  EXPECT_EQ(StreamedAnswer(wanted).add(answer), answer);
}

TEST(AgentTexts, ErrorsAreCutAndNeverEmpty) {
  constexpr TextLimit limit{.characters = 12};
  EXPECT_EQ(sanitizeError(Error("no file /home/ann/x"), limit, "failed").text(), "no file loca");
  EXPECT_EQ(sanitizeError(Error(std::string("\0 ", 2)), limit, "failed").text(), "failed");
}

class EventStream : public testing::Test {
 protected:
  std::vector<std::string> told() {
    std::vector<std::string> events;
    while (auto event = stream.events()->poll()) {
      events.push_back(event->eventID + " " + event->kind + " " + event->data.text + event->data.status);
    }
    return events;
  }

  Context turn;
  AgentEventStream stream{turn, request, [](auto sequence) { return fmt::format("e{}", sequence); }, 3};
};

TEST_F(EventStream, NumbersEventsAndDropsBrokenOnes) {
  stream.emitDelta("in /home/ann/app/a");
  stream.emit("status.changed", {});
  stream.emit("status.changed", {.status = "running"});
  EXPECT_THAT(told(), ElementsAre("e1 message.delta in ", "e2 message.delta a", "e4 status.changed running"));
}

TEST_F(EventStream, NobodyWaitsForReadersOnceTheTurnIsOver) {
  for (int i = 0; i < 3; ++i) stream.emitDelta("x");
  Tasks tasks;
  ASSERT_TRUE(tasks.start("agent", [&](auto&) { stream.emitDelta("waits"); }));
  turn.cancel();
  EXPECT_TRUE(tasks.finish(patience()));
  EXPECT_EQ(told().size(), 3u);
  stream.emitOutcome("cancelled");
  stream.close();
  stream.emitOutcome("late");
  EXPECT_THAT(told(), ElementsAre(HasSubstr("status.changed cancelled")));
}

TEST(JSONRPC, EndsWhenWhoeverHearsItFails) {
  fakes::ScriptedAgent agent("{\"await\": \"wait\"}\n{\"say\": {\"method\": \"news\"}}\n{\"hang\": true}");
  Event gone;
  auto process = fakes::need(JSONRPCProcess::start(agent.command(), "The agent", {}));
  process->listen({[](auto&) { throw std::bad_alloc(); }, [&] { gone.set(); }});
  EXPECT_EQ(process->call(patience(), "wait", 0).error().text(), "The agent has ended");
  EXPECT_TRUE(gone.await(patience()));
}

struct Text {
  std::string text;
  void members(auto&& json) { json("text", text); }
};

TEST(JSONRPC, CallsAgentsAndHearsThem) {
  fakes::ScriptedAgent agent(R"(
    {"standing": "add", "say": {"id": "$/id", "result": {"text": "$/params/text"}}}
    {"standing": "fail", "say": {"id": "$/id", "error": {"code": -3, "message": "no"}, "result": {}}}
    {"await": "begin"}
    {"say": {"id": "1", "result": "a text isn't the number"}}
    {"say": {"id": 7, "method": "may I", "params": {"a": [1]}}}
    {"complain": "one\r\ntwo\n"})");
  Queue<std::string> heard(10), complaints(10);
  auto process = fakes::need(
      JSONRPCProcess::start(agent.command(), "The agent", [&](auto line) { complaints.offer(std::string(line)); }));
  process->listen({[&](const RPCMessage& message) {
                     (void)process->refuse(message.id, {.code = -32601, .message = "never"});
                     heard.offer(message.method + " " + message.params.text);
                   },
                   {}});
  EXPECT_EQ(fakes::need(process->call<Text>(patience(), "add", Text{"é <b>"})).text, "é <b>");
  EXPECT_EQ(process->call(patience(), "fail", Text{}).error().text(), "provider RPC -3: no");
  ASSERT_TRUE(process->notify("begin", Text{}));
  EXPECT_EQ(heard.pop(patience()), "may I {\"a\":[1]}");
  EXPECT_EQ(complaints.pop(patience()), "one");
  EXPECT_EQ(complaints.pop(patience()), "two");
  EXPECT_TRUE(process->call(patience(), "add", Text{}));  // so the refusal has arrived, too
  EXPECT_EQ(agent.heard()[0].dump(), R"({"id":1,"jsonrpc":"2.0","method":"add","params":{"text":"é <b>"}})");
  EXPECT_EQ(agent.heard()[3].dump(), R"({"error":{"code":-32601,"message":"never"},"id":7,"jsonrpc":"2.0"})");
}

TEST(JSONRPC, WhoeverWaitsForAnAgentThatIsGoneFails) {
  struct Case {
    std::string lastStep, error;
  };
  for (const auto& [lastStep, error] : std::vector<Case>{{R"({"exit": 1})", "The agent has ended"},
                                                         {R"({"print": "Oops\n"})", "The agent has ended"},
                                                         {R"({"hang": true})", "context deadline exceeded"}}) {
    fakes::ScriptedAgent agent("{\"await\": \"wait\"}\n" + lastStep);
    Event gone;
    auto process = fakes::need(JSONRPCProcess::start(agent.command(), "The agent", {}));
    process->listen({[](auto&) {}, [&] { gone.set(); }});
    auto waiting = error.starts_with("context") ? Context().within(50ms) : patience();
    EXPECT_EQ(process->call(waiting, "wait", 0).error().text(), error);
    if (!error.starts_with("context")) {
      EXPECT_TRUE(gone.await(patience()));
      EXPECT_EQ(process->call(patience(), "again", 0).error().text(), error);
    }
    process->close();
    EXPECT_TRUE(process->ended());
  }
}

// In a chat, and nothing of what the service forbids.
TEST(Approvals, LetTheUserAllowWhatThisProgramForbids) {
  struct Forbidding : Approvals {
    std::string scope;
    PermissionDecision judge(const runtime::ExecutionRequest&, const runtime::AskedCall&) const override {
      return {.scope = scope};
    }
  };
  auto inRun = request;
  inRun.runID = "run-1";
  const std::tuple<std::string, runtime::ExecutionRequest, std::string> cases[] = {
      {"once", request, "ask"}, {"", request, "deny"}, {"once", inRun, "deny"}};
  for (const auto& [scope, asking, verdict] : cases) {
    Forbidding approvals;
    approvals.scope = scope;
    runtime::ApprovalEvent approval;
    EXPECT_EQ(nameOf(approvals.decide(asking, approval).verdict), verdict) << scope << asking.runID;
  }
}

}  // namespace
}  // namespace pelora::agents
