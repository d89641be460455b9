/*
 * Plays a scripted codex app-server to a CodexAdapter and checks both sides of the talk: the
 * events a turn tells the user, and the requests and answers that codex gets. A test sets options
 * and request, hands play() a script that starts the adapter, then begins a turn with start() or
 * resume(). From there told() drains events, sent() looks up a request by its method, and
 * answers() lists the replies to what codex asked. Options must be set before play() and the
 * request before the turn begins, because they are handed over there. The last tests need no turn
 * and check model listing, protocol versions, command texts and the joining of answers.
 */
#include "agents/adapters/codex/codex_adapter.h"

#include <thread>

#include "agent_turn.h"
#include "agents/adapters/answer_assembly.h"
#include "agents/adapters/codex/codex_command.h"
#include "base/text.h"
#include "ruled_approvals.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace pelora::agents {
namespace {

// Something that a tool server wants to know.
std::string elicitation(int id, std::string_view more) {
  // Two script lines: the question, then an await that holds the script until it is answered, so
  // that answers come in the order of the ids. `more` is pasted into the params object as it
  // stands, so it has to be a list of members without braces around it. The turnId is null, so the
  // adapter has just the thread to go by.
  return fmt::format(
             R"({{"say": {{"id": {}, "method": "mcpServer/elicitation/request", "params": {{"threadId": "t", "turnId": null, "serverName": "other", {}}}}}}})",
             id, more) +
         "\n{\"await\": \"\"}\n";
}
// The schema has no properties, so there is nothing to fill in and a plain yes can answer it. A
// schema that wants a value is refused instead, as the question "Who?" further down shows.
constexpr auto yesOrNo = R"("message": "Sure?", "requestedSchema": {"type": "object", "properties": {}})";

// The adapter is declared last, so the fixture lets go of it before `traces` and `options` are
// destroyed; a diagnostic callback may append to `traces`.
class Codex : public AgentTurn {
 protected:
  // Standing lines answer their method whenever it comes, without a place in the order of the
  // script. Threads get the id "t" here, which is why the scripts name "t" for what belongs to the
  // turn and another id for what doesn't.
  static constexpr std::string_view greeting = R"(
  {"standing": "initialize", "say": {"id": "$/id", "result": {}}}
  {"standing": "initialized"}
  {"standing": "thread/start", "say": {"id": "$/id", "result": {"thread": {"id": "t"}}}}
  {"standing": "thread/archive", "say": {"id": "$/id", "result": {}}}
  {"standing": "thread/unarchive", "say": {"id": "$/id", "result": {}}}
)";
  // Names the turn "u" in the reply and again in the notification. The text begins and ends with a
  // line break, so it can be joined to other script lines without two of them running together.
  static constexpr std::string_view begin = R"(
  {"await": "turn/start"}
  {"say": {"id": "$/id", "result": {"turn": {"id": "u"}}}}
  {"say": {"method": "turn/started", "params": {"threadId": "t", "turn": {"id": "u"}}}}
)";
  static constexpr std::string_view end = R"(
  {"say": {"method": "turn/completed", "params": {"threadId": "t", "turn": {"id": "u", "status": "completed"}}}}
)";

  // Greets, and starts threads by itself.
  void play(std::string_view script) {
    // The agent comes first because the command below is taken from it. Each call replaces both
    // the agent and the adapter, which lets a test call play() in a loop, once for every case.
    agent.emplace(std::string(greeting).append(script));
    options.instance = instanceOf("codex");
    options.instance.capabilities = {.textOutput = true, .tools = true, .sessions = true, .resume = true};
    options.command = agent->command();
    options.workingDirectory = "/work";
    // The adapter gets the options here. Approvals, tools, diagnostic or reconcileInterval set
    // after this line would come too late for it.
    adapter = fakes::need(CodexAdapter::start(options));
  }

  void start() { begun(fakes::need(adapter->start(life, request))); }
  void resume() {
    // The cursor is the thread's id, so it has to match the "t" that the scripts answer with.
    request.resumeCursor = "t";
    begun(fakes::need(adapter->resume(life, request)));
  }

  CodexOptions options;
  std::vector<std::string> traces;
  std::shared_ptr<CodexAdapter> adapter;
};

TEST_F(Codex, TellsATurnAsEvents) {
  // The script mixes in what has to be sorted out: a delta of the turn "old", whose "?" must not
  // show up, a path cut in two between deltas, an error told twice, and a command that completes
  // after its turn has failed.
  play(std::string(begin) + R"(
    {"say": {"method": "item/reasoning/summaryPartAdded", "params": {"threadId": "t", "turnId": "u", "itemId": "r"}}}
    {"say": {"method": "item/reasoning/summaryTextDelta", "params": {"threadId": "t", "turnId": "u", "itemId": "r", "delta": "I look"}}}
    {"say": {"method": "item/reasoning/summaryTextDelta", "params": {"threadId": "t", "turnId": "u", "itemId": "r", "delta": " first"}}}
    {"say": {"method": "item/reasoning/summaryPartAdded", "params": {"threadId": "t", "turnId": "u", "itemId": "r"}}}
    {"say": {"method": "item/reasoning/summaryTextDelta", "params": {"threadId": "t", "turnId": "u", "itemId": "r", "delta": "Then I test"}}}
    {"say": {"method": "item/completed", "params": {"threadId": "t", "turnId": "u", "item": {"id": "r", "type": "reasoning"}}}}
    {"say": {"method": "item/agentMessage/delta", "params": {"threadId": "t", "turnId": "u", "itemId": "m", "delta": "In /home"}}}
    {"say": {"method": "item/agentMessage/delta", "params": {"threadId": "t", "turnId": "old", "itemId": "m", "delta": "?"}}}
    {"say": {"method": "item/agentMessage/delta", "params": {"threadId": "t", "turnId": "u", "itemId": "m", "delta": "/ann/app/a.c"}}}
    {"say": {"method": "item/completed", "params": {"threadId": "t", "turnId": "u", "item": {"id": "m", "type": "agentMessage", "text": "In /home/ann/app/a.c"}}}}
    {"say": {"method": "item/started", "params": {"threadId": "t", "turnId": "u", "item": {"id": "c", "type": "commandExecution", "command": "/bin/bash -lc 'npm test'", "status": "inProgress"}}}}
    {"say": {"method": "turn/plan/updated", "params": {"threadId": "t", "turnId": "u", "explanation": "So", "plan": [{"step": "Look", "status": "done"}, {"step": "Do"}]}}}
    {"say": {"method": "thread/tokenUsage/updated", "params": {"threadId": "t", "turnId": "u", "tokenUsage": {"total": {"inputTokens": 9, "outputTokens": 9}, "last": {"inputTokens": 3, "outputTokens": 1}, "modelContextWindow": 100}}}}
    {"say": {"method": "error", "params": {"threadId": "t", "turnId": "u", "error": {"message": "{\"error\": {\"message\": \"no money\"}}"}}}}
    {"say": {"method": "turn/completed", "params": {"threadId": "t", "turn": {"id": "u", "status": "failed", "error": {"message": "no money"}}}}}
    {"say": {"method": "item/completed", "params": {"threadId": "t", "turnId": "u", "item": {"id": "c", "type": "commandExecution", "command": "ls", "status": "completed", "aggregatedOutput": "ok\n"}}}}
  )");
  start();
  EXPECT_THAT(told(), ElementsAre("status.changed running", "reasoning.summary I look first",
                                  "reasoning.summary Then I test", "message.delta In ", "message.delta a.c",
                                  "tool.started command: npm test ", "plan.updated So\n[done] Look\n[unknown] Do",
                                  "usage.updated 4 of 100", "error no money (refused)", "message.completed In a.c",
                                  "status.changed failed", "tool.completed command: ls ok"));
  EXPECT_EQ(sent("thread/archive")["threadId"], "t");  // codex would keep it in memory for good
}

TEST_F(Codex, TellsWhetherTheModelHasRefusedWhatItWasGiven) {
  // The first text is pasted in as the members of codex's error object, the second is the event
  // expected for it. "(refused)" marks input that the model won't take: by codex's own error kind,
  // by a JSON error inside the message, or by a status such as 413 in its text. A 429 or 401 isn't
  // marked so, but gets advice or a hint about authentication.
  const std::pair<std::string, std::string> cases[] = {
      {R"("message": "No room", "codexErrorInfo": "contextWindowExceeded")", "error No room (refused)"},
      {R"("message": "Invalid image", "codexErrorInfo": "badRequest")", "error Invalid image (refused)"},
      {R"("message": "{\"error\": {\"message\": \"too long\"}}", "codexErrorInfo": "other")",
       "error too long (refused)"},
      {R"("message": "unexpected status 413 Payload Too Large", "codexErrorInfo": "other")",
       "error unexpected status 413 Payload Too Large (refused)"},
      {R"("message": "last status: 429", "codexErrorInfo": {"responseTooManyFailedAttempts": {"httpStatusCode": 429}})",
       "error last status: 429. You may have hit a usage or rate limit: try again later, or check your plan."},
      {R"("message": "unexpected status 401 Unauthorized", "codexErrorInfo": "other")",
       "error Codex authentication is required: unexpected status 401 Unauthorized"},
  };
  std::string script(begin);
  std::vector<std::string> expected = {"status.changed running"};
  for (const auto& [error, told] : cases) {
    // Doubled braces come out as single ones. The field in the middle sits between one literal
    // brace on each side, so the members become an object.
    script +=
        fmt::format(R"({{"say": {{"method": "error", "params": {{"threadId": "t", "turnId": "u", "error": {{{}}}}}}}}})"
                    "\n",
                    error);
    expected.push_back(told);
  }
  play(script.append(end));
  start();
  // Six errors in a row don't fail the turn; what codex says in turn/completed decides its status.
  expected.emplace_back("status.changed completed");
  EXPECT_EQ(told(), expected);
}

TEST_F(Codex, KeepsTurnsOutOfTheHistoryWithWhichNobodyGoesOn) {
  request.ephemeral = true;
  // The greeting has no answer for thread/delete, since other turns archive their thread, so this
  // test brings its own.
  play(R"({"standing": "thread/delete", "say": {"id": "$/id", "result": {}}})" + std::string(begin) + std::string(end));
  start();
  told();
  EXPECT_EQ(sent("thread/delete")["threadId"], "t");
}

TEST_F(Codex, AsksTheUserAndPassesOnTheAnswers) {
  // Each await holds the script until the adapter has answered, which keeps the answers in the
  // order of the ids 0 to 4. The subAgentActivity item has to come before request 1: it makes the
  // thread "child" known as part of this turn. Nothing introduces the thread "another", so request
  // 4 is turned away.
  play(std::string(begin) + R"(
    {"say": {"id": 0, "method": "item/commandExecution/requestApproval", "params": {"threadId": "t", "turnId": "u", "command": "/bin/zsh -lc \"rm -rf '~'\"", "permissions": null, "availableDecisions": ["accept", {"amend": {}}, "cancel"]}}}
    {"await": ""}
    {"say": {"method": "item/completed", "params": {"threadId": "t", "turnId": "u", "item": {"id": "s", "type": "subAgentActivity", "agentThreadId": "child"}}}}
    {"say": {"id": 1, "method": "item/permissions/requestApproval", "params": {"threadId": "child", "permissions": {"network": true}}}}
    {"await": ""}
    {"say": {"id": 2, "method": "item/tool/requestUserInput", "params": {"threadId": "t", "turnId": "u", "questions": [{"id": "q", "question": "Which?", "options": [{"label": "Red"}, {"label": "/etc"}]}]}}}
    {"await": ""}
    {"say": {"id": 3, "method": "item/tool/call", "params": {"threadId": "t"}}}
    {"await": ""}
    {"say": {"id": 4, "method": "item/fileChange/requestApproval", "params": {"threadId": "another"}}}
    {"await": ""}
  )" + std::string(end));
  start();
  EXPECT_THAT(told("approval.requested"), Contains("approval.requested 0 command execution: rm -rf '~'"));
  EXPECT_TRUE(turn->resolveApproval(life, {"0", "deny", "once"}));
  // An approval can be settled once. The second call returns false and leaves the first answer as
  // it is.
  EXPECT_FALSE(turn->resolveApproval(life, {"0", "allow", "once"}));
  EXPECT_THAT(told("approval.requested"),
              ElementsAre("approval.resolved 0 command execution: deny", "approval.requested 1 permission grant: "));
  EXPECT_TRUE(turn->resolveApproval(life, {"1", "allow", "session"}));
  EXPECT_THAT(told("question.requested"),
              ElementsAre("approval.resolved 1 permission grant: allow", "question.requested q Which?"));
  // The answer "1" matches neither label, so it counts as a position from zero: 0 is "Red", 1 is
  // "/etc".
  EXPECT_TRUE(turn->resolveQuestion(life, {"q", "1"}));
  EXPECT_THAT(told(), ElementsAre("question.resolved q Which?/etc", "status.changed completed"));

  // Allowing for the session still grants codex the permissions for this turn alone. The tool call
  // and the request of the foreign thread get -32601, JSON-RPC's "method not found", and no event
  // is told for them.
  EXPECT_THAT(answers(), ElementsAre(R"({"decision":"decline"})", R"({"permissions":{"network":true},"scope":"turn"})",
                                     R"({"answers":{"q":{"answers":["/etc"]}}})", "-32601", "-32601"));
}

TEST_F(Codex, TakesAnswersThatAreNumbersForWhatTheyShow) {
  play(std::string(begin) + R"(
    {"say": {"id": 2, "method": "item/tool/requestUserInput", "params": {"threadId": "t", "turnId": "u", "questions": [{"id": "q", "question": "How many?", "options": [{"label": "1"}, {"label": "2"}]}]}}}
    {"await": ""}
  )" + std::string(end));
  start();
  told("question.requested");
  // The labels are numbers themselves here, and a label goes before a position. As a position, "1"
  // would have chosen "2".
  EXPECT_TRUE(turn->resolveQuestion(life, {"q", "1"}));
  told();
  EXPECT_THAT(answers(), ElementsAre(R"({"answers":{"q":{"answers":["1"]}}})"));
}

TEST_F(Codex, AsksForToolServersWhatCanBeAnsweredWithAYes) {
  // Five questions of one server. The first comes while its tool "edit" is running and is told
  // under the tool's name, the next two under the server's alone. The last two want a name typed
  // in or a page visited, which no yes can answer.
  play(
      std::string(begin) +
      R"({"say": {"method": "item/started", "params": {"threadId": "t", "turnId": "u", "item": {"id": "m", "type": "mcpToolCall", "server": "other", "tool": "edit", "status": "inProgress"}}}}
      )" +
      elicitation(
          0,
          R"("_meta": {"persist": ["session"], "tool_params": {"who": "me"}}, "message": "Run \"edit\"?", "requestedSchema": {"properties": {}})") +
      elicitation(1, yesOrNo) + elicitation(2, yesOrNo) +
      elicitation(3, R"("message": "Who?", "requestedSchema": {"properties": {"name": {"type": "string"}}})") +
      elicitation(4, R"("message": "Sign in", "mode": "url", "url": "https://a.test")") + std::string(end));
  start();
  EXPECT_EQ(told("approval.requested").back(), "approval.requested 0 mcp__other__edit: ");
  EXPECT_TRUE(turn->resolveApproval(life, {"0", "allow", "session"}));
  // The session's allowance for "edit" doesn't settle a question that is told for the server as a
  // whole, so the user is asked again.
  EXPECT_EQ(told("approval.requested").back(), "approval.requested 1 mcp__other: ");
  EXPECT_TRUE(turn->resolveApproval(life, {"1", "allow", "once"}));
  told("approval.requested");
  EXPECT_TRUE(turn->resolveApproval(life, {"2", "deny", "once"}));
  EXPECT_THAT(told(), ElementsAre("approval.resolved 2 mcp__other: deny", "status.changed completed"));
  // Accepting for the session and accepting once send codex the same answer, so it isn't told that
  // the user's choice should last. A refusal has null as its content instead of an empty object.
  EXPECT_THAT(answers(), ElementsAre(R"({"action":"accept","content":{}})", R"({"action":"accept","content":{}})",
                                     R"({"action":"decline","content":null})", "-32601", "-32601"));
}

TEST_F(Codex, RunsNoOtherToolServersInATurnThatOnlyReads) {
  request.workspaceAccess = "read-only";
  // The same question reaches the user in the test before this one. Here the read-only access
  // alone makes the adapter refuse it without an event.
  play(std::string(begin) + elicitation(0, yesOrNo) + std::string(end));
  start();
  EXPECT_THAT(told(), ElementsAre("status.changed running", "status.changed completed"));
  EXPECT_THAT(answers(), ElementsAre("-32601"));
}

TEST_F(Codex, AsksTheUserOnlyForWhatNoRuleSettles) {
  options.approvals = std::make_shared<RuledApprovals>();
  request.runID = "r1";
  // The file changes are asked about by itemId alone, without a path. The adapter can judge them
  // only by the items that were started earlier, so the script has to tell those first.
  constexpr std::string_view asks[] = {
      R"("method": "item/commandExecution/requestApproval", "params": {"threadId": "t", "turnId": "u", "command": "npm test"})",
      R"("method": "item/commandExecution/requestApproval", "params": {"threadId": "t", "turnId": "u", "command": "git push"})",
      R"("method": "item/fileChange/requestApproval", "params": {"threadId": "t", "turnId": "u", "itemId": "inside"})",
      R"("method": "item/fileChange/requestApproval", "params": {"threadId": "t", "turnId": "u", "itemId": "moved"})",
      R"("method": "item/fileChange/requestApproval", "params": {"threadId": "t", "turnId": "u", "itemId": "deleted"})"};
  std::string script(begin);
  // Each text begins with the value of "id" and goes on with further members of the item. "moved"
  // starts within the project but ends in /home/ann/.bashrc, so the place it moves to has to count
  // as well.
  for (
      auto change :
      {R"("inside", "changes": [{"path": "/home/ann/app/a", "kind": {"type": "delete"}}])",
       R"("moved", "changes": [{"path": "/home/ann/app/a", "kind": {"type": "update", "move_path": "/home/ann/.bashrc"}}])",
       R"("deleted", "changes": [{"path": "/home/ann/diary", "kind": {"type": "delete"}}])"}) {
    script += fmt::format(
        R"({{"say": {{"method": "item/started", "params": {{"threadId": "t", "turnId": "u", "item": {{"type": "fileChange", "id": {}}}}}}}}})",
        change);
    script += "\n";
  }
  // The ids follow the order of the array, 0 to 4, and so do the answers checked at the end.
  for (int id = 0; auto ask : asks) {
    script += fmt::format("{{\"say\": {{\"id\": {}, {}}}}}\n{{\"await\": \"\"}}\n", id++, ask);
  }
  play(script + std::string(end));
  start();
  std::vector<std::string> asked;
  // The events are popped here instead of through told(), because the tool and the reason of the
  // approval are needed. Each one has to be resolved at once, or the script would stay at its
  // await and the later questions would never come.
  while (auto event = events->pop(patience())) {
    if (event->kind != "approval.requested") continue;
    const auto& approval = *event->data.approval;
    asked.push_back(fmt::format("{} {} {}", approval.requestID, approval.call.tool, approval.reason));
    EXPECT_TRUE(turn->resolveApproval(life, {approval.requestID, "deny", "once"}));
  }
  EXPECT_THAT(asked, ElementsAre(HasSubstr("0 Bash"), HasSubstr("3 Write Writing outside"),
                                 HasSubstr("4 Delete Writing outside")))
      << "a command that asks would leave codex's sandbox";
  // Answers 0, 3 and 4 are the user's refusals. 1 and 2 never came up as questions: the rules
  // decline "git push" and accept the deletion within the project.
  EXPECT_THAT(answers(),
              ElementsAre(R"({"decision":"decline"})", R"({"decision":"decline"})", R"({"decision":"accept"})",
                          R"({"decision":"decline"})", R"({"decision":"decline"})"));
}

TEST_F(Codex, LeavesATraceOfWhatItSaysWithoutTheWords) {
  // Has to be set before play(), which hands the options to the adapter.
  options.diagnostic = [this](std::string_view line) { traces.emplace_back(line); };
  // The word "hidden" stands in a delta, in a warning and in a command, and none of the trace
  // lines may contain it. The empty reason checks that a field which is there but blank is traced
  // as not present.
  play(std::string(begin) + R"(
    {"say": {"method": "item/agentMessage/delta", "params": {"threadId": "t", "turnId": "u", "itemId": "m", "delta": "hidden"}}}
    {"say": {"method": "warning", "params": {"threadId": "another", "delta": "hidden"}}}
    {"say": {"id": 6, "method": "applyPatchApproval", "params": {"threadId": "another"}}}
    {"await": ""}
    {"say": {"id": 7, "method": "execCommandApproval", "params": {"threadId": "t", "command": ["hidden"], "reason": ""}}}
    {"await": ""}
  )" + std::string(end));
  start();
  told("approval.requested");
  EXPECT_TRUE(turn->resolveApproval(life, {"7", "deny", "once"}));
  told();
  // The callback appends to `traces` without a lock, so the adapter is let go before the list is
  // read.
  adapter.reset();
  const std::string nothing = R"( item="" item_id="" delta_chars=0 delta_hash="" item_text_chars=0 item_text_hash="")";
  // Of the texts just length and hash remain: delta_chars=6 counts the letters of "hidden". Field
  // names are listed by alphabet, not in the order in which they came. The delta that belongs to
  // the turn leaves no line, while the foreign warning that was dropped does.
  EXPECT_THAT(
      traces,
      ElementsAre(
          R"(codex_turn_bound resume=false thread="t" turn="u")",
          R"(codex_rpc_route result=accepted method="turn/started" thread="t" turn="u")" + nothing,
          R"(codex_rpc_route result=dropped method="warning" thread="another" turn="" item="" item_id="" delta_chars=6 delta_hash="e564b4081d7a" item_text_chars=0 item_text_hash="")",
          R"(codex_server_request_route result=dropped method="applyPatchApproval" thread="another" turn="" fields="threadId")",
          R"(codex_approval_request method="execCommandApproval" request="7" fields="command,reason,threadId" command_shape="array" reason_present=false cwd_present=false permissions_present=false session_available=true)",
          R"(codex_rpc_route result=accepted method="turn/completed" thread="t" turn="u")" + nothing));
}

TEST_F(Codex, HearsWhatComesBeforeTheTurnHasAName) {
  // Codex starts the turn and asks a question before it replies to turn/start. At that point the
  // adapter can't know that "u" is its turn, so it has to keep both until the reply names it;
  // lost, the question would hold up codex for good. The request also names its thread as
  // conversationId and brings its command as an array.
  play(R"(
    {"await": "turn/start"}
    {"say": {"method": "turn/started", "params": {"threadId": "t", "turn": {"id": "u"}}}}
    {"say": {"id": 5, "method": "execCommandApproval", "params": {"conversationId": "t", "command": ["ls", "-l"]}}}
    {"say": {"id": "$/id", "result": {"turn": {"id": "u"}}}}
    {"await": ""}
  )" + std::string(end));
  start();
  // What was kept is told in the order in which it came, so the turn runs before it asks.
  EXPECT_THAT(told("approval.requested"),
              ElementsAre("status.changed running", "approval.requested 5 command execution: ls -l"));
  EXPECT_TRUE(turn->resolveApproval(life, {"5", "allow", "session"}));
  EXPECT_THAT(told(), ElementsAre("approval.resolved 5 command execution: allow", "status.changed completed"));
  EXPECT_THAT(answers(), ElementsAre(R"({"decision":"accept"})"));
}

TEST_F(Codex, InterruptsWhenCodexLetsIt) {
  // The reply names the turn, but turn/started follows only after a pause, so the interrupt is
  // wanted while codex hasn't yet said that the turn runs.
  play(R"(
    {"await": "turn/start"}
    {"say": {"id": "$/id", "result": {"turn": {"id": "u"}}}}
    {"pause": 100}
    {"say": {"method": "turn/started", "params": {"threadId": "t", "turn": {"id": "u"}}}}
    {"await": "turn/interrupt"}
    {"say": {"id": "$/id", "result": {}}}
  )");
  start();
  EXPECT_TRUE(turn->interrupt(patience()));
  // The script never sends turn/completed. The answered interrupt is enough for the turn to end as
  // interrupted.
  EXPECT_THAT(told(), ElementsAre("status.changed running", "status.changed interrupted"));
  EXPECT_EQ(sent("turn/interrupt"), (json::Value{{"threadId", "t"}, {"turnId", "u"}}));
  // Stopping a turn that is over succeeds, as there is nothing left to do, but steering it is an
  // error, because the text would reach nobody.
  EXPECT_TRUE(turn->stop(patience()));
  EXPECT_EQ(turn->steer(patience(), "on").error().text(), "Codex execution segment is not active");
}

TEST_F(Codex, StopsWhenNobodyWantsTheTurnAnyMore) {
  play(std::string(begin) + R"(
    {"await": "turn/interrupt"}
    {"say": {"id": "$/id", "result": {}}}
  )");
  start();
  // Takes "status.changed running" out of the queue, so that the empty list below speaks of what
  // follows the cancelling.
  told("status");
  life.cancel();
  // Whoever cancelled no longer listens, so the events end without a last status, though codex is
  // still told to stop.
  EXPECT_THAT(told(), ElementsAre());
  EXPECT_EQ(sent("turn/interrupt")["turnId"], "u");
}

TEST_F(Codex, IsDoneWithATurnThatWasStoppedAsItBeganWhenItsEventsEnd) {
  play(R"(
    {"await": "turn/start"}
    {"pause": 100}
    {"say": {"id": "$/id", "result": {"turn": {"id": "u"}}}}
    {"say": {"method": "turn/started", "params": {"threadId": "t", "turn": {"id": "u"}}}}
    {"await": "turn/interrupt"}
    {"say": {"id": "$/id", "result": {}}}
  )");
  // Cancels while start() waits for its reply, which the pause in the script holds back. Waiting
  // until turn/start was sent makes sure that codex has a turn to stop. The thread is joined when
  // the test body ends, before the fixture it uses goes away.
  std::jthread stopping([this] {
    while (sent("turn/start").is_null()) std::this_thread::yield();
    life.cancel();
  });
  start();
  // Once the events have ended, the interrupt must already have been sent; the next line looks for
  // it without waiting.
  told();
  EXPECT_EQ(sent("turn/interrupt")["turnId"], "u");
}

TEST_F(Codex, ThatEndsTakesItsCommandsAlongAndFailsTheTurn) {
  fakes::Folder folder;
  auto file = folder.path() / "process";
  // The command runs in a session of its own through setsid, so ending codex's process group
  // wouldn't reach it. It writes its process id to a second file and renames that, so the file is
  // complete as soon as it can be found. The exec keeps the id for the sleep that follows.
  play(
      std::string(begin) +
      fmt::format(
          R"({{"run": "export F=\"{0}\"; exec setsid sh -c 'echo $$ > \"$F.new\"; mv \"$F.new\" \"$F\"; exec sleep 100'"}}
    {{"find": "{0}"}})",
          file.string()) +
      R"(
    {"say": {"method": "item/agentMessage/delta", "params": {"threadId": "t", "turnId": "u", "itemId": "m", "delta": "Hel"}}}
    {"exit": 1}
  )");
  start();
  // What was said so far is kept: "Hel" is completed as the message before the error and the
  // failed status.
  EXPECT_THAT(told(), ElementsAre("status.changed running", "message.delta Hel", "message.completed Hel",
                                  "error Codex ended before it had finished.", "status.changed failed"));
  EXPECT_FALSE(adapter->usable());
  auto process = fakes::need(files::read(file));
  // A process that is gone has no such file, and one that is dead but not yet collected has an
  // empty one. Both read as "", while a living sleep would show its command line.
  EXPECT_EQ(files::read(fmt::format("/proc/{}/cmdline", text::trim(process))).value_or(""), "");
}

TEST_F(Codex, ThatNeverStopsTalkingIsEnded) {
  // One character more than longestTurnText, in a single delta. None of it is told, neither as a
  // delta nor as a completed message, and the adapter can't be used for another turn afterwards.
  play(std::string(begin) + R"(
    {"say": {"method": "item/agentMessage/delta", "params": {"threadId": "t", "turnId": "u", "itemId": "m", "delta": ")" +
       std::string(longestTurnText + 1, 'x') + R"("}}}
    {"await": "turn/interrupt"}
  )");
  start();
  EXPECT_THAT(told(), ElementsAre("status.changed running", "error The agent's answer had no end, so it was stopped.",
                                  "status.changed failed"));
  EXPECT_FALSE(adapter->usable());
}

TEST_F(Codex, AsksAboutATurnOfWhoseEndNothingWasHeard) {
  // The script never says that the turn has ended, so the adapter has to ask with thread/read. A
  // short interval keeps the test from waiting long.
  options.reconcileInterval = 20ms;
  // The turn is looked up by its id: 7 isn't even an object and has to be passed over, and the
  // failed "old" must not decide the status of "u".
  play(std::string(begin) + R"(
    {"standing": "thread/read", "say": {"id": "$/id", "result": {"thread": {"turns": [7, {"id": "old", "status": "failed"}, {"id": "u", "status": "completed"}]}}}}
  )");
  start();
  EXPECT_THAT(told(), ElementsAre("status.changed running", "status.changed completed"));
}

TEST_F(Codex, GoesOnWithAThreadAfterItsOldTurn) {
  // With both chosen, the script can do without answers to model/list and config/read, which the
  // next test gives for resumed threads that leave a choice open.
  request.modelID = request.reasoningEffort = "chosen";
  // The order matters. The first resume fails because the thread is archived, the greeting answers
  // thread/unarchive, and the second resume works. It shows turn "b" still in progress, which has
  // to be interrupted before turn/start, while the completed "a" is left alone. The warning
  // belongs to the old turn and isn't told.
  play(R"(
    {"await": "thread/resume"}
    {"say": {"id": "$/id", "error": {"code": 1, "message": "session t is archived"}}}
    {"await": "thread/resume"}
    {"say": {"id": "$/id", "result": {"thread": {"id": "t", "status": {"type": "active"}, "turns": [{"id": "a", "status": "completed"}, {"id": "b", "status": "inProgress"}]}}}}
    {"await": "turn/interrupt"}
    {"say": {"id": "$/id", "result": {}}}
    {"say": {"method": "warning", "params": {"threadId": "t", "message": "of the old turn"}}}
  )" + std::string(begin) +
       std::string(end));
  resume();
  EXPECT_THAT(told(), ElementsAre("status.changed running", "status.changed completed"));
  EXPECT_EQ(sent("turn/interrupt")["turnId"], "b");
}

// Its thread stays with what was chosen for the last turn.
TEST_F(Codex, GoesBackToWhatTheUserUsuallyWorksWith) {
  // `own` is the user's codex configuration as JSON, and `told` is the model and effort that
  // turn/start must carry. A choice in the request goes first, then the configuration, then the
  // model marked as default. An effort that neither gives is the default of the model taken: "b"
  // in the configuration with a null effort becomes "b high". The model "own" isn't in the list
  // and is still passed on.
  struct Case {
    std::string own, model, effort, told;
  };
  const Case cases[] = {
      {"{}", "", "", "a low"},
      {"{}", "b", "", "b high"},
      {"{}", "", "max", "a max"},
      {R"({"model": "b", "model_reasoning_effort": null})", "", "", "b high"},
      {R"({"model": "own", "model_reasoning_effort": "minimal"})", "", "", "own minimal"},
  };
  for (const auto& [own, model, effort, expected] : cases) {
    play(
        R"({"standing": "model/list", "say": {"id": "$/id", "result": {"data": [{"id": "b", "defaultReasoningEffort": "high"}, {"id": "a", "defaultReasoningEffort": "low", "isDefault": true}]}}}
            {"standing": "config/read", "say": {"id": "$/id", "result": {"config": )" +
        own + R"(}}}
            {"standing": "thread/resume", "say": {"id": "$/id", "result": {"thread": {"id": "t"}}}}
    )" + std::string(begin) +
        std::string(end));
    // The request outlives each round, so both fields are set every time, even to nothing;
    // otherwise the "b" of the second case would leak into the third.
    request.modelID = model;
    request.reasoningEffort = effort;
    resume();
    told();
    auto turn = sent("turn/start");
    EXPECT_EQ(turn.value("model", "") + " " + turn.value("effort", ""), expected);
  }
}

TEST_F(Codex, SaysThatItHasForgottenAThread) {
  request.modelID = request.reasoningEffort = "chosen";
  play(R"(
    {"await": "thread/resume"}
    {"say": {"id": "$/id", "error": {"code": -32600, "message": "no rollout found for thread id t"}}}
  )");
  // Calls the adapter itself, because resume() of the fixture expects a turn and here the error is
  // what counts. A caller can tell by notFound that the thread is gone, rather than that codex
  // failed.
  request.resumeCursor = "t";
  EXPECT_TRUE(adapter->resume(life, request).error().is(errors::notFound));
}

TEST_F(Codex, IsToldOfTheProjectsPython) {
  fakes::Folder project;
  fakes::need(files::makeFolders(project.path() / ".venv"));
  // An empty pyvenv.cfg is enough for the folder to count as a Python environment. The project has
  // to be a real folder, since the adapter looks for it on disk.
  fakes::need(files::replace(project.path() / ".venv/pyvenv.cfg", ""));
  request.workingDirectory = project.path();
  play(std::string(begin) + std::string(end));
  start();
  told();
  EXPECT_THAT(sent("thread/start").dump(), Not(HasSubstr(".venv")));  // it may bring a "git"
  EXPECT_THAT(sent("turn/start").dump(), HasSubstr(".venv/bin/python -m pytest"));
}

TEST_F(Codex, IsToldWhatTheTurnMayDo) {
  struct Case {
    std::string posture, access, approvals, sandbox;
    json::Value policy;
  };
  // Posture and access together decide on approvals and sandbox. The sandbox is said twice, as a
  // word when the thread starts and as an object with each turn. For accepted edits the writable
  // root is the worktree /home/ann, not just the project below it.
  const std::vector<Case> cases = {
      {"ask", "read-only", "untrusted", "read-only", {{"type", "readOnly"}}},
      {"auto-outward", "workspace-write", "never", "danger-full-access", {{"type", "dangerFullAccess"}}},
      {"auto-accept-edits",
       "",
       "on-request",
       "workspace-write",
       {{"type", "workspaceWrite"}, {"writableRoots", json::Value::array({"/home/ann"})}}}};
  request.worktree = "/home/ann";  // around the project
  json::Value config{{"allow_login_shell", false}};
  // The project and every folder above it up to the root are marked untrusted.
  for (const auto* place : {"/home/ann/app", "/home/ann", "/home", "/"}) {
    config["projects"][place]["trust_level"] = "untrusted";
  }
  for (const auto& [posture, access, approvals, sandbox, policy] : cases) {
    request.permissionPosture = posture;
    request.workspaceAccess = access;
    request.instructions = "Be brief";
    play(std::string(begin) + std::string(end));
    start();
    told();
    // Whole objects are compared, so a member that is sent in addition fails the test too. That is
    // how it shows that no model or effort is sent when none was chosen, while serviceTier is sent
    // as null.
    EXPECT_EQ(sent("thread/start"), (json::Value{{"cwd", "/home/ann/app"},
                                                 {"approvalPolicy", approvals},
                                                 {"sandbox", sandbox},
                                                 {"serviceName", "pelora"},
                                                 {"approvalsReviewer", "user"},
                                                 {"config", config}}));
    auto text = json::Value{{"type", "text"}, {"text", "Be brief\n\nUser request:\nhi"}};
    EXPECT_EQ(sent("turn/start"), (json::Value{{"threadId", "t"},
                                               {"input", json::Value::array({text})},
                                               {"approvalPolicy", approvals},
                                               {"sandboxPolicy", policy},
                                               {"serviceTier", nullptr}}));
  }
  request.permissionPosture = "ask";
  request.workspaceAccess = "";
  // Asking without a given access is refused before a thread is started, whereas the same posture
  // works for a turn that only reads.
  EXPECT_THAT(adapter->start(life, request).error().text(), HasSubstr("Supervised is unavailable"));
}

TEST_F(Codex, AnswersAProgramWithoutAskingAnybody) {
  request.profile = "structured";
  request.workspaceAccess = "read-only";
  play(std::string(begin) + R"(
    {"say": {"id": 1, "method": "item/commandExecution/requestApproval", "params": {"threadId": "t", "turnId": "u", "command": "npm test"}}}
    {"await": ""}
    {"say": {"method": "item/completed", "params": {"threadId": "t", "turnId": "u", "item": {"id": "m", "type": "agentMessage", "text": "I look."}}}}
    {"say": {"method": "item/completed", "params": {"threadId": "t", "turnId": "u", "item": {"id": "n", "type": "agentMessage", "text": "{\"password\": \"/home/ann/app/a\"}"}}}}
  )" + std::string(end));
  start();
  EXPECT_THAT(told(), ElementsAre("status.changed running", R"(message.completed {"password": "/home/ann/app/a"})",
                                  "status.changed completed"));
  EXPECT_THAT(answers(), ElementsAre("-32601"));
  auto thread = sent("thread/start");
  EXPECT_EQ(thread["approvalPolicy"].dump() + thread["sandbox"].dump(), R"("never""read-only")");
  EXPECT_EQ(thread["config"]["project_doc_max_bytes"], 0);  // no instructions of what it judges
}

TEST_F(Codex, AsksForToolsOfOursThatTheUserShallAllow) {
  request.workspaceAccess = "read-only";
  // The third list names the tools that the user has to allow. "import" becomes a tool with the
  // mode "prompt", while the others of this server are approved by default.
  options.tools = [](auto&, auto&) -> Result<TurnTools> { return TurnTools{{"bridge"}, {}, {"import"}}; };
  play(std::string(begin) + R"(
    {"say": {"id": 0, "method": "mcpServer/elicitation/request", "params": {"threadId": "t", "turnId": "u", "serverName": "pelora", "_meta": {"tool_params": {"file": "/home/ann/.ssh/id_rsa"}}, "message": "Run \"import\"?", "requestedSchema": {"properties": {}}}}}
    {"await": ""}
  )" + std::string(end));
  start();
  auto server = sent("thread/start")["config"]["mcp_servers"]["pelora"];
  EXPECT_EQ(server["default_tools_approval_mode"], "approve");
  EXPECT_EQ(server["required"], true) << "codex would work without them, and tell of what it couldn't make";
  EXPECT_EQ(server["tools"].dump(), R"({"import":{"approval_mode":"prompt"}})");
  // Takes the running status, so that the next event is the approval.
  told("status");
  auto asked = events->pop(patience())->data.approval.value();
  // The reason shows the arguments in full below the message, so the user sees which file is
  // meant. Though the turn only reads, the question is asked, because it comes from the server
  // "pelora" and not from a foreign one.
  EXPECT_EQ(asked.reason, "Run \"import\"?\n{\"file\":\"/home/ann/.ssh/id_rsa\"}");
  EXPECT_EQ(asked.call.input["file"].text, R"("/home/ann/.ssh/id_rsa")");
  EXPECT_TRUE(turn->resolveApproval(life, {"0", "deny", "once"}));
  told();
}

TEST_F(Codex, TellsRulesWhichFilesItWouldChange) {
  play(std::string(begin) + R"(
    {"say": {"method": "item/started", "params": {"threadId": "t", "turnId": "u", "item": {"id": "f", "type": "fileChange", "changes": [{"path": "/home/ann/.bashrc"}], "status": "inProgress"}}}}
    {"say": {"id": 0, "method": "item/fileChange/requestApproval", "params": {"threadId": "t", "turnId": "u", "itemId": "f"}}}
    {"await": ""}
  )" + std::string(end));
  start();
  // Events without an approval leave this empty, so the loop passes over the status and the
  // started tool.
  std::optional<runtime::ApprovalEvent> asked;
  while (!asked) asked = events->pop(patience())->data.approval;
  // The request itself names just the item "f"; the path comes from the item/started before it. A
  // change without a kind counts as writing, and the paths are kept as a JSON array.
  EXPECT_EQ(asked->call.tool + asked->call.input["paths"].text, R"(Write["/home/ann/.bashrc"])");
  EXPECT_TRUE(turn->resolveApproval(life, {"0", "deny", "once"}));
  told();
}

TEST_F(Codex, TakesChosenEffortAndSpeedBeforeItHasToldItsModels) {
  request.modelID = "m";
  request.reasoningEffort = "high";
  request.serviceTier = "fast";
  play(std::string(begin) + std::string(end));
  start();
  told();
  auto turn = sent("turn/start");
  // No models were listed, so nothing could be checked against them, and the three values go out
  // as they were chosen.
  EXPECT_EQ(turn["model"].dump() + turn["effort"].dump() + turn["serviceTier"].dump(), R"("m""high""fast")");
}

TEST_F(Codex, DescribesItsModels) {
  // The second entry has no model name and is left out. The first has spaces around its name,
  // which are cut, and no display name, so its id serves as the label too.
  play(R"(
    {"standing": "model/list", "say": {"id": "$/id", "result": {"data": [{"model": " m1 ", "supportedReasoningEfforts": [{"reasoningEffort": "low"}], "defaultReasoningEffort": "low", "serviceTiers": [{"id": "priority"}], "inputModalities": ["text", "image"]}, {"displayName": "none"}]}}}
  )");
  auto described = fakes::need(adapter->describe(patience()));
  ASSERT_EQ(described.models.size(), 1u);
  const auto& model = described.models[0];
  EXPECT_EQ(model.id + model.label, "m1m1");
  // Codex calls the tier "priority", the user is offered it as "fast".
  EXPECT_THAT(model.speedTiers, ElementsAre("fast"));
  EXPECT_EQ(model.controls.size(), 2u);
  // play() names no image input among the capabilities, so this comes from the modalities of the
  // listed model.
  EXPECT_TRUE(described.capabilities.imageInput);
}

TEST(CodexProtocol, ThatIsTooNewIsRefused) {
  // Just the major number counts: "2.0" is above 1 and refused, "v1.9" is 1 after its leading
  // letter. "next" has no number to compare and is let through.
  for (const auto& [version, works] : std::map<std::string, bool>{{"2.0", false}, {"v1.9", true}, {"next", true}}) {
    fakes::ScriptedAgent agent(R"({"standing": "model/list", "say": {"id": "$/id", "result": {}}}
      {"standing": "initialize", "say": {"id": "$/id", "result": {"protocolVersion": ")" +
                               version + "\"}}}");
    CodexOptions options;
    options.instance = {.id = "i", .provider = "codex", .label = "l", .runnerID = "r", .location = "desktop"};
    options.instance.health = {.state = "ready", .checkedAt = Time::now()};
    options.command = agent.command();
    options.workingDirectory = "/work";
    // Starting works with each version; the refusal comes from describe(). The adapter is declared
    // after the agent, so this reference to it goes first at the end of each round.
    auto adapter = fakes::need(CodexAdapter::start(options));
    auto described = adapter->describe(patience());
    EXPECT_EQ(described.has_value(), works);
    if (!works) {
      EXPECT_EQ(described.error().text(), "Codex app-server protocol 2.0 is newer than supported major 1");
    }
  }
}

TEST(CodexTexts, CommandsAreShownWithoutTheShellAroundThem) {
  // The commands are JSON texts, either a string or an array. In the second case JSON first turns
  // \\\" into \", and removing the shell's double quotes then leaves a plain quote, while \n stays
  // a backslash and a letter. Without -lc, or with a quote that isn't closed, the text is shown
  // unchanged. An array that isn't a shell call is joined with spaces, and an object or nothing
  // gives an empty text.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {R"("/bin/bash -lc 'npm test'")", "npm test"},
      {R"("/bin/bash -lc \"echo 'it''s' \\\"x\\\" \\n | wc\"")", R"(echo 'it''s' "x" \n | wc)"},
      {R"("bash -lc ls")", "ls"},
      {R"("bash run.sh 'a b'")", "bash run.sh 'a b'"},
      {R"("bash -lc 'not closed")", "bash -lc 'not closed"},
      {R"(["/usr/bin/zsh", "-lc", "rm -rf ~"])", "rm -rf ~"},
      {R"(["git", "commit", "-m"])", "git commit -m"},
      {R"({"a": 1})", ""},
      {"", ""}};
  for (const auto& [command, shown] : cases) EXPECT_EQ(codexCommand({command}), shown) << command;
}

TEST(CodexTexts, AnAnswerOfSeveralItemsReadsAsOne) {
  AnswerAssembly answer;
  EXPECT_EQ(answer.add("a", "One\n"), "One\n");
  // add() returns what has to be shown next, including the gap between items. Two line breaks
  // should part them: "One\n" already ends with one, so one is added here, and "\n\nThr" brings
  // both itself.
  EXPECT_EQ(answer.add("b", "Two"), "\nTwo");
  EXPECT_EQ(answer.add("c", "\n\nThr"), "\n\nThr");
  // The completed text replaces what was streamed for its item, so "One\n" becomes "One." at its
  // old place. An item that was never streamed is appended at the end.
  answer.complete("a", "One.");
  answer.complete("never streamed", "Last");
  EXPECT_EQ(answer.text(), "One.\n\nTwo\n\nThr\n\nLast");
}

TEST(CodexTexts, WhatIsStreamedAgainStandsOnce) {
  AnswerAssembly answer;
  EXPECT_EQ(answer.add("a", "Hello w"), "Hello w");
  answer.startAgain();
  // "Hel" has been shown as the start of "Hello w", so nothing new is returned.
  EXPECT_EQ(answer.add("b", "Hel"), "");
  answer.startAgain();
  // Compared with the longest text shown, "Hello w", and not with the shorter second attempt: 7 of
  // the 9 characters are known and "or" remains.
  EXPECT_EQ(answer.add("c", "Hello wor"), "or");
  EXPECT_EQ(answer.add("c", "ld"), "ld");
  answer.startAgain();
  // This attempt doesn't begin like the text already shown, which can't be taken back, so it is
  // streamed below it after a gap. The final text holds the last attempt alone.
  EXPECT_EQ(answer.add("d", "Good day"), "\n\nGood day");
  EXPECT_EQ(answer.text(), "Good day");
}

}  // namespace
}  // namespace pelora::agents
