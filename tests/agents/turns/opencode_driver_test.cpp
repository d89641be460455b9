/*
 * Runs OpencodeDriver against a fake OpenCode server and checks the requests that arrive there,
 * the text that the turn puts out and the error it ends with. The turn has a thread of its own:
 * start() returns once its prompt has arrived, the test then lets the server tell events, and
 * end() answers the prompt and collects the result. Requests are taken from the server one by one,
 * so a test that skips one compares the next with the wrong text. The last tests call the stall
 * watch and the narrator's functions without a server.
 */
#include "agents/turns/opencode_driver.h"

#include <gmock/gmock.h>

#include <future>

#include "agents/adapters/opencode/opencode_asked.h"
#include "agents/machine.h"
#include "agents/turns/opencode_narrator.h"
#include "base/json_value.h"
#include "fakes/model_file.h"
#include "fakes/opencode_server.h"
#include "fakes/patience.h"
#include "wiki/schema.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::agents {
namespace {

constexpr auto done = R"({"info": {"id": "m"}})";

class OpenCodeTurnTest : public testing::Test {
 protected:
  OpenCodeTurnTest() {
    fakes::need(machine.bridge->database().prepare({wiki::schema()}));
    choose("subscription", "maker/m");
  }
  // A test that fails halfway leaves its turn running, and the future's destructor waits for that
  // thread. Cancelling first lets it end soon.
  ~OpenCodeTurnTest() override { life.cancel(); }

  // Up to its prompt.
  void start() {
    // Without the async policy the call could be put off until get(), and the prompt awaited next
    // would never come.
    ended = std::async(std::launch::async, [this] { return turn.run(life, task); });
    awaitPrompt();
  }
  void choose(std::string provider, std::string model, std::string key = {}) {
    task.run.model = std::move(model);
    task.inputs = std::make_shared<RunInputs>(RunInputs{.access = {.engineProvider = std::move(provider)}});
    task.credentials = std::make_shared<RunCredentials>(RunCredentials{.service = {.apiKey = std::move(key)}});
  }
  // Takes requests until one goes to the next session, and undoes the count for each that doesn't
  // match. With sessions at 1 it passes over "POST /session/ses_1/abort", stops at ses_2 and
  // leaves sessions at 2, the session now running.
  void awaitPrompt() {
    while (!(prompt = server.heard()).starts_with("POST /session/ses_" + std::to_string(++sessions))) --sessions;
  }
  // How the task ended, after this answer.
  std::string end(const std::string& reply = done) {
    // With an empty reply the prompt stays unanswered, and the turn has to end for another reason:
    // a stall, an error event or a cancelled context.
    if (!reply.empty()) server.answerPrompt(reply);
    auto result = ended.get();
    return result ? "" : result.error().text();
  }

  Machine machine;
  fakes::OpencodeServer server;
  // With an address set, the driver uses the server there and starts none. The slash at its end
  // must not get into the paths twice.
  fakes::Variable address{"OPENCODE_SERVE_URL", server.address() + "/"}, idle{"OPENCODE_IDLE_TIMEOUT_SECS", "30"},
      attempts{"OPENCODE_PROMPT_ATTEMPTS", ""};
  Broker broker{*machine.bridge};
  ModelGateway gateway{*machine.bridge};
  models::Models models{*machine.bridge};
  Launcher launcher{*machine.bridge, {.patience = 30s}, [](auto&&...) { return "Be kind.\n\n"; }};
  OpencodeDriver turn{*machine.bridge, launcher, broker, gateway, models, server.address() + "/probe"};
  TurnTask task{.run = {.id = "run-1", .workspace = machine.home(), .task = "Task"},
                .folder = machine.home(),
                .prompt = "Do it",
                .output = [this](std::string_view text) {
                  // The turn calls this from its own thread. Tests read the output after end(),
                  // when that thread is done, and so need no lock.
                  std::lock_guard lock(mutex);
                  output += text;
                }};
  Context life = fakes::patience();
  int sessions = 0;
  std::string prompt, output;
  std::mutex mutex;
  // Declared last and so destroyed first: its destructor waits for the turn, which uses the
  // members above.
  std::future<Result<>> ended;
};

TEST_F(OpenCodeTurnTest, TellsWhatOpenCodeSaysAndDoes) {
  start();
  EXPECT_THAT(prompt, HasSubstr(R"({"model":{"modelID":"m","providerID":"maker"},"parts":[{"text":"Do it",)"));
  EXPECT_THAT(prompt, HasSubstr(R"("system":"Be kind.)"));
  constexpr auto tool = R"({{"part":{{"id":"b","sessionID":"ses_1","type":"tool","tool":"bash",
                             "state":{{"status":"{}","input":{{"command":"npm test\nls"}}}}}}}})";
  // Part "t" is announced as reasoning, so its "Hm" isn't put out. Text of another session is
  // dropped, but text without any session counts as ours. A pending tool isn't told yet, a running
  // one is told once although the event comes twice, and a completed one gets its "done" line.
  const std::pair<const char*, std::string> told[] = {
      {"message.part.updated", R"({"part":{"id":"t","sessionID":"ses_1","type":"reasoning"}})"},
      {"message.part.delta", R"({"sessionID":"ses_1","partID":"t","field":"text","delta":"Hm"})"},
      {"message.part.delta", R"({"sessionID":"ses_1","partID":"a","field":"text","delta":"I look."})"},
      {"message.part.delta", R"({"sessionID":"ses_other","partID":"a","field":"text","delta":"Not ours"})"},
      {"message.part.updated", fmt::format(tool, "pending")},
      {"message.part.updated", fmt::format(tool, "running")},
      {"message.part.updated", fmt::format(tool, "running")},
      {"message.part.updated", fmt::format(tool, "completed")},
      {"message.part.delta", R"({"field":"text","delta":"Done"})"},
  };
  for (const auto& [type, properties] : told) server.tell(type, properties);
  EXPECT_EQ(end(), "");
  EXPECT_EQ(output, "Running opencode with maker/m...\n\nI look.\n> run: npm test\n  (done: run: npm test)\nDone");
}

TEST_F(OpenCodeTurnTest, AsksTheBroker) {
  start();
  auto ask = [&](std::string_view id, std::string_view command) {
    constexpr auto asked = R"({{"id":"{}","sessionID":"ses_1","permission":"bash","metadata":{{"command":"{}"}}}})";
    server.tell("permission.asked", fmt::format(asked, id, command));
  };
  // Waits until the broker has a question for the user and reads its ID from the JSON that begins
  // at the frame's first brace. It takes the first frame, so earlier questions have to be settled
  // before.
  auto shownID = [&]() -> std::string {
    std::vector<std::string> frames;
    while ((frames = broker.pendingFor("run-1")).empty()) fakes::need(life.sleep(1ms));
    return json::Value::parse(frames[0].substr(frames[0].find('{')))["reqId"];
  };
  ask("p1", "npm test");
  EXPECT_EQ(server.heard(), R"(POST /session/ses_1/permissions/p1 {"response":"once"})");
  ask("p2", "git push");  // with a reason, or the agent stops in the middle of its work
  EXPECT_THAT(server.heard(), StartsWith(R"(POST /permission/p2/reply {"message":"The agent never pushes)"));

  // Asked twice, but answered once: a second answer would be the next request heard, where the one
  // for p4 is expected. The user allows it for the session, yet OpenCode is told "once", so it
  // will ask the broker again.
  ask("p3", "terraform apply");
  ask("p3", "terraform apply");  // as after a connection has broken off
  EXPECT_TRUE(broker.resolve(shownID(), {.verdict = PermissionVerdict::allow, .scope = "session"}));
  EXPECT_EQ(server.heard(), R"(POST /session/ses_1/permissions/p3 {"response":"once"})");
  // What the user has changed reaches the agent as a refusal whose message names the new
  // arguments.
  ask("p4", "terraform plan | sh");
  EXPECT_TRUE(
      broker.resolve(shownID(), {.verdict = PermissionVerdict::allow, .updatedInput = {{"command", {"\"make\""}}}}));
  EXPECT_THAT(server.heard(), HasSubstr(R"(with these arguments instead: {\"command\":\"make\"}","reply":"reject")"));

  server.tell("question.asked", R"({"id":"q","sessionID":"ses_1","questions":[{"question":"Colour?"}]})");
  task.generation = std::make_shared<Generation>("opencode", nullptr);
  // Subscribed before the answer is given, so that the frame with question and answer can't be
  // missed.
  auto followed = task.generation->subscribe().frames;
  EXPECT_TRUE(broker.resolve(shownID(), {.verdict = PermissionVerdict::allow, .answer = "Red"}));
  EXPECT_THAT(server.heard(), HasSubstr(R"(POST /question/q/reply {"answer":"Red")"));
  EXPECT_THAT(**followed->pop(life), HasSubstr(R"("prompt":"Colour?","options":[],"answer":"Red")"));

  ask("p5", "terraform apply -auto ~");
  (void)shownID();
  // The question must be open before this event arrives, or there would be nothing for it to
  // withdraw.
  server.tell("permission.replied", R"({"sessionID":"ses_1","requestID":"p5","reply":"once"})");
  while (!broker.pendingFor("run-1").empty()) ASSERT_TRUE(life.sleep(1ms)) << "somebody else has answered";
  EXPECT_EQ(end(), "");
}

TEST_F(OpenCodeTurnTest, RetriesOnlyWhatStalls) {
  // Two attempts are made when the variable for them is blank: the first stall aborts ses_1 and
  // prompts again in ses_2, the second one ends the turn.
  idle.set("1");
  start();
  EXPECT_EQ(server.heard(), "POST /session/ses_1/abort") << "it would go on beside the next";
  awaitPrompt();
  EXPECT_EQ(end(""),
            "opencode turn stalled after 1s idle (model maker/m, events=0 meaningful=0 deltaBytes=0 last=none)");
  EXPECT_EQ(output, "Running opencode with maker/m...\n\n\nThe model stalled; retrying this step...\n");

  idle.set("30");
  EXPECT_EQ(server.heard(), "POST /session/ses_2/abort");
  start();
  EXPECT_EQ(end(R"({"info":{"error":{"name":"APIError","data":{"statusCode":401,"message":"No."}}}})"),
            "the model provider rejected the turn (APIError): No.");
  start();
  EXPECT_THAT(end(R"({"info":{"finish":"unknown"}})"), HasSubstr("broke off"));
  start();
  for (int i = 0; i < 3; ++i) {
    // This is the fifth session: two went to the stalled turn and one each to the two refusals. A
    // retry after a refusal would shift the number, and this event would belong to a session that
    // has ended.
    server.tell("session.error", R"({"sessionID":"ses_5","error":{"name":"ContextOverflowError","data":{}}})");
  }
  EXPECT_EQ(end(""), "the opencode run failed: The model provider refuses this conversation: ContextOverflowError");
  EXPECT_EQ(server.heard(), "POST /session/ses_5/abort");
  start();
  // The abort must still reach the server although the turn's context is already cancelled. No
  // turn can follow in this test, as they all share that context.
  life.cancel();
  EXPECT_EQ(end(""), "the opencode run failed: context canceled");
  EXPECT_EQ(server.heard(), "POST /session/ses_6/abort");
}

// OpenCode asks a provider for ever that doesn't answer.
TEST_F(OpenCodeTurnTest, GivesUpWhenTheProviderDoes) {
  // A used-up limit ends the turn even though the next try is just 2 seconds away. For a lost
  // connection the reason also tells the long wait.
  const std::tuple<std::string_view, Duration, std::string_view> cases[] = {
      {"The usage limit has been reached", 2s, "The usage limit has been reached"},
      {"Cannot connect to API", 20min, "The model provider doesn't answer: Cannot connect to API (again in 20 min)"}};
  for (auto [says, pause, reason] : cases) {
    start();
    constexpr auto told =
        R"({{"sessionID":"ses_{}","status":{{"type":"retry","attempt":1,"message":"{}","next":{}}}}})";
    // The event names a point in time in milliseconds, not a pause, so the wait is added to the
    // present time.
    server.tell("session.status", fmt::format(told, sessions, says, (Time::now() + pause).seconds() * 1000));
    EXPECT_EQ(end(""), fmt::format("the opencode run failed: {}", reason));
    EXPECT_EQ(server.heard(), fmt::format("POST /session/ses_{}/abort", sessions));
  }
}

TEST_F(OpenCodeTurnTest, RefusesWhatCannotWork) {
  // Runs on the test's own thread, since each of these turns fails before it has a prompt to wait
  // for.
  auto refusal = [&] { return turn.run(life, task).error().text(); };
  choose("openrouter", "");
  EXPECT_EQ(refusal(), "no model was selected for the opencode engine");
  address.set("");
  EXPECT_EQ(refusal(), "opencode is not installed (set OPENCODE_DIR or put opencode on PATH)");
  machine.program("path/opencode", "exit 1");
  choose("subscription", "");
  EXPECT_EQ(refusal(), "opencode did not become ready: the OpenCode server has ended");
}

TEST_F(OpenCodeTurnTest, StartsAServerForTheTask) {
  address.set("");
  auto model = machine.home() / "model";
  fakes::need(files::replace(model, json::encode(fakes::ModelFile{.answersFrom = server.address()})));
  // The program notes its arguments, variables and the folder's files before it becomes the fake
  // server by exec. The sleep it leaves behind has a session of its own through setsid, so ending
  // the server's process group alone wouldn't reach it.
  machine.program("path/opencode", fmt::format(R"(echo "$@" > ~/arguments; env > ~/variables; ls > ~/files
setsid sleep 600 & echo $! > ~/left; exec "{}/llama-server" "$@" --model "{}")",
                                               fakes::modelServers.string(), model.string()));
  fakes::need(files::replace(machine.home() / "AGENTS.md", "Use tabs"));
  choose("openrouter", "z/glm", "sk-1");
  start();
  EXPECT_THAT(prompt, HasSubstr(R"("system":"Be kind.\n\nInstructions from AGENTS.md:\nUse tabs")"));
  auto content = [&](const char* file) { return files::read(machine.home() / file).value_or(""); };
  EXPECT_THAT(content("arguments"), StartsWith("--pure serve --hostname 127.0.0.1 --port "));
  // The server gets another key in the usual variable, and the provider's own never enters its
  // environment, where the agent's commands could read it.
  EXPECT_THAT(content("variables"), AllOf(HasSubstr("OPENROUTER_API_KEY=plg_"), Not(HasSubstr("sk-1"))));
  EXPECT_THAT(content("variables"),
              AllOf(HasSubstr(R"("model":"openrouter/z/glm","permission":{"*":"allow","bash":"ask","edit":"ask",)"
                              R"("external_directory":"deny","webfetch":"ask"})"),
                    HasSubstr(R"("share":"disabled")")));
  EXPECT_THAT(content("files"), Not(HasSubstr("opencode.json"))) << "another agent could change it";
  EXPECT_EQ(end(), "");
  auto left = text::toNumber<pid_t>(text::trim(content("left"))).value();
  // Signal 0 only asks whether the process exists. One that has ended but hasn't been collected by
  // its parent still does, with ") Z" in its stat file, and counts as gone here. So does one whose
  // file can't be read any more.
  while (::kill(left, 0) == 0 &&
         files::read(fmt::format("/proc/{}/stat", left)).value_or(") Z").find(") Z") == std::string::npos) {
    ASSERT_TRUE(life.sleep(1ms));
  }
}

TEST(StallWatch, WaitsForTheUserAndForTools) {
  const Context patience = fakes::patience();
  // Each watch has one limit that is soon reached and one that isn't, so the result shows which of
  // the two struck. Waiting 60 ms, three times the short limit, proves that a pause stops both
  // clocks.
  StallWatch silent({.idle = 20ms, .whole = 1h}), endless({.idle = 1h, .whole = 20ms});
  {
    StallWatch::Pause one(silent), other(endless);
    EXPECT_FALSE(silent.await(patience.within(60ms)));
    EXPECT_FALSE(endless.await(patience.within(60ms)));
  }
  // A busy watch doesn't count silence, as a tool may work for long without a word.
  silent.setBusy(true);
  EXPECT_FALSE(silent.await(patience.within(60ms)));
  silent.setBusy(false);
  EXPECT_EQ(silent.await(patience), StallWatch::Stall::idle);
  EXPECT_EQ(endless.await(patience), StallWatch::Stall::endless);
}

TEST(OpencodeNarrator, NamesWhatToolsDo) {
  // A command is told by its first line and a path by its last part, which goes before a title. A
  // path that isn't text, such as 7, is passed over for the title's first line. What is left is
  // the tool's name or, without one, "working".
  const std::pair<const char*, const char*> cases[] = {
      {R"({"tool":"Bash","state":{"input":{"command":" npm test\nls"}}})", "run: npm test"},
      {R"({"tool":"edit","state":{"input":{"path":"src/main.ts"}}})", "edit: main.ts"},
      {R"({"tool":"read","state":{"input":{"filePath":"/a/b.h"},"title":"b"}})", "read: b.h"},
      {R"({"tool":"grep","state":{"input":{"path":7},"title":"TODO\nmore"}})", "grep: TODO"},
      {R"({"tool":"todo"})", "todo"},
      {"{}", "working"},
  };
  for (auto [part, label] : cases) {
    EXPECT_EQ(toolProgressLabel(fakes::need(json::decode<opencode::Part>(part))), label);
  }
}

// Rules look at the names that the broker knows, and at all paths.
TEST(OpencodeNarrator, TellsTheBrokerWhatIsAsked) {
  // Both forms of the event are understood, permission with patterns and type with title. Patterns
  // become the lines of a command or the paths of an edit. Where the metadata has the full path of
  // the same file, "/app/a" replaces "app/a", so that the file isn't listed twice.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"permission":"bash","patterns":["a","b"]})", R"(Bash {"command":"a\nb"})"},
      {R"({"type":"Bash","title":"ls","metadata":{"x":1}})", R"(Bash {"command":"ls","x":1})"},
      {R"({"permission":"edit","patterns":["a",".env"],"metadata":{"diff":"-"}})",
       R"(Edit {"diff":"-","paths":["a",".env"]})"},
      {R"({"permission":"edit","patterns":["app/a"],"metadata":{"filepath":"/app/a"}})",
       R"(Edit {"paths":["/app/a"]})"},
      {R"({"permission":"websearch"})", "WebFetch {}"},
      {R"({"permission":"external_directory"})", "external_directory {}"},
  };
  for (auto [asked, expected] : cases) {
    auto call = askedCall(fakes::need(json::decode<opencode::Properties>(asked)));
    EXPECT_EQ(call.tool + " " + json::encode(call.input), expected);
  }
}

}  // namespace
}  // namespace pelora::agents
