/*
 * Drives CursorAdapter against a scripted agent that speaks JSON-RPC, and checks both sides of the
 * talk. A test fills in options, calls play to launch the script and the adapter, then start to
 * begin a turn with request. What the user would see is read with told, which takes events off the
 * stream, so the order of these calls matters. What the agent received is read with sent, answers
 * and heard. Requests to the user are settled in between through the turn, which lets a waiting
 * script go on. The choice among approval options is also tested directly, without an agent.
 */
#include "agents/adapters/cursor/cursor_adapter.h"

#include "agent_turn.h"
#include "ruled_approvals.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

namespace pelora::agents {
namespace {

// Something that happens in a session.
std::string update(std::string_view what, std::string_view session = "s") {
  // Doubled braces come out of fmt as single ones. The update goes in as raw JSON, and the line
  // break at the end lets steps be joined with +.
  return fmt::format(R"({{"say": {{"method": "session/update", "params": {{"sessionId": "{}", "update": {}}}}}}})",
                     session, what) +
         "\n";
}
// The text isn't escaped for JSON: a caller that wants quotes in it must pass them with
// backslashes.
std::string text(std::string_view text) {
  return update(
      fmt::format(R"({{"sessionUpdate": "agent_message_chunk", "content": {{"type": "text", "text": "{}"}}}})", text));
}

class Cursor : public AgentTurn {
 protected:
  // Standing answers to the sign-in requests, which every play puts ahead of its script. The
  // sign-in method wanted comes second in the list, so taking the first one would show.
  static constexpr std::string_view greeting = R"(
  {"standing": "initialize", "say": {"id": "$/id", "result": {"protocolVersion": 1, "agentCapabilities": {"loadSession": true, "promptCapabilities": {"image": true}}, "agentInfo": {"name": "cursor", "version": "9"}, "authMethods": [{"id": "other"}, {"id": "cursor_login"}]}}}
  {"standing": "authenticate", "say": {"id": "$/id", "result": {}}}
)";
  // Brings a turn to the point where the prompt has arrived and session "s" is open. A test's own
  // steps follow.
  static constexpr std::string_view begin = R"(
  {"await": "session/new"}
  {"say": {"id": "$/id", "result": {"sessionId": "s"}}}
  {"await": "session/prompt"}
)";

  // Options have to be set before this call, because the adapter is started with them here;
  // request can still change until start. A second call replaces both the agent and the adapter.
  void play(std::string_view script) {
    agent.emplace(std::string(greeting).append(script));
    options.instance = instanceOf("cursor");
    options.command = agent->command({"acp"});
    options.workingDirectory = "/work";
    options.resumeVerified = true;
    options.approvals = std::make_shared<RuledApprovals>();
    adapter = fakes::need(CursorAdapter::start(options));
  }

  // Afterwards turn and events belong to the turn begun last; a test with two turns has to keep
  // the handles and switch events itself.
  runtime::SessionHandle start() { return begun(fakes::need(adapter->start(life, request))); }

  CursorOptions options;
  std::shared_ptr<CursorAdapter> adapter;
};

TEST_F(Cursor, TellsATurnAsEvents) {
  play(
      std::string(begin) +
      update(R"({"sessionUpdate": "agent_thought_chunk", "content": {"type": "text", "text": "token: abc "}})") +
      update(R"({"sessionUpdate": "agent_thought_chunk", "content": {"type": "text", "text": "in /home/ann/app/a"}})") +
      text("See /home/ann") + text("/app/a.c.") +
      update(R"({"sessionUpdate": "agent_message_chunk", "content": {"type": "image"}})", "s") +
      update(R"({"sessionUpdate": "agent_message_chunk", "content": {"type": "text", "text": "?"}})", "another") +
      update(
          R"({"sessionUpdate": "tool_call", "toolCallId": "c", "kind": "execute", "title": "`ls`", "status": "pending", "content": []})") +
      update(R"({"sessionUpdate": "tool_call_update", "toolCallId": "c", "status": "in_progress"})") +
      update(
          R"({"sessionUpdate": "tool_call_update", "toolCallId": "c", "status": "completed", "content": [{"type": "content"}]})") +
      text("Done") +
      update(
          R"({"sessionUpdate": "plan", "entries": [{"content": "Look", "status": "completed"}, {"content": "Do"}]})") +
      R"({"say": {"method": "cursor/update_todos", "params": {"toolCallId": "c", "todos": [{"title": "Rest", "status": " "}, {"status": "x"}]}}}
          {"say": {"id": "$/id", "result": {"stopReason": "end_turn"}}})");
  start();
  // Text is cleaned across chunk borders: "/home/ann" and "/app/a.c." arrive apart, yet the
  // workspace path is cut and "a.c." remains. The image chunk, the "?" of another session and the
  // in_progress update tell nothing. Text after a tool call is set off by a blank line. A plan
  // entry with a missing or blank status counts as unknown, and a to-do without a title is left
  // out.
  EXPECT_THAT(told(), ElementsAre("status.changed running", "reasoning.summary token=[redacted] in local path",
                                  "message.delta See ", "message.delta a.c.",
                                  "tool.started command:  ", "tool.completed command:  ", "message.delta \n\nDone",
                                  "plan.updated [completed] Look\n[unknown] Do", "plan.updated [unknown] Rest",
                                  "message.completed See a.c.\n\nDone", "status.changed completed"));
  EXPECT_EQ(sent("authenticate")["methodId"], "cursor_login");
}

// The agent's requests come one at a time, each held back by an await until the one before has its
// answer. The literal id 4 at the end answers session/prompt, the fourth request after initialize,
// authenticate and session/new.
TEST_F(Cursor, AsksTheUserAndPassesOnTheAnswers) {
  request.permissionPosture = "ask";
  play(std::string(begin) + R"(
    {"say": {"id": 0, "method": "session/request_permission", "params": {"sessionId": "s", "toolCall": {"toolCallId": "c", "kind": "execute", "title": "`rm -r /home/ann/x`"}, "options": [{"optionId": "n", "name": "No", "kind": "reject_once"}, {"optionId": "y", "name": "Yes", "kind": "allow_once"}]}}}
    {"await": ""}
    {"say": {"id": 7, "method": "cursor/ask_question", "params": {"questions": [{"prompt": "Which?", "options": [{"id": "r", "label": "Red"}]}, {}]}}}
    {"await": ""}
    {"say": {"id": "p", "method": "cursor/create_plan", "params": {"plan": "First this"}}}
    {"await": ""}
    {"say": {"id": 8, "method": "fs/read_text_file", "params": {"sessionId": "s"}}}
    {"await": ""}
    {"say": {"id": 9, "method": "session/request_permission", "params": {"sessionId": "another"}}}
    {"await": ""}
    {"say": {"id": 10, "method": "cursor/ask_question", "params": {"questions": "none"}}}
    {"await": ""}
    {"say": {"id": 4, "result": {"stopReason": "refusal"}}}
  )");
  start();
  // Id 0 is a valid request id and mustn't be taken for a missing one. The backticks around the
  // command go, but its path stays whole, unlike paths in reasoning text.
  EXPECT_THAT(told("approval"),
              Contains("approval.requested 0 rm -r /home/ann/x: rm -r /home/ann/xManaged workspace / app"));
  // A decision that isn't known is an error and leaves the request open, as the denial below still
  // succeeds.
  EXPECT_EQ(turn->resolveApproval(life, {"0", "perhaps", "once"}).error().text(),
            "Cursor approval decision is not offered by the provider");
  // Approvals and questions are kept apart: the id of an open approval doesn't settle as a
  // question.
  EXPECT_FALSE(turn->resolveQuestion(life, {"0", "allow"}));
  EXPECT_TRUE(turn->resolveApproval(life, {"0", "deny", "once"}));
  // An approval can be settled once; a later decision, even a different one, fails.
  EXPECT_FALSE(turn->resolveApproval(life, {"0", "allow", "once"}));

  // One request with two questions becomes two events. Neither question has an id, so they're
  // numbered after the request: 7-1 and 7-2. The empty one gets a general wording.
  EXPECT_THAT(told("question.requested 7-2"),
              ElementsAre(HasSubstr("approval.resolved 0"), "question.requested 7-1 Which?",
                          "question.requested 7-2 Cursor needs more information."));
  // The agent gets a single reply once both questions are answered, in whatever order. Answers are
  // trimmed, so a blank one is refused and its question stays open.
  EXPECT_TRUE(turn->resolveQuestion(life, {"7-2", " Soon "}));
  EXPECT_FALSE(turn->resolveQuestion(life, {"7-1", " "}));
  EXPECT_TRUE(turn->resolveQuestion(life, {"7-1", "r"}));
  EXPECT_THAT(told(),
              ElementsAre(HasSubstr("Soon"), HasSubstr("Red"), "plan.updated First this", "status.changed completed"));
  // The user saw the label "Red", but the agent gets the option's id "r". The three errors -32601,
  // method not found in JSON-RPC, go to the file read, the approval for another session and the
  // questions that aren't a list. The plan is accepted without asking.
  EXPECT_THAT(answers(), ElementsAre(R"({"outcome":{"optionId":"n","outcome":"selected"}})",
                                     R"({"answers":{"7-1":{"answers":["r"]},"7-2":{"answers":["Soon"]}}})",
                                     R"({"accepted":true})", "-32601", "-32601", "-32601"));
}

// Each case runs a whole turn with one approval request. Either the rules answer it at once, or
// the user is asked and allows it.
TEST_F(Cursor, AsksTheUserOnlyForWhatNoRuleSettles) {
  struct Case {
    std::string posture, kind, title, place;
    // Otherwise the id of the option that the agent must get without the user being asked.
    std::string answer;  // empty: the user is asked
    std::string access = {}, profile = "chat", run = "r1";
  };
  // Similar rows show what tips the balance. "npm test" passes under auto, but goes to the user
  // with read-only access or under auto-accept-edits. "git push" under auto-outward is turned
  // down, but goes to the user when the run has no ID. Under the structured profile even "ls" is
  // turned down instead of being asked about.
  const std::vector<Case> cases = {
      {"auto", "execute", "`npm test`", "", "once"},
      {"auto", "execute", "git push origin HEAD:main", "", "no"},
      {"auto", "execute", "rm -rf ~/Documents", "", ""},
      {"auto", "edit", "Edit a.c", "/home/ann/app/a.c", "once"},
      {"auto", "edit", "Edit hooks", "/home/ann/app/.git/hooks/pre-push", ""},
      {"auto", "edit", "Edit .bashrc", "/home/ann/.bashrc", ""},
      {"auto", "delete", "Delete a.c", "/home/ann/a.c", ""},
      {"auto", "read", "Read a.c", "/home/ann/app/a.c", "once"},
      {"auto", "other", "Do it", "", ""},
      {"auto", "execute", "npm test", "", "", "read-only"},
      {"auto-accept-edits", "execute", "npm test", "", ""},
      {"auto-outward", "execute", "terraform apply", "", "once"},
      {"auto-outward", "execute", "git push", "", "no"},
      {"auto-outward", "execute", "git push", "", "", "", "chat", ""},
      {"auto-outward", "execute", "ls", "", "no", "", "structured"},
  };
  for (const auto& [posture, kind, title, place, answer, access, profile, run] : cases) {
    request.runID = run;
    request.profile = profile;
    request.permissionPosture = posture;
    request.workspaceAccess = access;
    // Without a place the list of locations stays empty, rather than holding an empty path.
    auto places = place.empty() ? "" : fmt::format(R"({{"path": "{}"}})", place);
    // The lasting options stand before the one-time ones, so picking the first that allows or
    // rejects would give "always" or "never" and fail the test.
    constexpr auto ask =
        R"({{"say": {{"id": 5, "method": "session/request_permission", "params": {{"sessionId": "s", "toolCall": {{"kind": "{}", "title": "{}", "locations": [{}]}}, "options": [{{"optionId": "never", "kind": "reject_always"}}, {{"optionId": "no", "kind": "reject_once"}}, {{"optionId": "always", "kind": "allow_always"}}, {{"optionId": "once", "kind": "allow_once"}}]}}}}}})";
    play(std::string(begin) + fmt::format(ask, kind, title, places) + R"(
      {"await": ""}
      {"say": {"id": 4, "result": {"stopReason": "end_turn"}}}
    )");
    start();
    if (answer.empty()) {
      EXPECT_THAT(told("approval"), Contains(HasSubstr("approval.requested 5"))) << title;
      // Even when the user allows it for the session, the agent is told "once", so it doesn't get
      // a lasting permission of its own.
      EXPECT_TRUE(turn->resolveApproval(life, {"5", "allow", "session"}));
    }
    // Reads to the end of the turn, so that the answer has reached the agent before it's compared.
    told();
    auto outcome =
        fmt::format(R"({{"outcome":{{"optionId":"{}","outcome":"selected"}}}})", answer.empty() ? "once" : answer);
    EXPECT_THAT(answers(), ElementsAre(outcome)) << posture << " " << title;
  }
}

TEST_F(Cursor, AnswersAProgramWithItsLastMessageAsItIs) {
  request.profile = "structured";
  play(std::string(begin) + text("I look.") +
       update(R"({"sessionUpdate": "tool_call", "toolCallId": "c", "kind": "read"})") + R"(
    {"say": {"id": 7, "method": "cursor/ask_question", "params": {"questions": [{}]}}}
    {"await": ""}
  )" + text(R"({\"secret\": \"/home/ann/app/a\"})") +
       R"({"say": {"id": 4, "result": {"stopReason": "end_turn"}}})");
  start();
  EXPECT_THAT(told(), Contains(R"(message.completed {"secret": "/home/ann/app/a"})"));
  EXPECT_THAT(answers(), ElementsAre("-32601"));
}

// An empty result means that no option fits. Rejecting falls back to reject_always when there's no
// one-time option, and an option without a kind can still be found, here one named "Allow". An
// unknown decision such as "yes" chooses nothing, and neither does a decision for which just the
// opposite is offered.
TEST(CursorApprovals, AreAnsweredAsTheUserMeant) {
  using Options = std::vector<CursorOption>;
  const Options usual = {{"R", "Reject always", "reject_always"},
                         {"r", "Reject once", "reject_once"},
                         {"A", "Always", "allow_always"},
                         {"a", "Allow once", "allow_once"}};
  struct Case {
    Options options;
    std::string decision, chosen;
  };
  const std::vector<Case> cases = {{usual, "allow", "a"},
                                   {usual, "approved", "a"},
                                   {usual, "deny", "r"},
                                   {usual, "yes", ""},
                                   {{{"r", "", "reject_once"}}, "allow", ""},
                                   {{{"r", "", "reject_always"}}, "deny", "r"},
                                   {{{"a", "", "allow_once"}}, "deny", ""},
                                   {{{"a", "Allow", ""}}, "allow", "a"}};
  for (const auto& [options, decision, chosen] : cases) {
    EXPECT_EQ(chooseCursorOption(options, decision), chosen) << decision;
  }
}

TEST_F(Cursor, StopsATurnOnce) {
  // The first word comes too early, and the agent still waits for answers.
  options.haltTime = 5s;
  // The script goes on only after a second session/cancel, so the adapter has to repeat it while
  // the turn is still running. The long halt time leaves room for that.
  play(std::string(begin) + text("Wor") + R"(
    {"say": {"id": 5, "method": "session/request_permission", "params": {"sessionId": "s", "options": []}}}
    {"say": {"id": 6, "method": "cursor/ask_question", "params": {"questions": [{}, {}]}}}
    {"await": "session/cancel"}
    {"await": "session/cancel"}
    {"say": {"id": 7, "method": "session/request_permission", "params": {"sessionId": "s", "options": []}}}
    {"await": ""}
    {"say": {"id": 4, "result": {"stopReason": "cancelled"}}}
  )");
  start();
  // Makes sure that both the approval and the questions are open before the interrupt.
  told("question.requested 6-2");
  EXPECT_TRUE(turn->interrupt(patience()));
  EXPECT_THAT(told(), ElementsAre(HasSubstr("approval.requested 7"), "status.changed cancelled"));
  // Open requests mustn't be left hanging: the approval is answered as cancelled and the questions
  // with the error -32800. Approval 7, which arrives after the cancel, is answered in the same way
  // without the user.
  EXPECT_THAT(answers(), ElementsAre(R"({"outcome":{"outcome":"cancelled"}})", "-32800",
                                     R"({"outcome":{"outcome":"cancelled"}})"));
  // Stopping a turn that has ended succeeds, while interrupting it is an error.
  EXPECT_TRUE(turn->stop(patience()));
  EXPECT_EQ(turn->interrupt(patience()).error().text(), "Cursor execution segment is not active");
}

// The second start uses the segment ID of the turn still running. The agent reads nothing more, so
// after the short halt time its program is ended; the old turn counts as cancelled, not failed.
TEST_F(Cursor, ThatHangsIsEndedWhenItShallStop) {
  options.haltTime = 50ms;
  play(std::string(begin) + R"({"hang": true})");
  start();
  told("status");
  EXPECT_TRUE(adapter->start(life, request).error().is(programEnded));  // another one can do the turn
  EXPECT_THAT(told(), ElementsAre("status.changed cancelled"));
  EXPECT_FALSE(adapter->usable());
}

// The text told so far isn't followed by message.completed, because the message may be incomplete.
// The adapter stays unusable, and a further start fails instead of launching the program again.
TEST_F(Cursor, ThatEndsFailsItsTurns) {
  play(std::string(begin) + text("Hel") + R"({"exit": 1})");
  start();
  EXPECT_THAT(told(), ElementsAre("status.changed running", "message.delta Hel", "error Cursor has ended",
                                  "status.changed failed"));
  EXPECT_FALSE(adapter->usable());
  EXPECT_FALSE(adapter->start(life, request));
}

// The agent replays the old conversation before it answers session/load. Nobody reads events until
// resume returns, so a stream that blocked or dropped some of the 300 chunks would fail here.
TEST_F(Cursor, GoesOnWithASessionHoweverLongItIs) {
  std::string replay;
  for (int i = 0; i < 300; ++i) replay += text("old");
  play("{\"await\": \"session/load\"}\n" + replay + R"(
    {"say": {"id": "$/id", "result": null}}
    {"await": "session/prompt"}
  )" + text("new") +
       R"({"say": {"id": "$/id", "result": {"stopReason": "end_turn"}}})");
  // The cursor is trimmed before use, as the session reference below shows.
  request.resumeCursor = " s ";
  EXPECT_EQ(begun(fakes::need(adapter->resume(life, request))).nativeSessionRef, "s");
  // 300 replayed chunks and the status that follows them. The replay isn't part of the new turn's
  // completed message, which is just "new".
  EXPECT_THAT(told("status"), SizeIs(301));
  EXPECT_THAT(told(), ElementsAre("message.delta \n\nnew", "message.completed new", "status.changed completed"));
}

// Questions carry no session ID, so the adapter has to find their session through the tool call
// they name. Both sessions use the question id "q", which therefore can't be looked up across the
// whole adapter.
TEST_F(Cursor, KeepsSessionsWithTheSameQuestionsApart) {
  auto ask = [](int id, std::string_view call) {
    return fmt::format(
               R"({{"say": {{"id": {}, "method": "cursor/ask_question", "params": {{"toolCallId": "{}", "questions": [{{"id": "q", "prompt": "{}?"}}]}}}}}})",
               id, call, call) +
           "\n";
  };
  auto tool = [](std::string_view session) {
    return update(fmt::format(R"({{"sessionUpdate": "tool_call", "toolCallId": "of {}", "title": "Ask"}})", session),
                  session);
  };
  // Both turns run at once in one program. Requests are numbered across sessions: new and prompt
  // are 3 and 4 for the first, 5 and 6 for the second, hence the two results at the end.
  play(std::string(begin) + R"(
    {"await": "session/new"}
    {"say": {"id": "$/id", "result": {"sessionId": "t"}}}
    {"await": "session/prompt"}
  )" + tool("s") +
       tool("t") + ask(20, "of s") + ask(21, "of t") + ask(22, "of neither") + R"(
    {"await": ""}
    {"await": ""}
    {"await": ""}
    {"say": {"id": 4, "result": {}}}
    {"say": {"id": 6, "result": {}}}
  )");
  auto first = start();
  // A segment ID of its own lets the second turn run beside the first.
  request.segmentID = "other";
  auto second = start();
  EXPECT_EQ(told("question").back(), "question.requested q of t?");
  events = first.events;
  EXPECT_EQ(told("question").back(), "question.requested q of s?");
  EXPECT_TRUE(second.turn->resolveQuestion(life, {"q", "T"}));
  EXPECT_TRUE(first.turn->resolveQuestion(life, {"q", "S"}));
  // Both streams are read to their end before the agent's messages are collected, so that none is
  // still on its way.
  told();
  events = second.events;
  told();
  std::map<int, std::string> got;
  for (const auto& message : agent->heard()) {
    // Messages with a method are the adapter's own requests; the rest are answers. An error has no
    // result and shows as null, as for question 22, whose tool call belongs to neither session.
    if (!message.contains("method")) got[message["id"]] = message.value("result", json::Value()).dump();
  }
  EXPECT_EQ(got[20], R"({"answers":{"q":{"answers":["S"]}}})");
  EXPECT_EQ(got[21], R"({"answers":{"q":{"answers":["T"]}}})");
  EXPECT_EQ(got[22], "null");
}

TEST_F(Cursor, GetsWhatTheTurnNeeds) {
  bool needed = true;
  options.attachment = [](auto&, auto&, auto&) -> Result<TurnFile> { return TurnFile{"plan.png", "image/png", "ABC"}; };
  options.tools = [&](auto&, auto&) -> Result<TurnTools> {
    // The pointer owns nothing: its deleter clears the flag when the last holder of the tools lets
    // go.
    std::shared_ptr<void> held(&needed, [](bool* flag) { *flag = false; });
    return TurnTools{{"/bin/bridge", "--mode", "stdio"}, held};
  };
  // The model is set through the option whose category is "model", whatever its id, and that id is
  // trimmed. The mode option before it must be passed over.
  play(R"(
    {"await": "session/new"}
    {"say": {"id": "$/id", "result": {"sessionId": "s", "configOptions": [{"id": "mode", "category": "mode"}, {"id": " llm ", "category": "model"}]}}}
    {"standing": "session/set_config_option", "say": {"id": "$/id", "result": {}}}
    {"await": "session/prompt"}
    {"say": {"id": "$/id", "error": {"code": -1, "message": "no money for /home/ann"}}}
  )");
  request.instructions = "Be brief";
  request.modelID = "m";
  request.attachments = {{.id = "i", .kind = "pdf"}};
  // The script answers session/new once, so an attachment that can't be used has to be refused
  // before a session is opened.
  EXPECT_EQ(adapter->start(life, request).error().text(),
            "this assistant can't read the attachment - paste its text instead");
  request.attachments[0].kind = "image";
  start();
  EXPECT_THAT(told(), ElementsAre("status.changed running", "error provider RPC -1: no money for local path",
                                  "status.changed failed"));
  EXPECT_FALSE(needed);
  auto session = sent("session/new");
  // The session works in the folder of the request, not in "/work", which the options name for the
  // program.
  EXPECT_EQ(session["cwd"], "/home/ann/app");
  EXPECT_EQ(session["mcpServers"][0]["name"], "pelora");
  EXPECT_EQ(session["mcpServers"][0]["args"].dump(), R"(["--mode","stdio"])");
  EXPECT_EQ(sent("session/set_config_option").dump(), R"({"configId":"llm","sessionId":"s","value":"m"})");
  // The instructions go before the user's "hi" in the same text block, parted by a blank line. The
  // image follows as Base64: the bytes of "ABC" become "QUJD".
  EXPECT_EQ(sent("session/prompt")["prompt"].dump(),
            R"([{"text":"Be brief\n\nhi","type":"text"},{"data":"QUJD","mimeType":"image/png","type":"image"}])");
}

// A tool server is started by the agent, not by the adapter, so it has to be found in another way
// when the turn stops: by a variable that the adapter puts into its environment.
TEST_F(Cursor, TakesItsToolServersAlong) {
  options.tools = [](auto&, auto&) -> Result<TurnTools> { return TurnTools{{"bridge"}, {}}; };
  play(std::string(begin) + R"(
    {"await": "session/cancel"}
    {"say": {"id": 4, "result": {"stopReason": "cancelled"}}}
  )");
  start();
  // The test itself starts this process, so it's no descendant of the agent. The variable copied
  // from session/new is its sole tie to the turn.
  Command server{.program = "sleep", .arguments = {"100"}, .environment = Environment::ofThisProcess()};
  auto variable = sent("session/new")["mcpServers"][0]["env"][0];
  server.environment->set(variable["name"], variable["value"]);
  auto running = fakes::need(Child::start(server, {}));
  EXPECT_TRUE(turn->stop(patience()));
  EXPECT_EQ(fakes::need(running->wait(patience())).text(), "signal: terminated");
}

// A command that has moved to a session of its own and lost its parent must still be ended with
// the turn.
TEST_F(Cursor, LeavesNoCommandBehind) {
  // The outer shell passes its process ID as $0, while $$ is the inner shell's own. The loop runs
  // until the parent is no longer the outer shell; the dot matches the tab after "PPid:", and -w
  // keeps 12 from matching 123.
  constexpr auto orphaned =
      "while grep -qw PPid:.$0 /proc/$$/status; do :; done";  // until then it counts as what the agent does
  fakes::Folder folder;
  auto file = folder.path() / "process";
  request.permissionPosture = "ask";
  // The process ID is written to a second file and then renamed, so the test can't read it
  // half-written. The open approval keeps the turn from ending before that.
  play(
      std::string(begin) +
      fmt::format(
          R"({{"run": "export F=\"{1}\"; setsid sh -c '{0}; echo $$ > \"$F.new\"; mv \"$F.new\" \"$F\"; sleep 100' $$ &"}})",
          orphaned, file.string()) +
      R"(
    {"say": {"id": 5, "method": "session/request_permission", "params": {"sessionId": "s", "options": []}}}
    {"await": ""}
    {"say": {"id": 4, "result": {"stopReason": "end_turn"}}}
  )");
  start();
  told("approval");
  const auto limit = patience();
  while (!fs::exists(file)) ASSERT_TRUE(limit.sleep(1ms));
  EXPECT_TRUE(turn->resolveApproval(life, {"5", "cancel", ""}));
  told();
  auto process = fakes::need(files::read(file));
  // A process that is gone has no such file, and one that has ended but isn't yet collected has an
  // empty command line; both count as ended.
  EXPECT_EQ(files::read(fmt::format("/proc/{}/cmdline", text::trim(process))).value_or(""), "");
  // Just the leftover command is ended, not the agent's program, which can take further turns.
  EXPECT_TRUE(adapter->usable());
}

TEST_F(Cursor, DescribesItself) {
  play(
      R"({"standing": "cursor/list_available_models", "say": {"id": "$/id", "result": {"models": [{"value": " m ", "name": " "}, {"value": " ", "name": "none"}]}}})");
  auto described = fakes::need(adapter->describe(patience()));
  // State "ready", version "9" from the greeting and protocol "acp/1", run together.
  EXPECT_EQ(described.health.state + described.health.version + described.health.protocolVersion, "ready9acp/1");
  EXPECT_TRUE(described.capabilities.resume);
  EXPECT_TRUE(described.capabilities.imageInput);
  // The model with a blank value is dropped. The one with a blank name stays and takes its id "m"
  // as its label.
  ASSERT_EQ(described.models.size(), 1u);
  EXPECT_EQ(described.models[0].id + described.models[0].label, "mm");
}

// The code -32000 marks a missing sign-in wherever it comes: on session/new it makes start fail,
// on session/prompt it ends a turn already begun, and refused reports it in both cases.
TEST_F(Cursor, KnowsThatItsProgramHasNoSignIn) {
  const std::string refusal = R"({"say": {"id": "$/id", "error": {"code": -32000, "message": "Sign in"}}})";
  play("{\"await\": \"session/new\"}\n" + refusal);
  EXPECT_FALSE(adapter->refused());
  EXPECT_EQ(adapter->start(life, request).error().text(), "provider RPC -32000: Sign in");
  EXPECT_TRUE(adapter->refused());

  play(std::string(begin) + refusal);
  start();
  EXPECT_THAT(told(),
              ElementsAre("status.changed running", "error provider RPC -32000: Sign in", "status.changed failed"));
  EXPECT_TRUE(adapter->refused());
}

TEST_F(Cursor, TellsWhyItCantBeUsed) {
  struct Case {
    std::string script, state, message;
    bool usable;
  };
  // Left open after "result": each case adds the result and the two braces that close the step.
  const std::string hello = R"({"standing": "initialize", "say": {"id": "$/id", "result": )";
  // Not every trouble makes the adapter unusable: an unsupported protocol version or a failed
  // model list leaves it usable, while a failed sign-in or an ended program doesn't. An initialize
  // result without a version is accepted.
  const std::vector<Case> cases = {
      {hello + R"({"protocolVersion": 2}}})", "unavailable", "Cursor ACP protocol version 2 is unsupported", true},
      {hello + R"({"authMethods": [{"id": "cursor_login"}]}}}
        {"standing": "authenticate", "say": {"id": "$/id", "error": {"code": 1, "message": "sign in"}}})",
       "unavailable", "provider RPC 1: sign in", false},
      {hello + R"({}}}
        {"standing": "cursor/list_available_models", "say": {"id": "$/id", "error": {}}})",
       "degraded", "Cursor model discovery is unavailable", true},
      {"{\"await\": \"initialize\"}\n{\"exit\": 1}", "unavailable", "Cursor has ended", false}};
  for (const auto& [script, state, message, usable] : cases) {
    // Sets up the options. The case's agent is then made without play, because the greeting would
    // already answer initialize.
    play("");
    fakes::ScriptedAgent other(script);
    options.command = other.command();
    adapter = fakes::need(CursorAdapter::start(options));
    // Describing succeeds even when the program can't be used; the trouble is told in the health.
    auto described = fakes::need(adapter->describe(patience()));
    EXPECT_EQ(described.health.state + ": " + described.health.message, state + ": " + message);
    EXPECT_EQ(adapter->usable(), usable) << message;
  }
}

}  // namespace
}  // namespace pelora::agents
