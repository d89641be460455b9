#include <gmock/gmock.h>

#include <thread>

#include "fakes/call.h"
#include "fakes/cloud.h"
#include "fakes/machine.h"
#include "fakes/scripted_adapter.h"
#include "runtime/protocol/adapter_registry.h"
#include "studio/studio.h"
#include "studio/workspace/workspaces.h"
#include "wiki/schema.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace pelora::studio {
namespace {

using fakes::need;
using Stage = fakes::ScriptedAdapter::Stage;

struct Service {
  fakes::Cloud cloud;
};

class VideoChatTest : public testing::Test, public Service {
 protected:
  VideoChatTest() {
    cloud.replace("/chat/", fakes::answers(200, "{}"));
    need(adapters.add(machine.patience, claude));
    need(adapters.add(machine.patience, codex));
    adapters.complete();
    need(ensureVideoWorkspace(*machine.bridge, 42, "Talk"));
    need(machine.bridge->tasks().start("skills", [this](const Context& context) { skills.keepUp(context); }));
  }
  ~VideoChatTest() override { machine.bridge->tasks().stop(); }

  std::string ask(const std::string& path, const std::string& body) {
    return fakes::call(asked->room(), "POST", "/video-studio/" + path, body, {{"Origin", "pelora-app://localhost"}})
        .body;
  }
  std::string say(const std::string& message, const std::string& more = "") {
    return ask("chat", fmt::format(R"({{"projectId":42,"conversationId":7,"message":"{}"{}}})", message, more));
  }

  fakes::Machine machine{{wiki::schema(), runtime::schema()},
                         [this](Config& config) { config.apiBase = cloud.apiBase(); }};
  std::shared_ptr<fakes::ScriptedAdapter> claude = std::make_shared<fakes::ScriptedAdapter>("claude-desktop"),
                                          codex = std::make_shared<fakes::ScriptedAdapter>("codex-desktop");
  runtime::AdapterRegistry adapters;
  runtime::Store store{*machine.bridge, need(runtime::loadOrCreateKey(*machine.bridge->config()))};
  agents::Broker broker{*machine.bridge};
  agents::AdapterDriver adapterDriver{*machine.bridge, store, adapters, broker};
  chat::Answers answers{*machine.bridge};
  chat::Skills skills{*machine.bridge};
  Studio studio{*machine.bridge, store, adapters, broker, adapterDriver, answers, skills, {.between = 50ms}};
  Studio* asked = &studio;
};

TEST_F(VideoChatTest, HasTheAgentWorkInTheProjectsFolder) {
  need(files::replace(videoWorkspaceRoot() / "talk-42/script.md", "an old one of the agent's"));
  cloud.replace("/video-project/42", fakes::answers(200, R"({"ScriptDocumentID":9})"));
  cloud.replace("/document/9", fakes::answers(200, "{}"));
  runtime::ExecutionRequest request;
  claude->then([&](Stage& stage) {
    request = stage.request;
    stage.say("Cut");
    stage.status("completed");
  });
  EXPECT_THAT(say(" Cut it ", R"(,"cli":" Claude ","model":"default","reasoningEffort":"disabled")"),
              AllOf(HasSubstr("Starting Claude..."), HasSubstr("Launching Claude Code in the video workspace"),
                    HasSubstr(R"("text":"Cut")"), Not(HasSubstr("event: error")), EndsWith("data: [DONE]\n\n")));
  EXPECT_EQ(request.workingDirectory, (videoWorkspaceRoot() / "talk-42").string());
  EXPECT_EQ(request.logicalConversationID, "video:7");
  EXPECT_EQ(request.resourceType + request.resourceRef, "video-project42");
  EXPECT_EQ(request.input + request.modelID + request.reasoningEffort, "Cut it");
  EXPECT_THAT(request.instructions,
              AllOf(HasSubstr("Video Studio MCP tools:"), HasSubstr("script.md exists but was not written")));
  EXPECT_THAT(request.askedTools, testing::Contains("video_import_files"));
  EXPECT_THAT(cloud.calls("/chat/7/append", 1).at(0).body, AllOf(HasSubstr("Cut"), HasSubstr("video:claude")));

  // The other agent takes over, then the first one goes on anew. Each is told what was said.
  say("More", R"(,"cli":"codex")");
  say("And more");
  const std::string said = "start: Conversation so far:\n\nUser: Cut it\n\nAssistant: Cut\n\nUser: More";
  EXPECT_THAT(codex->told(), ElementsAre(said));
  EXPECT_THAT(claude->told(), ElementsAre("start: Cut it", said + "\n\nAssistant: Hello\n\nUser: And more"));
}

TEST_F(VideoChatTest, HasTheUserAskedBeforeScriptsOfOthersRun) {
  std::vector<runtime::ExecutionRequest> requests;
  for (auto script : {"", "mine()"}) {
    if (*script) need(files::makeFolders(videoWorkspaceRoot() / "talk-42/tools"));
    if (*script) need(files::replace(videoWorkspaceRoot() / "talk-42/tools/align.py", script));
    claude->then([&](Stage& stage) {
      requests.push_back(stage.request);
      runtime::ApprovalEvent approval{.requestID = "a", .action = "tool"};
      approval.call.tool = "mcp__pelora__video_transcribe";
      stage.tell("approval.requested", {.approval = approval});
      stage.answers.pop(stage.life);
      stage.status("completed");
    });
    std::jthread decides([&] {
      while (*script && !broker.isAsking("7")) ASSERT_TRUE(machine.patience.sleep(1ms));
      broker.cancelGen("7");
    });
    EXPECT_EQ(say("Transcribe").find("event: permission_request") == std::string::npos, !*script);
  }
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_THAT(requests[0].askedTools, Not(testing::Contains("video_transcribe")));
  EXPECT_TRUE(requests[0].toolVariables.empty());
  EXPECT_THAT(requests[1].askedTools, testing::Contains("video_transcribe"));
  EXPECT_EQ(requests[1].toolVariables.size(), 1u);
}

TEST_F(VideoChatTest, LeavesTheProjectWhereItIsFound) {
  auto file = videoWorkspaceRoot() / "talk-42/project.json";
  auto unfinished = file.parent_path() / "media" / fmt::format("{}killed", Draft::prefix);
  auto rendered = machine.bridge->config()->dataFolder() / "pelora-turn-killed";
  auto manifest = need(files::read(file));
  claude->then([&](Stage& stage) {
    need(files::replace(file, "my plan"));
    need(files::replace(unfinished, "half of the footage"));
    need(files::makeFolders(rendered));
    stage.status("completed");
  });
  say("Plan it");
  EXPECT_EQ(need(files::read(file)), manifest);
  EXPECT_EQ(need(files::read(file.parent_path() / "project (2).json")), "my plan");
  EXPECT_FALSE(fs::exists(unfinished));
  EXPECT_FALSE(fs::exists(rendered));
}

TEST_F(VideoChatTest, RenewsWhatItsAgentReadsSideBySide) {
  Event hasAskedForTheLast;
  cloud.replace("/video-project/42", [&](http::Request& request, http::ResponseWriter&) {
    EXPECT_TRUE(hasAskedForTheLast.await(request.context));
  });
  cloud.replace("/user-memory/video-block", [&](http::Request&, http::ResponseWriter&) { hasAskedForTheLast.set(); });
  say("Cut");
  EXPECT_TRUE(hasAskedForTheLast.isSet());
}

TEST_F(VideoChatTest, WaitsForToolsAndUsersButNotForever) {
  Studio impatient{*machine.bridge, store, adapters, broker, adapterDriver, answers, skills, {.silence = 100ms}};
  asked = &impatient;
  claude->then([](Stage& stage) {
    stage.tell("tool.started", {.tool = runtime::ToolEvent{.callID = "a", .name = "video_transcribe"}});
    stage.tell("approval.requested", {.approval = runtime::ApprovalEvent{.requestID = "a", .action = "tool"}});
    stage.answers.pop(stage.life);
    (void)stage.life.sleep(300ms);
    stage.status("completed");
  });
  // The user is asked until the tool is at work, however slow the machine is.
  std::jthread asks([&] { broker.askUser(machine.patience, {.genKey = "7"}, "Which one?"); });
  while (!broker.isAsking("7")) ASSERT_TRUE(machine.patience.sleep(1ms));
  std::jthread decides([&] {
    while (broker.pendingFor("7").size() < 2) need(machine.patience.sleep(1ms));
    broker.cancelGen("7");
  });
  EXPECT_THAT(say("Transcribe"), Not(HasSubstr("The assistant stopped responding")));

  claude->then([](Stage& stage) {
    stage.tell("tool.started", {.tool = runtime::ToolEvent{.callID = "b", .name = "Bash"}});
    stage.tell("message.delta", {.text = "It runs in the background"});
    (void)stage.life.sleep(1h);
  });
  EXPECT_THAT(say("Cut"), HasSubstr("The assistant stopped responding. Please try again."));
  machine.bridge->tasks().stop();
}

TEST_F(VideoChatTest, TellsWhatHasFailed) {
  claude->then([](Stage& stage) {
    stage.say("Half");
    stage.tell("error", {.message = " no credit "});
  });
  EXPECT_THAT(say("Cut"), AllOf(HasSubstr("The assistant's answer broke off"), HasSubstr("no credit")));
  codex->instance.health.state = "unavailable";
  codex->instance.health.message = "CLI is not installed";
  EXPECT_THAT(say("Cut", R"(,"cli":"codex")"), HasSubstr(R"({"error":"Codex can't start: CLI is not installed")"));
  const std::pair<std::string, std::string> cases[] = {
      {R"({"conversationId":7,"message":"a"})", "projectId is required"},
      {R"({"projectId":42,"message":"a"})", "conversationId is required"},
      {R"({"projectId":42,"conversationId":7,"message":" "})", "message is required"},
      {R"({"projectId":42,"conversationId":7,"message":"a","cli":"OpenCode"})",
       "unsupported cli: opencode (expected claude or codex)"},
      {R"({"projectId":43,"conversationId":7,"message":"a"})", "workspace not found"},
  };
  for (const auto& [body, error] : cases) EXPECT_THAT(ask("chat", body), HasSubstr(error));
  need(machine.bridge->configuration().update([](Config& config) { config.tenantID = config.userID = 0; }));
  EXPECT_THAT(say("Cut"), HasSubstr(R"({"error":"sign in to Pelora before starting a video session")"));
}

TEST_F(VideoChatTest, ANewMessageTakesBackTheAnswerToTheLast) {
  std::atomic<int> working = 0;
  auto work = [&](Stage& stage) {
    EXPECT_EQ(++working, 1) << "two agents in one conversation";
    stage.say("Working");
    (void)stage.life.sleep(100ms);
    --working;
    stage.status("completed");
  };
  claude->then(work).then(work);
  std::jthread first([&] { say("First"); });
  claude->told(1);
  EXPECT_THAT(say("Second"), HasSubstr("Working"));
  first.join();
  EXPECT_EQ(cloud.calls("/chat/7/append", 1).size(), 1U);
}

}  // namespace
}  // namespace pelora::studio
