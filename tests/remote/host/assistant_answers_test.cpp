#include "remote/host/assistant_answers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "chat/builder_context.h"
#include "fakes/chat_model.h"
#include "remote/assistants.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace pelora::remote {
namespace {

class AssistantAnswersTest : public testing::Test, public Assistants {
 protected:
  Result<std::string> ask(AssistantCompletePayload payload) {
    if (payload.feature.empty()) payload.feature = "chat";
    return answers.answer(machine.patience, {.account = accountOf(*bridge.config()), .commandID = 9, .sessionID = 5},
                          payload);
  }
  // Passes for an agent's program, which notes what it was told.
  void install(const std::string& program, const std::string& script) {
    machine.program("path/" + program, "cat > ~/prompt; echo \"$*\" > ~/arguments; env > ~/environment\n" + script);
  }
  std::string noted(const std::string& what) { return files::read(machine.home() / what).value_or("nothing"); }
};

TEST_F(AssistantAnswersTest, ComeFromTheProgramsOfAgents) {
  install("codex",
          R"(echo '{"type":"item.completed","item":{"type":"agent_message","text":"I look."}}'
             echo '{"type":"item.completed","item":{"type":"agent_message","text":"{}"}}'
             echo '{"type":"turn.completed"}'; echo noise >&2)");
  EXPECT_EQ(ask({.system = "Be kind.", .user = "-Hello", .harness = "cli:codex", .responseFormat = "json"}).value(),
            "{}");
  EXPECT_EQ(noted("prompt"),
            "Be kind.\n\nUser request:\nReturn only valid JSON with no markdown fence or commentary.\n\n-Hello");
  EXPECT_THAT(noted("arguments"),
              AllOf(HasSubstr("--sandbox read-only"), HasSubstr("--mcp-context"), HasSubstr("--ephemeral")));
  EXPECT_THAT(noted("environment"), Not(HasSubstr("PELORA_TOOL_NONCE")));

  install("claude", R"(echo 'A warning' >&2
                       echo '{"type":"assistant","message":{"content":[{"type":"text","text":"I look."}]}}'
                       echo '{"type":"result","result":"Hello"}')");
  for (auto* effort : {"Disabled", "none"}) {
    EXPECT_EQ(ask({.user = "Hi", .harness = "cli:claude", .reasoningEffort = effort}).value(), "Hello");
    EXPECT_THAT(noted("arguments"), Not(HasSubstr("--effort"))) << effort;
  }

  install("opencode", "echo Hello; echo '> build' >&2");
  EXPECT_EQ(ask({.user = "Hi", .harness = "harness:opencode", .reasoningEffort = "high"}).value(), "Hello\n");
  EXPECT_THAT(noted("arguments"), HasSubstr("--variant high"));
  EXPECT_EQ(noted("prompt"), "Hi");

  install("opencode", R"(echo '{"type":"text","part":{"type":"text","text":"Half an"}}'
                         echo '{"type":"step_finish","part":{"type":"step-finish","reason":"length"}}')");
  EXPECT_FALSE(ask({.user = "Hi", .harness = "harness:opencode"}));

  install("claude", "echo Not logged in; exit 1");
  EXPECT_FALSE(ask({.user = "Hi", .harness = "cli:claude"}));
}

TEST_F(AssistantAnswersTest, BuildWithTheToolsForIt) {
  install("claude", R"(echo '{"type":"result","result":"Done"}')");
  ASSERT_TRUE(ask({.user = "Hi", .feature = "site", .harness = "cli:claude", .siteID = 4}));
  EXPECT_THAT(noted("prompt"),
              AllOf(StartsWith(chat::builderInstruction({.feature = "site", .siteID = 4})), EndsWith("\n\nHi")));
  EXPECT_THAT(noted("environment"), AllOf(HasSubstr("PELORA_TOOL_NONCE="), HasSubstr("PELORA_CONVERSATION_ID=5\n"),
                                          HasSubstr("PELORA_TOOL_SITE_ID=4\n")));
  ASSERT_TRUE(ask({.user = "Hi", .feature = "site", .harness = "cli:claude"}));
  EXPECT_EQ(noted("prompt"), "Hi");
}

TEST_F(AssistantAnswersTest, ComeFromModelServers) {
  fakes::ChatModel model;
  addServer(model.address());
  model.then([](auto&, auto& reply) {
    http::writeJSONText(reply, 200, R"({"choices":[{"message":{"content":"{}"},"finish_reason":"stop"}]})");
  });
  EXPECT_EQ(
      ask({.system = "Be kind.", .user = "Hi", .harness = "harness:ollama", .model = "mine", .responseFormat = "json"})
          .value(),
      "{}");
  auto question = model.questions().at(0);
  EXPECT_EQ(question["model"], "qwen");
  EXPECT_EQ(question["response_format"]["type"], "json_object");
  EXPECT_FALSE(ask({.user = "Hi", .harness = "harness:openai-compatible", .model = "mine"}));
  EXPECT_FALSE(ask({.user = "Hi", .harness = "harness:local-llama", .model = "missing"}));
}

TEST_F(AssistantAnswersTest, ComeFromProvidersInWhichNobodyIsAsked) {
  auto codex = std::make_shared<fakes::ScriptedAdapter>("codex-desktop");
  codex->instance.capabilities.modelControls = true;
  fakes::need(adapters.add(machine.patience, codex));
  auto askCodex = [&](std::string feature = "chat", std::string format = "") {
    return ask({.serviceTier = "fast",
                .user = "Hi",
                .feature = std::move(feature),
                .harness = "cli:codex",
                .model = "default",
                .responseFormat = std::move(format)});
  };
  codex->then([](auto& stage) {
    EXPECT_EQ(stage.request.workspaceAccess, "read-only");
    EXPECT_EQ(stage.request.modelID, "default");  // controls are for a model that is listed
    EXPECT_EQ(stage.request.segmentID, "remote-assistant:5");
    stage.say("I look.");
    stage.tell("approval.requested", {.approval = runtime::ApprovalEvent{.requestID = "a1", .action = "Run"}});
    EXPECT_EQ(stage.answers.pop(stage.life), "deny");
    stage.tell("error", {.message = "The connection was lost; trying again"});
    stage.say("Hello");
    stage.status("completed");
  });
  EXPECT_EQ(askCodex().value(), "Hello");
  EXPECT_THAT(codex->told(), ElementsAre("start: Hi", "deny once: a1"));

  auto askBack = [](auto& stage) {
    stage.say("I look.");
    runtime::QuestionEvent question{.requestID = "q1", .prompt = "Which?", .options = {{"1", "Blue"}, {"2", "Red"}}};
    stage.tell("question.requested", {.question = question});
    (void)stage.life.sleep(60s);
  };
  codex->then(askBack);
  EXPECT_EQ(askCodex().value(), "Which?\nBlue / Red");
  codex->then(askBack);
  EXPECT_FALSE(askCodex("chat", "json"));
  codex->then([](auto& stage) {
    stage.say("Half of");
    stage.status("failed");
  });
  EXPECT_FALSE(askCodex());
  EXPECT_EQ(askCodex("unknown").error().text(), "execution profile is not supported");
}

}  // namespace
}  // namespace pelora::remote
