#include <sys/resource.h>

#include <csignal>
#include <span>
#include <thread>

#include "base/json_at.h"
#include "chat/agent_instructions.h"
#include "fakes/patience.h"
#include "runtime/session_feed.h"
#include "turns_daemon.h"

namespace pelora::runtime {
namespace {

using testing::ElementsAre;

class TurnsTest : public testing::Test {
 protected:
  // A turn to its end.
  std::vector<std::string> take(const std::string& session, std::string_view requestID = "r1",
                                std::string_view more = {}) {
    return linesOf(daemon.ask("POST", session + "/turn", turn(requestID, more)).body);
  }
  static std::string turn(std::string_view requestID, std::string_view more = {}) {
    return fmt::format(R"({{"requestId":"{}","input":"hello"{}}})", requestID, more);
  }

  fakes::Cloud cloud;
  fakes::Folder folder;
  std::shared_ptr<fakes::ScriptedAdapter> agent = std::make_shared<fakes::ScriptedAdapter>();
  TurnsDaemon daemon{folder.path(), cloud.apiBase(), agent};
};

TEST_F(TurnsTest, ATurnIsDoneOnceHoweverOftenItIsAskedFor) {
  auto session = daemon.admit();
  auto first = daemon.ask("POST", session + "/turn", turn("r1"));
  EXPECT_THAT(linesOf(first.body),
              ElementsAre("message.completed assistant Hello", "status.changed completed", "done completed"));
  EXPECT_EQ(first.headers().get("Content-Type"), "text/event-stream");
  agent->instance.health.state = "unavailable";  // nobody needs it for what is there
  EXPECT_EQ(daemon.ask("POST", session + "/turn", turn("r1")).body, first.body);
  EXPECT_THAT(agent->told(), ElementsAre("start: hello"));
  EXPECT_THAT(linesOf(daemon.ask("GET", session + "/events?after=2").body),
              ElementsAre("status.changed completed", "done completed"));
  EXPECT_EQ(daemon.ask("GET", session + "/events?after=9").body, daemon.ask("GET", session + "/events").body)
      << "events were lost with the file, or a backup has been restored";
}

TEST_F(TurnsTest, SaysWhyItRefuses) {
  auto session = daemon.admit();
  const std::tuple<std::string, std::string, std::string, int, std::string> cases[] = {
      {"GET", session + "/turn", "{}", 405, "POST only"},
      {"POST", session + "/turn", "{", 400, "bad JSON: "},
      {"POST", session + "/turn", "{}", 400, "requestId is required"},
      {"POST", session + "/turn", std::string(5 << 20, 'a'), 413, "This message is longer than 4 MB."},
      {"POST", "/nobody/turn", turn("r"), 404, "local AI runtime resource not found"},
      {"POST", session + "/turn", turn("r", R"(,"providerInstanceId":"claude-desktop")"), 409, "activeSegmentId"},
      {"POST", "", R"({"logicalConversationId":"a","providerInstanceId":"no"})", 404, "resource not found"},
      {"GET", session + "/events?after=x", "", 400, "after must be"},
      {"POST", session + "/stop", "", 409, "no AI turn is running in this session"},
      {"POST", session + "/approval", R"({"decision":"perhaps"})", 400, "decision must be allow or deny"},
  };
  for (const auto& [method, path, body, status, text] : cases) {
    auto reply = daemon.ask(method, path, body);
    EXPECT_EQ(reply.status, status) << path << reply.body;
    EXPECT_THAT(reply.body, testing::HasSubstr(text));
  }
  EXPECT_EQ(fakes::call(daemon.room, "GET", "/ai-runtime/session" + session).body, "origin not allowed\n");
  agent->instance.health.state = "updating";
  EXPECT_EQ(daemon.ask("POST", session + "/turn", turn("r")).status, 503);
  need(daemon.bridge->configuration().update([](Config& config) { config.userID = 0; }));
  EXPECT_EQ(daemon.ask("GET", session).status, 401);
  EXPECT_TRUE(agent->told().empty());
}

TEST_F(TurnsTest, ATurnIsOfWhoeverAskedForIt) {
  auto session = daemon.admit();
  agent->whenAsked = [&] {  // it takes its time, and the user opens another workspace
    need(daemon.bridge->configuration().update([](Config& config) { config.userID = 8; }));
  };
  EXPECT_EQ(daemon.ask("POST", session + "/turn", turn("r1")).status, 200);
  EXPECT_THAT(agent->told(), ElementsAre("start: hello"));
  EXPECT_EQ(daemon.ask("GET", session).status, 404);
}

TEST_F(TurnsTest, EndsAsTheAgentDid) {
  const std::pair<fakes::ScriptedAdapter::Script, std::vector<std::string>> cases[] = {
      {[](auto&) {},
       {"error execution_failed runtime adapter returned an empty event stream", "status.changed failed",
        "done failed"}},
      {[](auto& stage) { stage.status("running"); },
       {"status.changed running", "error execution_failed the runtime stopped before finishing this turn",
        "status.changed failed", "done failed"}},
      {[](auto& stage) { stage.say("Hi"); },
       {"message.completed assistant Hi", "status.changed completed", "done completed"}},
      {[](auto& stage) {
         stage.status("completed");  // idle for a moment
         stage.status("interrupted");
       },
       {"status.changed completed", "status.changed interrupted", "done interrupted"}},
      {[](auto& stage) {
         stage.tell("message.delta", {});  // one that is no good
         stage.status("canceled");
       },
       {"status.changed canceled", "status.changed cancelled", "done cancelled"}},
      {[](auto& stage) {
         stage.tell("message.delta", {.text = "Ha", .role = "assistant"});
         stage.tell("message.delta", {.text = "lf", .role = "assistant"});
         stage.status("failed");
       },
       {"message.delta assistant Ha", "message.delta assistant lf", "status.changed failed",
        "message.completed assistant Half", "done failed"}},  // for later turns
  };
  auto session = daemon.admit();
  for (int number = 0; const auto& [script, lines] : cases) {
    agent->then(script);
    EXPECT_EQ(take(session, std::to_string(++number)), lines);
  }
}

TEST_F(TurnsTest, TellsTheAgentWhatItNeeds) {
  std::vector<ExecutionRequest> got;
  auto listen = [&](Stage& stage) {
    got.push_back(stage.request);
    stage.say("Hi");
  };
  agent->nativeSessionRef = "";
  agent->then(listen).then(listen);
  auto site = daemon.admit(R"(,"feature":"site","resourceType":"site","resourceRef":"7","model":"m1",
                              "permissionPosture":"ask","toolProfile":"chat:general")");
  take(site, "r1", R"(,"instructions":"Be brief.","attachments":[])");
  take(site, "r2");
  ASSERT_EQ(got.size(), 2u);
  EXPECT_EQ(got[0].profile, "site");
  EXPECT_EQ(got[0].modelID, "m1");
  EXPECT_EQ(got[0].permissionPosture, "ask");
  EXPECT_EQ(got[0].resourceRef, "7");
  EXPECT_EQ(got[0].instructions, std::string(chat::siteInstruction) + "\n\nBe brief.");
  EXPECT_EQ(got[0].input, "hello");
  EXPECT_EQ(got[1].input,
            "Conversation so far:\n\nUser: hello\n\nAssistant: Hi\n\nUser: hello\n\n"
            "Respond to the most recent user message above.\n");

  // A model without tools gets what it can't look up.
  agent->instance.capabilities = {.textOutput = true};
  cloud.setDocuments({{.id = 5, .title = "House", .body = "The boiler is repaired by Ann."}});
  daemon.wiki.sync(Context());
  agent->then(listen).then(listen);
  auto chat = daemon.admit(R"(,"toolProfile":"chat:general")");
  EXPECT_EQ(take(chat, "r1", R"(,"input":"Who repairs the boiler?")").back(), "done completed");
  take(chat, "r2", R"(,"input":"By when?")");
  ASSERT_EQ(got.size(), 4u);
  EXPECT_EQ(got[3].instructions, got[2].instructions);
  EXPECT_THAT(got[3].input, testing::StartsWith("Conversation so far:\n\nUser: Who repairs the boiler?\n\nAssistant: "
                                                "Hi\n\nUser: The user's wiki at a glance:\n"));
  EXPECT_THAT(got[3].input,
              testing::HasSubstr("The boiler is repaired by Ann.\n\n---\n\nThe user's message:\n\nBy when?"))
      << "which finds nothing by itself";
  EXPECT_EQ(got[2].toolProfileID, "");
  EXPECT_EQ(got[2].profile, "chat");
  EXPECT_EQ(got[2].permissionPosture, "auto");
  EXPECT_THAT(got[2].instructions, testing::StartsWith("You are Pelora"));
}

TEST_F(TurnsTest, TellsAsMuchOfTheConversationAsThereIsRoomFor) {
  agent->nativeSessionRef = "";
  agent->instance.models = {{.id = "small", .contextWindow = 4000}};
  agent->instance.capabilities.imageInput = true;
  auto session = daemon.admit();
  take(session, "r1", R"(,"input":"First","attachments":[{"id":"7","kind":"image","name":"chart.png"}])");
  agent->then([](Stage& stage) { stage.say("from " + std::string(250'000, 'a') + " to"); });
  take(session, "r2");
  take(session, "r3");
  auto told = agent->told().back();
  EXPECT_THAT(told, testing::StartsWith("start: Conversation so far:\n\nUser: First\n\n(Attached, but not shown here: "
                                        "chart.png)\n\nAssistant: Hello\n\nUser: hello\n\nAssistant: from aaa"));
  EXPECT_THAT(told, testing::HasSubstr("a\n[…]\na"));
  EXPECT_THAT(told, testing::HasSubstr("a to\n\nUser: hello\n\nRespond"));
  EXPECT_GT(told.size(), 100'000u);

  for (int i = 0; i < 9; ++i) {
    agent->then([i](Stage& stage) { stage.say(std::to_string(i) + std::string(1000, 'b')); });
    take(session, fmt::format("again {}", i));
  }
  take(session, "r4", R"(,"modelId":"small")");
  told = agent->told().back();
  EXPECT_THAT(told, testing::StartsWith("start: Conversation so far:\n\n(This isn't all of it"));
  EXPECT_THAT(told.size(), testing::AllOf(testing::Gt(6000u), testing::Lt(8500u)));

  // A local model's server reads all anew when the beginning has changed.
  std::set<std::string> beginnings;
  for (int i = 0; i < 9; ++i) {
    agent->then([i](Stage& stage) { stage.say(std::to_string(i) + std::string(1000, 'c')); });
    take(session, fmt::format("small {}", i), R"(,"modelId":"small")");
    beginnings.insert(agent->told().back().substr(0, 1000));
  }
  EXPECT_LE(beginnings.size(), 4u);
}

TEST_F(TurnsTest, ALongMessageIsToldOnce) {
  auto session = daemon.admit();
  const std::string text(600'000, 'a');  // stored in three events
  agent->then([](Stage& stage) { stage.tell("message.delta", {.text = "Half"}), stage.status("failed"); });
  take(session, "r1", fmt::format(R"(,"input":"{}")", text));
  take(session, "r2");
  EXPECT_EQ(agent->told().front(), "start: " + text);
  EXPECT_EQ(text::split(agent->told().back(), "User: a").size(), 4u) << "all of it, as the turn broke off";
}

TEST_F(TurnsTest, WhoGoesOnKnowsWhatARunHasSaidMeanwhile) {
  agent->nativeSessionRef = "";
  auto session = daemon.admit();
  take(session, "r1");
  const std::string segment = json::at(daemon.ask("GET", session).body, "activeSegment", "id");
  std::vector<EventEnvelope> ofRun;
  for (const auto& [kind, text] : {std::pair("message.delta", "All is done"),
                                   {"message.completed", "All is done"},
                                   {"message.delta", "\n\n`make test` fails"}}) {
    ofRun.push_back({.eventID = newUUID(), .occurredAt = Time::now(), .kind = kind});
    ofRun.back().data = {.text = text, .role = "assistant"};
  }
  EventQueue none(1);
  EXPECT_TRUE(need(daemon.store.appendInternalEvents(session.substr(1), segment, ofRun, none)).front());
  take(session, "r2");
  EXPECT_THAT(agent->told().back(),
              testing::HasSubstr("Assistant: All is done\n\nAssistant: `make test` fails\n\nUser: hello"));
}

TEST_F(TurnsTest, AModelGetsAsMuchOfTheConversationAsItTakes) {
  const std::string heading = "Conversation so far:\n\n", now = "User: Three\n\nRespond to it",
                    shortened = heading + "(This isn't all of it: there is no room for the rest.)\n\n…";
  ExecutionRequest request;
  request.input = heading + std::string(200, 'a') + "Onè\n\nAssistant: Two\n\n";
  request.earlierConversation = request.input.size();
  request.input += now;
  const auto least = shortened.size() + now.size();
  const std::pair<std::size_t, std::string> cases[] = {
      {request.input.size(), request.input},
      {least + 18, shortened + "\n\nAssistant: Two\n\n" + now},
      {least + 19, shortened + "è\n\nAssistant: Two\n\n" + now},  // it has two bytes
      {least, now},
      {5, now},
  };
  for (const auto& [most, expected] : cases) EXPECT_EQ(inputWithin(most, request), expected) << most;
  request.earlierConversation = 0;
  EXPECT_EQ(inputWithin(5, request), request.input);
}

TEST_F(TurnsTest, AnAgentGoesOnWithItsSessionAsLongAsItRemembersIt) {
  auto session = daemon.admit();
  take(session, "r1");
  auto breakOff = [](Stage& stage) {
    stage.tell("message.delta", {.text = "Half"});
    stage.status("failed");
  };
  agent->then(breakOff);
  take(session, "r2");
  take(session, "go on");  // agents forget what they were saying
  agent->broken = true;
  EXPECT_EQ(take(session, "trouble", R"(,"input":"Anybody there?")").back(), "done failed");
  agent->broken = false;
  take(session, "r3");
  agent->forgetful = true;
  agent->nativeSessionRef = "thread-2";
  agent->then([](Stage& stage) { stage.status("cancelled"); });
  auto lines = take(session, "r4");
  EXPECT_THAT(lines.front(), testing::StartsWith("progress.updated This conversation's agent session expired"));
  agent->forgetful = false;
  agent->then(breakOff);
  take(session, "r5");  // the session may not hold what it was told for a turn without any answer
  take(session, "r6");
  take(session, "r7");
  constexpr auto end = "User: hello\n\nRespond to the most recent user message above.\n";
  auto whole = testing::AllOf(testing::StartsWith("start: "), testing::HasSubstr("Assistant: Half"),
                              testing::HasSubstr("User: Anybody there?"));
  auto lastTurn = fmt::format("Conversation so far:\n\nUser: hello\n\nAssistant: Half\n\n{}", end);
  EXPECT_THAT(
      agent->told(),
      ElementsAre("start: hello", "resume thread-1: hello", "resume thread-1: " + lastTurn,
                  "resume thread-1: Anybody there?",
                  fmt::format("resume thread-1: Conversation so far:\n\nUser: Anybody there?\n\n{}", end),
                  "resume thread-1: hello", whole, whole, "resume thread-2: " + lastTurn, "resume thread-2: hello"));
}

TEST_F(TurnsTest, WhoGoesOnKnowsWhatWasAskedShownAndDone) {
  agent->nativeSessionRef = "";
  auto use = [](Stage& stage, const ToolEvent& tool) {
    stage.tell("tool.started", {.tool = tool});
    stage.tell("tool.completed", {.tool = tool});
  };
  auto ask = [](Stage& stage, QuestionEvent question) {
    stage.tell("question.requested", {.question = question});
    question.answer = "Red";
    if (question.requestID != "open") stage.tell("question.resolved", {.question = question});
  };
  auto session = daemon.admit();
  agent->then([&](Stage& stage) {
    for (auto* plan :
         {"1. Ask", "1. Ask\n2. Do", "[pending] Ask\n[pending] Do", "Now\n[completed] Ask\n[pending] Do"}) {
      stage.tell("plan.updated", {.summary = plan});
    }
    use(stage, {.callID = "1", .name = "search"});
    use(stage, {.callID = "2", .name = "pelora.site_change_proposal", .result = R"({"title":"New page"})"});
    stage.say("See above");
    stage.status("completed");
  });
  take(session, "r1");
  agent->then([&](Stage& stage) {
    ask(stage, {.requestID = "1", .prompt = "Which colour?"});
    use(stage, {.callID = "1", .name = "create_form"});
    use(stage, {.callID = "2", .name = "command", .command = "git push"});
    use(stage, {.callID = "3", .name = "create_form"});
    stage.tell("tool.started", {.tool = ToolEvent{.callID = "4", .name = "create_page"}});
    stage.tell("tool.failed", {.tool = ToolEvent{.callID = "4", .name = "create_page"}});
    ask(stage, {.requestID = "open", .prompt = "Which size?"});
    stage.tell("message.delta", {.text = "Half"});
    stage.status("failed");
  });
  take(session, "r2");
  take(session, "r3");
  EXPECT_EQ(agent->told().back(),
            "start: Conversation so far:\n\nUser: hello\n\n(The user was shown this plan: 1. Ask\n2. Do)\n\n"
            "(The user was shown this plan: Now\n[completed] Ask\n[pending] Do)\n\n"
            "(The user was shown this proposal: {\"title\":\"New page\"})\n\nAssistant: See above\n\nUser: hello\n\n"
            "(Tools used for this, whose changes stand: git push; create_form)\n\n"
            "(Begun, but not completed, so parts of what was allowed may be done: create_page)\n\n"
            "(The user was asked: Which colour?\nThe user's answer: Red)\n\n(The user was asked: Which size?)\n\n"
            "Assistant: Half\n\nUser: hello\n\nRespond to the most recent user message above.\n");
}

TEST_F(TurnsTest, WhoGoesOnKnowsWhatWasNotAllowed) {
  agent->nativeSessionRef = "";
  agent->then([](Stage& stage) {
    auto call = [&, id = 0](const std::string& command, const std::string& decision) mutable {
      ToolEvent tool{.callID = std::to_string(++id), .name = "Bash", .command = command};
      ApprovalEvent asked{.requestID = "1", .action = "Bash", .command = command};
      if (command.empty()) tool.name = asked.action = "Write", asked.reason = "a.md";
      stage.tell("tool.started", {.tool = tool});
      stage.tell("approval.requested", {.approval = asked});
      asked.decision = decision;
      if (!decision.empty()) stage.tell("approval.resolved", {.approval = asked});
      if (decision == "allow") stage.tell("tool.completed", {.tool = tool});
      if (decision == "deny") stage.tell("tool.failed", {.tool = tool});
    };
    call("make", "deny");
    call("make", "allow");
    call("git push", "deny");
    call("", "deny");
    call("make test", "allow");
    call("rm a", "");
    stage.status("cancelled");
  });
  auto session = daemon.admit();
  take(session, "r1");
  take(session, "r2");
  EXPECT_EQ(agent->told().back(),
            "start: Conversation so far:\n\nUser: hello\n\n"
            "(Tools used for this, whose changes stand: make; make test)\n\n"
            "(Begun, but not completed, so parts of what was allowed may be done: git push; Write; rm a)\n\n"
            "(The user refused this: git push)\n\n(The user refused this: Write: a.md)\n\n"
            "(Not done, as the user hadn't allowed it yet: rm a)\n\n"
            "User: hello\n\nRespond to the most recent user message above.\n");
}

TEST_F(TurnsTest, WhoGoesOnKnowsWhatWasDecidedAfterTheUserWroteMore) {
  agent->nativeSessionRef = "";
  agent->then([](Stage& stage) {
    const ToolEvent tool{.callID = "1", .name = "Bash", .command = "pay"};
    ApprovalEvent approval{.requestID = "1", .action = "Bash", .command = "pay"};
    QuestionEvent question{.requestID = "2", .prompt = "Whom?"};
    stage.tell("tool.started", {.tool = tool});
    stage.tell("approval.requested", {.approval = approval});  // by an agent that was cut off then
    approval.requestID = "3";
    stage.tell("approval.requested", {.approval = approval});
    stage.tell("question.requested", {.question = question});
    stage.tell("message.completed", {.text = "Tell Mara", .role = "user"});
    approval.decision = "allow", question.answer = "Ann";
    stage.tell("approval.resolved", {.approval = approval});
    stage.tell("question.resolved", {.question = question});
    stage.tell("tool.completed", {.tool = tool});
    stage.say("Paid.");
    stage.status("completed");
  });
  auto session = daemon.admit();
  take(session, "r1");
  take(session, "r2");
  EXPECT_EQ(agent->told().back(),
            "start: Conversation so far:\n\nUser: hello\n\n(Tools used for this, whose changes stand: pay)\n\n"
            "User: Tell Mara\n\n(The user was asked: Whom?\nThe user's answer: Ann)\n\nAssistant: Paid.\n\n"
            "User: hello\n\nRespond to the most recent user message above.\n");
}

TEST_F(TurnsTest, WhoGoesOnHearsASteeredAnswerOnce) {
  agent->nativeSessionRef = "";
  agent->then([](Stage& stage) {
    stage.tell("message.delta", {.text = "I paint.\n\n"});
    stage.tell("message.completed", {.text = "In red", .role = "user"});
    stage.tell("message.delta", {.text = "It's red."});
    stage.say("I paint.\n\nIt's red.");
    stage.status("completed");
  });
  auto session = daemon.admit();
  take(session, "r1");
  take(session, "r2");
  EXPECT_EQ(agent->told().back(),
            "start: Conversation so far:\n\nUser: hello\n\nUser: In red\n\nAssistant: I paint.\n\nIt's red.\n\n"
            "User: hello\n\nRespond to the most recent user message above.\n");
}

TEST_F(TurnsTest, WhatAModelRefusesEndsNoConversation) {
  auto refuse = [](Stage& stage) {
    stage.tell("error", {.message = "Prompt is too long", .code = "invalid_request"});
    stage.status("failed");
  };
  auto session = daemon.admit();
  take(session);
  agent->then(refuse);
  auto lines = take(session, "r2", R"(,"input":"A log")");
  EXPECT_THAT(lines, ElementsAre("error invalid_request Prompt is too long", "status.changed failed",
                                 "progress.updated The conversation can go on without the message that was refused.",
                                 "done failed"));
  agent->then(refuse);  // it wasn't the session
  take(session, "r3");
  take(session, "r4");
  take(session, "r5");
  const std::string heading = "start: Conversation so far:\n\n", known = "User: hello\n\nAssistant: Hello\n\n",
                    start = heading + known,
                    shortened = heading + "(This isn't all of it: there is no room for the rest.)\n\n" + known,
                    end = "User: hello\n\nRespond to the most recent user message above.\n";
  EXPECT_THAT(agent->told(), ElementsAre("start: hello", "resume thread-1: A log", start + "User: A log\n\n" + end,
                                         shortened + end, "resume thread-1: hello"));
}

TEST_F(TurnsTest, TheUserIsAskedAndAnswersOnce) {
  auto session = daemon.admit();
  agent->then([](Stage& stage) {
    stage.tell("approval.requested", {.approval = ApprovalEvent{.requestID = "a", .action = "run"}});
    stage.say("It is " + stage.answers.pop(stage.life).value_or("over"));
  });
  std::vector<std::string> lines;
  std::jthread turn([&] { lines = take(session); });
  agent->told(1);
  auto answer = [&](const std::string& id) {
    return daemon.ask("POST", session + "/approval",
                      fmt::format(R"({{"requestId":"{}","decision":"Approve","scope":"always"}})", id));
  };
  auto pending = [&] { return daemon.ask("GET", session).body; };
  while (pending().find("\"requestId\":\"a\"") == std::string::npos) std::this_thread::yield();
  EXPECT_EQ(answer("b").status, 404);
  agent->broken = true;
  EXPECT_EQ(answer("a").status, 502);
  agent->broken = false;

  std::vector<int> statuses(2);
  {
    std::jthread first([&] { statuses[0] = answer("a").status; }), second([&] { statuses[1] = answer("a").status; });
  }
  EXPECT_THAT(statuses, testing::UnorderedElementsAre(200, testing::AnyOf(404, 409)));
  turn.join();
  EXPECT_THAT(lines, testing::IsSupersetOf({"message.completed assistant It is allow", "done completed"}));
  // A quick agent is done before its answer is stored.
  EXPECT_THAT(daemon.ask("GET", session + "/events").body, testing::HasSubstr("\"approval.resolved\""));
  EXPECT_THAT(agent->told(), ElementsAre("start: hello", "allow once: a", "allow once: a"));
}

TEST_F(TurnsTest, AnswersAreToldInWords) {
  auto session = daemon.admit();
  agent->then([](Stage& stage) {
    stage.tell("question.requested",
               {.question = QuestionEvent{.requestID = "q", .prompt = "Which?", .options = {{"1", "Red"}}}});
    stage.answers.pop(stage.life);
    stage.say("Done");
  });
  std::jthread turn([&] { take(session); });
  agent->told(1);
  while (daemon.ask("GET", session).body.find("\"requestId\":\"q\"") == std::string::npos) std::this_thread::yield();
  EXPECT_EQ(daemon.ask("POST", session + "/question", R"({"requestId":"q","answer":"1"})").status, 200);
  turn.join();
  EXPECT_THAT(daemon.ask("GET", session + "/events").body, testing::HasSubstr(R"("answer":"Red")"));
}

TEST_F(TurnsTest, AStoppedTurnEndsWhateverTheAgentDoes) {
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"while it starts", [&] { agent->hangs = true; }},
      {"obeying", [&] { agent->hangs = false; }},
      {"ignoring it", [&] { agent->deaf = true; }},
  };
  agent->nativeSessionRef = "";
  auto session = daemon.admit();
  for (std::size_t told = 0; const auto& [name, prepare] : cases) {
    SCOPED_TRACE(name);
    prepare();
    agent->then([](Stage& stage) {
      while (stage.life.sleep(10ms)) stage.tell("message.delta", {.text = "a"});
    });
    std::vector<std::string> lines;
    std::jthread turn([&] { lines = take(session, name); });
    agent->told(told + 1);
    EXPECT_EQ(daemon.ask("POST", session + "/stop").body, "{\"stopped\":true}\n");
    turn.join();
    ASSERT_GE(lines.size(), 2u);
    EXPECT_THAT(std::span(lines).last(2), ElementsAre("status.changed cancelled", "done cancelled"));
    told = agent->told().size();
  }
}

TEST_F(TurnsTest, AMessageRightBehindAStopWaitsForIt) {
  auto session = daemon.admit();
  agent->then([](Stage& stage) {
    stage.tell("approval.requested", {.approval = ApprovalEvent{.requestID = "a", .action = "run"}});
    stage.answers.pop({});  // it doesn't stop by itself
  });
  std::jthread first([&] { take(session, "r1"); });
  while (daemon.ask("GET", session).body.find("\"requestId\":\"a\"") == std::string::npos) std::this_thread::yield();
  std::jthread stop([&] { daemon.ask("POST", session + "/stop"); });
  agent->told(2);
  std::vector<std::string> second;
  std::jthread next([&] { second = take(session, "r2"); });
  while (cloud.calls("/ai-runtime/desktop/authorize").size() < 2) std::this_thread::yield();
  daemon.ask("POST", session + "/stop");
  auto lines = take(session, "r3");
  agent->goOn();
  next.join();
  ASSERT_FALSE(lines.empty() || second.empty()) << "refused";
  EXPECT_EQ(lines.back(), "done completed");
  EXPECT_EQ(second.back(), "done cancelled");
}

TEST_F(TurnsTest, AMessageRightBehindAnInterruptWaitsForTheEnd) {
  agent->instance.capabilities.interrupt = true;
  auto session = daemon.admit();
  for (bool isBroken : {false, true}) {
    const auto name = isBroken ? "hears nothing" : "obeys";
    SCOPED_TRACE(name);
    agent->then([](Stage& stage) {
      stage.answers.pop(stage.life);
      stage.status("interrupted");
    });
    const auto told = agent->told().size();
    std::jthread first([&] { take(session, name); });
    agent->told(told + 1);
    agent->broken = isBroken;
    std::jthread interrupt([&] { EXPECT_EQ(daemon.ask("POST", session + "/interrupt").status, 200); });
    agent->told(told + 2);
    if (!isBroken) agent->goOn();
    agent->broken = false;
    EXPECT_EQ(take(session, fmt::format("after {}", name)).back(), "done completed");
  }
}

TEST_F(TurnsTest, ATurnThatGoesOnAfterAnInterruptIsStopped) {
  agent->instance.capabilities.interrupt = true;
  TurnsDaemon hasty(folder.path() / "hasty", cloud.apiBase(), agent, {.stop = 400ms, .stopAnswer = 100ms});
  auto session = hasty.admit();
  agent->then([](Stage& stage) { stage.answers.pop(stage.life); });
  std::jthread first([&] { hasty.ask("POST", session + "/turn", turn("r1")); });
  agent->told(1);
  EXPECT_EQ(hasty.ask("POST", session + "/interrupt").status, 200);
  auto next = hasty.ask("POST", session + "/turn", turn("r2"), fakes::patience());
  EXPECT_EQ(linesOf(next.body).back(), "done completed");
}

TEST_F(TurnsTest, WhoFirstAsksWithoutANetworkIsAnsweredToo) {
  daemon.turns.renewLeave(fakes::patience());
  cloud.replace("/ai-runtime/desktop/authorize", fakes::answers(503));
  EXPECT_EQ(take(daemon.admit()).back(), "done completed");
}

TEST_F(TurnsTest, ARunningTurnHearsTheUserWhileAnotherWaits) {
  constexpr auto authorization = "/ai-runtime/desktop/authorize";
  auto session = daemon.admit();
  cloud.replace(authorization, fakes::hangs());
  std::jthread waiting([&] { take(session); });
  while (cloud.calls(authorization).empty()) std::this_thread::yield();
  EXPECT_EQ(daemon.ask("POST", session + "/steer", R"({"message":"faster"})").status, 409);

  cloud.replace(authorization, fakes::answers(404));
  agent->then([](Stage& stage) { stage.answers.pop(stage.life); });
  std::jthread running([&] { take(session, "r2"); });
  agent->told(1);
  EXPECT_EQ(daemon.ask("POST", session + "/steer", R"({"message":"faster"})").status, 200);
  agent->goOn();
  daemon.ask("POST", session + "/stop");
}

TEST_F(TurnsTest, AStopMayComeAtAnyMoment) {
  auto session = daemon.admit();
  for (int i = 0; i < 30; ++i) {
    fakes::Recorder reply;
    std::jthread client([&] { reply = daemon.ask("POST", session + "/turn", turn(std::to_string(i))); });
    std::this_thread::sleep_for(i * 500us);
    auto stop = daemon.ask("POST", session + "/stop");
    EXPECT_TRUE(stop.status == 409 || stop.body == "{\"stopped\":true}\n") << stop.body;
    client.join();
    ASSERT_EQ(reply.status, 200) << reply.body;
    EXPECT_THAT(linesOf(reply.body).back(), testing::StartsWith("done c"));
  }
}

TEST_F(TurnsTest, ATurnGoesOnWhenNobodyLooks) {
  auto session = daemon.admit();
  Context left;
  left.cancel();
  daemon.ask("POST", session + "/turn", turn("r0"), left);
  EXPECT_EQ(take(session, "r0").back(), "done completed");
  EXPECT_EQ(agent->told().size(), 1u);
  agent->then([](Stage& stage) {
    stage.say("one");
    stage.answers.pop(stage.life);
    stage.say("two");
  });
  Context connection;
  std::jthread client([&] { daemon.ask("POST", session + "/turn", turn("r1"), connection); });
  agent->told(2);
  connection.cancel();
  client.join();
  EXPECT_EQ(daemon.ask("POST", session + "/turn", turn("r2")).status, 409);
  std::vector<std::string> lines;
  std::jthread other([&] { lines = linesOf(daemon.ask("GET", session + "/events").body); });
  agent->goOn();
  EXPECT_THAT(take(session), ElementsAre("message.completed assistant one", "message.completed assistant two",
                                         "status.changed completed", "done completed"));
  other.join();
  EXPECT_EQ(lines.size(), 8u);  // with what the user said
}

// Does something as soon as it is told these words, before anybody goes on.
struct QuickReader : fakes::Recorder {
  QuickReader(std::string_view words, std::function<void()> work) : awaited(words), react(std::move(work)) {}
  Result<> write(std::string_view bytes) override {
    if (bytes.find(awaited) != bytes.npos && react) std::exchange(react, {})();
    return Recorder::write(bytes);
  }
  const std::string_view awaited;
  std::function<void()> react;
};

TEST_F(TurnsTest, AReaderStaysForTheTurnThatBeginsMeanwhile) {
  auto session = daemon.admit();
  take(session);
  std::jthread next;
  agent->then([](Stage& stage) {
    (void)stage.life.sleep(20ms);
    stage.say("Bye");
  });
  QuickReader reader("\"completed\"", [&] {  // the end of the last one is on its way
    next = std::jthread([&] { take(session, "r2"); });
    agent->told(2);
  });
  need(feedSession(fakes::patience(), reader, daemon.store, accountOf(*daemon.bridge->config()), session.substr(1), 0));
  EXPECT_THAT(linesOf(reader.body), testing::Contains("message.completed assistant Bye"));
}

TEST_F(TurnsTest, AnAnswerWaitsForRoomOnAFullDisk) {
  ::signal(SIGXFSZ, SIG_IGN);
  auto session = daemon.admit();
  rlimit before{};
  ::getrlimit(RLIMIT_FSIZE, &before);
  auto limitTo = [&](rlim_t size) {
    const rlimit limit{.rlim_cur = size, .rlim_max = before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &limit);
  };
  auto talk = [](Stage& stage) {
    for (int i = 0; i < 40; ++i) stage.say("Hello");  // more than the queue takes
  };
  agent->nativeSessionRef = "";
  agent->then([&](Stage& stage) {
    limitTo(1);
    talk(stage);
  });
  std::jthread first([&] { take(session); });
  agent->told(1);
  QuickReader reader("can't be stored", [&] { limitTo(before.rlim_cur); });
  (void)feedSession(Context().within(10s), reader, daemon.store, accountOf(*daemon.bridge->config()), session.substr(1),
                    1);
  limitTo(before.rlim_cur);
  first.join();
  const auto notice = testing::StartsWith("progress.updated The answer can't be stored on this computer: ");
  auto lines = linesOf(reader.body);
  EXPECT_EQ(lines.size(), 43u);
  EXPECT_THAT(lines, testing::Contains(notice).Times(1));
  EXPECT_EQ(lines.back(), "done completed");

  Event full;
  agent->then([&](Stage& stage) {
    limitTo(1);
    talk(stage);
    full.set();
  });
  std::jthread turn([&] { lines = take(session, "r2"); });
  full.await(Context().within(10s));
  EXPECT_EQ(daemon.ask("POST", session + "/stop").body, "{\"stopped\":true}\n") << "the agent has, whatever is stored";
  limitTo(before.rlim_cur);
  turn.join();
  EXPECT_GT(lines.size(), 30u);
  EXPECT_EQ(lines.back(), "done cancelled");
}

TEST_F(TurnsTest, AStopIsToldAlsoWhereOnlyTheAnswerFindsNoRoom) {
  need(daemon.bridge->database().run({R"(CREATE TRIGGER full BEFORE INSERT ON ai_runtime_events
                                         WHEN NEW.kind = 'message.delta' BEGIN SELECT RAISE(ABORT, 'full'); END)"}));
  agent->then([](Stage& stage) {
    stage.tell("message.delta", {.text = "a"});
    stage.answers.pop(stage.life);
  });
  auto session = daemon.admit();
  std::vector<std::string> lines;
  std::jthread turn([&] { lines = take(session); });
  const auto patience = fakes::patience();
  while (daemon.store.trouble(session.substr(1)).empty() && patience.sleep(1ms)) {
  }
  EXPECT_EQ(daemon.ask("POST", session + "/stop").body, "{\"stopped\":true}\n");
  auto next = daemon.ask("POST", session + "/turn", TurnsTest::turn("r2"));
  EXPECT_THAT(next.body, testing::HasSubstr("The earlier answer can't be stored on this computer: "));
  need(daemon.bridge->database().run({"DROP TRIGGER full"}));
  turn.join();
  EXPECT_EQ(lines.back(), "done cancelled");
}

TEST_F(TurnsTest, ATurnThatNeverEndsIsStopped) {
  agent->usual = [](Stage& stage) { stage.answers.pop(stage.life); };
  std::vector<std::string> lines;
  for (Duration limit = 500ms; agent->told().empty(); limit *= 2) {  // the way to the agent takes some of it
    TurnsDaemon hurried(folder.path(), cloud.apiBase(), agent, {.turn = limit, .stop = 100ms});
    lines = linesOf(hurried.ask("POST", hurried.admit() + "/turn", turn("r1")).body);
  }
  ASSERT_EQ(lines.size(), 3u);
  EXPECT_THAT(lines[0], testing::StartsWith("error time_limit"));
  EXPECT_EQ(lines[2], "done failed");
  EXPECT_THAT(agent->told(), ElementsAre("start: hello", "stop"));
}

TEST_F(TurnsTest, ShowsWhatAnAgentBuilds) {
  auto session = daemon.admit(R"(,"resourceType":"site","resourceRef":"7")");
  agent->then([&](Stage& stage) {
    auto nonce = daemon.builder.managedBuilderToolNonce("12");
    auto told = fakes::call(daemon.builder.room(), "POST", "/internal/builder-event",
                            fmt::format(R"({{"ConversationID":"12","Event":"site_updated","Nonce":"{}"}})", nonce));
    EXPECT_EQ(told.status, 200);
    stage.say("Done");
  });
  auto body = daemon.ask("POST", session + "/turn", turn("r1", R"(,"artifactRequest":{"conversationId":12})")).body;
  EXPECT_THAT(linesOf(body), testing::UnorderedElementsAre("tool.completed", "message.completed assistant Done",
                                                           "status.changed completed", "done completed"));
  EXPECT_THAT(body, testing::HasSubstr(R"("name":"pelora.site_updated")"));
}

}  // namespace
}  // namespace pelora::runtime
