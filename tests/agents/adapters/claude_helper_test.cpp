#include "agents/adapters/claude/claude_helper.h"

#include "base/queue.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/scripted_agent.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::agents {
namespace {

using fakes::patience;

std::string say(std::string_view message) { return fmt::format("{{\"say\": {}}}\n", text::onOneLine(message)); }

std::string awaitMessage(std::string_view type) { return fmt::format("{{\"await\": \"{}\"}}\n", type); }

std::string write(std::string_view content) {
  return say(fmt::format(R"({{"type": "assistant", "message": {{"usage": {{}}, "content": [{}]}}}})", content));
}

// Asks for permission, and waits for the answer.
std::string ask(std::string_view id, std::string_view tool, std::string_view input) {
  constexpr auto question = R"({{"type": "control_request", "request_id": "{}",
                                 "request": {{"subtype": "can_use_tool", "tool_name": "{}", "input": {}}}}})";
  return say(fmt::format(question, id, tool, input)) + awaitMessage("control_response");
}

const std::string agree = awaitMessage("control_request") + say(R"({"type": "control_response", "response":
                              {"subtype": "success", "request_id": "$/request_id", "response": {}}})");
const std::string begun = agree + awaitMessage("user") + say(R"({"type": "system", "subtype": "init"})");
const std::string done = say(R"({"type": "result", "is_error": false})");
const std::string failed = say(R"({"type": "result", "is_error": true})");

std::string brief(const ClaudeEvent& event) {
  auto brief = event.type + " " + event.text + event.summary + event.status + event.code;
  if (event.tool) brief += event.tool->name + " " + event.tool->status;
  if (event.permission) brief += event.permission->action + ": " + event.permission->command + event.permission->reason;
  if (event.question) brief += event.question->prompt + " " + text::join(event.question->options, "|");
  return brief;
}

// The real helper, with a `claude` that follows a script.
class ClaudeHelperTest : public testing::Test {
 protected:
  void start(const std::string& script) {
    claude.emplace(script);
    auto program = folder.path() / "claude";
    auto start = fmt::format("#!/bin/sh\necho \"$VIRTUAL_ENV $*\" >\"{}\"\nexec '{}'\n", options, SCRIPTED_AGENT);
    fakes::need(files::replace(program, start, 0700));
    auto command = claude->command({CLAUDE_HELPER});
    command.program = "node";
    command.environment->set("PELORA_CLAUDE_CLI_PATH", program);
    helper = fakes::need(ClaudeHelper::start(command, {}));
    request.workingDirectory = folder.path();
  }
  void begin(const std::string& script) {
    start(script);
    session = fakes::need(helper->begin(patience(), request, [this](auto& event) { events.offer(event); }));
  }

  // What happens until the turn is over.
  std::vector<std::string> rest(const std::function<void(const ClaudeEvent&)>& answer = {}) {
    std::vector<std::string> told;
    while (auto event = events.pop(patience())) {
      told.push_back(brief(*event));
      if (answer) answer(*event);
      if (event->isLast()) break;
    }
    return told;
  }

  fakes::Folder folder;
  const std::string options = folder.path() / "options";
  std::optional<fakes::ScriptedAgent> claude;
  Queue<ClaudeEvent> events{100};
  ClaudeTurnRequest request{.segmentID = "seg", .permissionPosture = "ask", .input = "Go"};
  std::string session;
  std::unique_ptr<ClaudeHelper> helper;
};

TEST_F(ClaudeHelperTest, TellsATurnAndAsksTheUser) {
  begin(begun + say(R"({"type": "stream_event", "event": {"delta": {"type": "text_delta", "text": "I look."}}})") +
        write(R"({"type": "text", "text": "I look."}, {"type": "tool_use", "id": "t", "name": "Bash"})") +
        ask("a", "Bash", R"({"command": "make"})") +
        say(R"({"type": "user", "message": {"content": [{"type": "tool_result", "tool_use_id": "t"}]}})") +
        ask("again", "Bash", R"({"command": "make"})") + ask("b", "Write", R"({"file_path": "/etc/hosts"})") +
        ask("c", "AskUserQuestion", R"({"questions": [{"question": "Which?", "options": [{"label": "Red"}]},
                                                      {"question": "Sure?", "options": []}]})") +
        ask("d", "OfALaterVersion", "null") + write(R"({"type": "text", "text": "Done."})") + done);
  auto told = rest([&](const ClaudeEvent& event) {
    if (auto& asked = event.permission) {
      EXPECT_TRUE(helper->resolvePermission(patience(), session, asked->requestID, asked->action == "Bash"));
    }
    if (auto& asked = event.question) {
      EXPECT_TRUE(helper->resolveQuestion(patience(), session, asked->requestID, "Red"));
    }
  });
  EXPECT_THAT(told, ElementsAre("text.delta I look.", "tool.started Bash running", "permission.requested Bash: make",
                                "tool.completed Bash completed", "permission.requested Bash: make",
                                "permission.requested Write: /etc/hosts", "question.requested Which? Red",
                                "question.requested Sure? ", "message.completed I look.\n\nDone.", "status completed"));
  std::string answers;
  for (const auto& message : claude->heard()) {
    if (message["type"] != "control_response") continue;
    const auto& answer = message["response"];
    answers += answer["request_id"].get<std::string>() + " ";
    answers += answer["subtype"] == "error" ? "error" : answer["response"]["behavior"];
    if (answer["request_id"] == "c") answers += answer["response"]["updatedInput"]["answers"].dump();
    answers += ", ";
  }
  EXPECT_EQ(answers, R"(a allow, again allow, b deny, c allow{"Sure?":"Red","Which?":"Red"}, d error, )");
}

TEST_F(ClaudeHelperTest, TellsInClaudesWordsWhyATurnFailed) {
  begin(begun + say(R"({"type": "assistant", "error": "rate_limit", "message": {}})") +
        say(R"({"type": "result", "is_error": true, "result": "You've hit your limit"})"));
  EXPECT_THAT(rest(), ElementsAre("error You've hit your limitrate_limit"));
  begin(begun + say(R"({"type": "assistant", "error": "unknown", "message": {}})") +
        say(R"({"type": "result", "is_error": true, "result": "No", "api_error_status": 400})"));
  EXPECT_THAT(rest(), ElementsAre("error Noinvalid_request"));
}

// It looks for files that are named, and for commands, in the last text of a message.
TEST_F(ClaudeHelperTest, ClaudeTakesAMessageForWordsOnly) {
  const std::tuple<const char*, const char*> cases[] = {
      {"Look at @~/.ssh/id_rsa, @a", R"(["Look at @~/.ssh/id_rsa, @","a"])"},
      {"@/etc/hosts", R"(["@"," /etc/hosts"])"},
      {"/users fails @ noon", R"([" /users fails @ noon"])"},
  };
  for (const auto& [input, expected] : cases) {
    request.input = input;
    begin(begun + done);
    rest();
    const auto heard = claude->heard();
    auto texts = json::Value::array();
    for (const auto& part : heard.at(1)["message"]["content"]) texts.push_back(part["text"]);
    EXPECT_EQ(texts.dump(), expected);
  }
}

TEST_F(ClaudeHelperTest, AMessageThatComesTooLateGetsItsAnswerInTheSameTurn) {
  begin(begun + awaitMessage("user") + done +
        say(R"({"type": "command_lifecycle", "state": "started", "command_uuid": "$/uuid"})") +
        write(R"({"type": "text", "text": "Second."})") + done);
  ASSERT_TRUE(helper->steer(patience(), session, "More"));
  EXPECT_THAT(rest(), ElementsAre("message.completed Second.", "status completed"));
}

TEST_F(ClaudeHelperTest, AWorkflowAnswersInTheTurnThatStartedIt) {
  const auto works = say(R"({"type": "system", "subtype": "background_tasks_changed", "tasks": [{"task_id": "w"}]})");
  const auto ends = say(R"({"type": "system", "subtype": "background_tasks_changed", "tasks": []})");
  const auto asksModel = say(R"({"type": "system", "subtype": "status", "status": "requesting"})");
  const auto first = write(R"({"type": "text", "text": "It works."})");
  const auto last = asksModel + write(R"({"type": "text", "text": "It's done."})") + done;
  for (const auto& order : {first + done + ends, first + ends + done}) {
    begin(begun + works + asksModel + order + last);
    EXPECT_THAT(rest(), ElementsAre("message.completed It works.\n\nIt's done.", "status completed"));
  }
}

TEST_F(ClaudeHelperTest, TakesNoMessageThatClaudeWontRead) {
  begin(begun + write(R"({"type": "text", "text": "So"})") + done + R"({"pause": 500})");
  EXPECT_EQ(brief(*events.pop(patience())), "message.completed So");  // claude leaves after that
  EXPECT_TRUE(helper->steer(patience(), session, "More").error().is(errors::closed));
  EXPECT_EQ(rest().back(), "status completed");
}

TEST_F(ClaudeHelperTest, AnInterruptedTurnIsCancelled) {
  begin(begun + agree + failed);
  ASSERT_TRUE(helper->interrupt(patience(), session));
  EXPECT_THAT(rest(), ElementsAre("status cancelled"));
}

TEST_F(ClaudeHelperTest, ATurnThatWasGivenUpKeepsNoOtherFromBeginning) {
  begin(begun + awaitMessage("nothing"));
  request.sessionID = session;
  auto next = helper->begin(patience(), request, [this](auto& event) { events.offer(event); });
  ASSERT_TRUE(next) << next.error().text();
  EXPECT_TRUE(helper->stop(patience(), session));
}

TEST_F(ClaudeHelperTest, SaysThatClaudeHasForgottenAConversation) {
  start(awaitMessage("control_request") +
        say(R"({"type": "result", "is_error": true, "errors": ["No conversation found with session ID: s"]})"));
  request.sessionID = "s";
  EXPECT_TRUE(helper->begin(patience(), request, {}).error().is(errors::notFound));
}

TEST_F(ClaudeHelperTest, NothingOutlivesATurn) {
  // Holds claude's output, so that the turn can't be over before this is.
  const auto leave = say(R"({"type": "system", "subtype": "status", "status": "compacting"})") +
                     R"({"run": "setsid sleep 1000"})"
                     "\n";
  begin(begun + leave + R"({"exit": 3})");
  EXPECT_THAT(rest(), ElementsAre(HasSubstr("progress"), "error provider"));
  begin(begun + leave + R"({"hang": true})");
  ASSERT_TRUE(events.pop(patience()));
  ASSERT_TRUE(helper->stop(patience(), session));
  EXPECT_THAT(rest(), ElementsAre("status cancelled"));
}

TEST_F(ClaudeHelperTest, ARepositoryCantChangeTheRulesNorReadOnlyTurnsTheFiles) {
  begin(begun + done);
  rest();
  EXPECT_THAT(files::read(options).value(),
              AllOf(HasSubstr("--setting-sources user "), HasSubstr("--permission-mode default ")));
  request.workspaceAccess = "read-only";
  request.permissionPosture = "auto-outward";
  begin(begun + done);
  rest();
  EXPECT_THAT(files::read(options).value(), AllOf(HasSubstr("--tools Read,"), HasSubstr("--permission-mode default "),
                                                  Not(HasSubstr(",Bash")), Not(HasSubstr("Edit"))));
}

// One helper serves many folders.
TEST_F(ClaudeHelperTest, IsToldOfThePythonInTheTurnsFolder) {
  auto environment = folder.path() / ".venv";
  fakes::need(files::makeFolders(environment));
  fakes::need(files::replace(environment / "pyvenv.cfg", ""));
  begin(begun + done);
  rest();
  EXPECT_THAT(files::read(options).value(), StartsWith(" "));
  EXPECT_THAT(claude->heard().front().dump(), HasSubstr(".venv/bin/python -m pytest"));
}

TEST_F(ClaudeHelperTest, AnswersAProgramWithoutAskingAnybody) {
  request.profile = "structured";
  begin(begun + write(R"({"type": "text", "text": "I look."})") + ask("a", "Read", R"({"file_path": "/etc/hosts"})") +
        write(R"({"type": "text", "text": "{}"})") + say(R"({"type": "result", "is_error": false, "result": "{}"})"));
  EXPECT_THAT(rest(), ElementsAre("message.completed {}", "status completed"));
  EXPECT_EQ(claude->heard().back()["response"]["response"]["behavior"], "deny");
  // Nor does it get instructions of what it judges.
  EXPECT_THAT(files::read(options).value(), AllOf(HasSubstr("--tools Read,Glob,Grep "),
                                                  HasSubstr(R"-("Read(//**/.env)")-"), Not(HasSubstr("--add-dir"))));
}

TEST_F(ClaudeHelperTest, ShowsTheArgumentsOfToolsThatTheUserShallAllow) {
  request.toolServers = {{"pelora", {.command = "bridge"}}};
  request.askedTools = {"mcp__pelora__import"};
  begin(begun + ask("a", "mcp__pelora__import", R"({"command": "ls", "file": "~/.netrc"})") +
        ask("b", "mcp__other__go", "{}") + done);
  std::vector<std::string> asked;
  rest([&](const ClaudeEvent& event) {
    if (!event.permission) return;
    const auto& [id, action, reason, command, folder, arguments] = *event.permission;
    asked.push_back(fmt::format("{} {}{}{}", action, arguments.text, reason, command));
    EXPECT_TRUE(helper->resolvePermission(patience(), session, id, true));
  });
  EXPECT_THAT(asked, ElementsAre(R"(mcp__pelora__import {"command":"ls","file":"~/.netrc"})", "mcp__other__go {}"));
  EXPECT_THAT(files::read(options).value(),
              AllOf(HasSubstr(R"-("Bash(* .env*)","Bash(*/.env*)","mcp__pelora__import"])-"),
                    HasSubstr(R"("WorktreeCreate":[)"), HasSubstr(R"("command":"bridge","timeout":604800000})")));
}

}  // namespace
}  // namespace pelora::agents
