#include "agents/roles/roles.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agents/runs/run_patch.h"
#include "fakes/bridge.h"
#include "fakes/cloud.h"
#include "fakes/scripted_adapter.h"
#include "http/replies.h"
#include "runtime/built_in_adapters.h"
#include "runtime/protocol/adapter_registry.h"

namespace pelora::agents {
namespace {

using Stage = fakes::ScriptedAdapter::Stage;

constexpr auto schema =
    R"({"type":"object","required":["done"],"properties":{"done":{"type":"boolean"},"why":{"type":"string"}}})";

class RoleTurnTest : public testing::Test {
 protected:
  RoleTurnTest() {
    agent->instance.models = {{.id = "gpt-a"}};
    agent->instance.capabilities.structuredOutput = true;
    fakes::need(adapters.add({}, agent));
    adapters.complete();
    setLimits("{}");
  }
  ~RoleTurnTest() override { bridge->tasks().stop(); }

  void setLimits(const std::string& limits) {
    auto answer = [=](http::Request& request, http::ResponseWriter& reply) {
      auto role = request.body().value_or("").find("judge") == std::string::npos ? "plan" : "judge";
      http::writeJSONText(reply, 200,
                          fmt::format(R"({{"Role":"{}","TaskOwnerUserID":7,"TenantID":3,"ConversationID":5,
                                          "SourceScope":"project","PermissionPosture":"auto","WorkspaceAccess":"all",
                                          "EffectiveLimits":{}}})",
                                      role, limits));
    };
    cloud.replace("/ai-agent-profile/resolve", answer);
  }

  RoleAnswer ask(const std::string& role, const Context& context = {}, std::optional<std::string_view> diff = {},
                 const std::string& proseAs = {}) {
    const RoleTask task{.account = accountOf(*bridge->config()),
                        .conversationID = 5,
                        .folder = workspace.path(),
                        .program = "codex",
                        .model = "codex-cli"};
    return roles.ask(context, task,
                     {.role = role,
                      .instructions = "Be strict.",
                      .input = [](auto&) { return "Is it done?"; },
                      .diff = diff,
                      .schema = schema,
                      .proseAs = proseAs});
  }

  std::string statusOf(const LifecycleStageEvidence& evidence) {
    auto turn = fakes::need(store.lastTurn({}, accountOf(*bridge->config()), evidence.auditSessionID));
    return turn ? turn->status : "";
  }

  const fakes::Folder workspace;
  fakes::Cloud cloud;
  fakes::TestBridge bridge{{runtime::schema()}, [this](Config& config) { config.apiBase = cloud.apiBase(); }};
  runtime::Store store{*bridge, fakes::need(runtime::loadOrCreateKey(*bridge->config()))};
  std::shared_ptr<fakes::ScriptedAdapter> agent = std::make_shared<fakes::ScriptedAdapter>();
  runtime::AdapterRegistry adapters;
  chat::Skills skills{*bridge};
  Roles roles{*bridge, store, adapters, skills};
};

TEST_F(RoleTurnTest, IsOneRecordedTurnThatMayOnlyRead) {
  runtime::ExecutionRequest asked;
  const auto longAnswer = fmt::format(R"({{"done":true,"why":"{}"}})", std::string(300'000, 'x'));
  agent->then([&](Stage& stage) {
    asked = stage.request;
    stage.say("Let me see");
    stage.tell("usage.updated", {.usage = runtime::UsageEvent{.inputTokens = 12}});
    stage.say(longAnswer);
    stage.status("completed");
  });
  auto [content, evidence] = ask("judge");
  ASSERT_TRUE(content) << content.error().text();
  EXPECT_EQ(*content, longAnswer);

  EXPECT_EQ(asked.profile, "structured");
  EXPECT_EQ(asked.permissionPosture + " " + asked.workspaceAccess, "ask read-only");
  EXPECT_EQ(asked.modelID, "");
  EXPECT_EQ(asked.instructions, "Be strict.");
  EXPECT_EQ(asked.response.format, "json");
  EXPECT_EQ(asked.resourceType + " " + asked.resourceRef, "conversation 5");

  EXPECT_EQ(statusOf(evidence), "completed");
  EXPECT_EQ(evidence.selectedInstanceID, "codex-desktop");
  EXPECT_EQ(evidence.profile.sourceScope, "project");
  EXPECT_EQ(evidence.usage.value().inputTokens, 12);
  EXPECT_TRUE(evidence.structuredApplied);
  EXPECT_FALSE(evidence.failure || evidence.workspaceMutationDetected);
}

TEST_F(RoleTurnTest, TellsTheSchemaToThoseWhoKnowNone) {
  agent->instance.capabilities.structuredOutput = false;
  agent->then([&](Stage& stage) {
    constexpr std::string_view asked = "JSON Schema. Do not use Markdown fences or add prose:\n";
    stage.say(stage.request.instructions.ends_with(fmt::format("{}{}", asked, schema)) ? R"({"done":true})"
                                                                                       : stage.request.instructions);
    stage.status("completed");
  });
  EXPECT_EQ(ask("plan").content.value_or("(failed)"), R"({"done":true})");
}

// As in an interview: a model may just ask.
TEST_F(RoleTurnTest, TakesPlainWordsWhereAMemberStandsForThem) {
  const std::pair<const char*, const char*> cases[] = {
      {"Which colour?", R"({"why":"Which colour?"})"},
      {"```html\n<p>a</p>\n```", R"({"why":"\u003cp\u003ea\u003c/p\u003e"})"},
      {R"(Is {"id": 4} enough?)", R"({"why":"Is {\"id\": 4} enough?"})"},
      {"I have all that I need.\n```json\n{ \"done\": true }\n```", R"({ "done": true })"},
      {R"(Is {"type":"error"} right?)", R"({"why":"Is {\"type\":\"error\"} right?"})"},
      {R"({"reason":"All is clear","Done":true})", R"({"reason":"All is clear","Done":true})"},
      {R"(<think>Is {"done":false} right? No.</think>{"done":true})", R"({"done":true})"},
      {R"({"answer":{"done":true}})", R"({"done":true})"},
      {R"({"done":true} No, wait: {"done":false})", R"({"done":false})"},
      {R"({"done":fal)", "(failed)"},
  };
  for (const auto& [said, answer] : cases) {
    agent->then([said = said](Stage& stage) {
      stage.say(said);
      stage.status("completed");
    });
    EXPECT_EQ(ask("plan", {}, {}, "why").content.value_or("(failed)"), answer);
  }
}

// A judge that sees only the end of a large change can't find what was asked for, nor a password in the first file.
TEST_F(RoleTurnTest, AJudgeSeesSomethingOfEachFile) {
  std::string diff = " a.cpp | 9 +\n";
  for (int file = 0; file < 6; ++file) {
    diff += fmt::format("\ndiff --git a/{0}.cpp b/{0}.cpp\n+first of {0}", file);
    for (int line = 0; line < (file == 3 ? 9 : 250); ++line) diff += fmt::format("\n+  call(\"{}\", {});", file, line);
    diff += fmt::format("\n+last of {}", file);
  }
  std::string seen;
  auto show = [&](std::int64_t contextWindow) {
    agent->instance.models = {{.id = "gpt-a", .contextWindow = contextWindow}};
    agent->instance.capabilities.sessions = false;
    agent->then([&](Stage& stage) {
      seen = stage.request.input;
      stage.say("Sure!\n```json\n{\"done\":true, \"more\": 1}\n```");
      stage.status("completed");
    });
    return ask("judge", {}, diff).content.value_or("(failed)");
  };
  EXPECT_EQ(show(32'000), R"({"done":true, "more": 1})");
  EXPECT_EQ(seen, "Is it done?" + diff);

  show(8'192);
  EXPECT_LT(seen.size(), 2 * 8'192 + 600);
  EXPECT_GT(seen.size(), 2 * 8'192 - 600);
  auto says = [&](const std::string& text) { return seen.find(text) != std::string::npos; };
  for (int file = 0; file < 6; ++file) {
    EXPECT_TRUE(says(fmt::format("+first of {}\n", file)) && says(fmt::format("+last of {}", file))) << file;
  }
  EXPECT_TRUE(says(": 0 files and the middle of long ones are left out"));
  EXPECT_TRUE(says("\n+  call(\"0\", 87);\n[... 78 lines are left out here ...]\n+  call(\"0\", 166);\n"));
}

TEST(RunPatch, OfVeryManyFilesSomeAreLeftOut) {
  std::string patch;
  for (int file = 0; file < 500; ++file) patch += fmt::format("\ndiff --git a/{}\n+{}", file, std::string(200, 'x'));
  auto shown = patchWithin(10'000, patch);
  EXPECT_LT(shown.size(), 10'500u);
  EXPECT_THAT(shown, testing::HasSubstr(": 453 files and"));
}

TEST_F(RoleTurnTest, FailsWithTheStageAndLeavesNothingBehind) {
  Context impatient;
  struct Case {
    std::string expected;
    fakes::ScriptedAdapter::Script script;
    Context context = {};
  };
  auto answer = [](Stage& stage) {
    stage.say(R"({"done":true})");
    stage.status("completed");
  };
  const Case cases[] = {
      {"completion: lifecycle runtime returned an empty event stream", [](Stage&) {}},
      {"completion: lifecycle runtime completed without output", [](Stage& stage) { stage.status("completed"); }},
      {"completion: lifecycle runtime ended without a completed terminal status",
       [](Stage& stage) { stage.say(R"({"done":true})"); }},
      {"invalid_structured_output: lifecycle runtime returned invalid JSON",
       [](Stage& stage) {
         stage.say("It is done.");
         stage.status("completed");
       }},
      {"invalid_structured_output: lifecycle runtime returned invalid JSON",
       [](Stage& stage) {
         stage.say(R"({"sorry":true})");
         stage.status("completed");
       }},
      {"runtime: no credit",
       [&](Stage& stage) {
         stage.tell("error", {.message = "no credit"});
         answer(stage);
       }},
      {"failed: lifecycle runtime failed", [](Stage& stage) { stage.status("failed"); }},
      {"interaction_required: lifecycle runtime requested interactive input",
       [](Stage& stage) {
         stage.tell("approval.requested", {.approval = runtime::ApprovalEvent{.requestID = "1", .action = "Write"}});
         while (!stage.life.ended()) stage.say("May I?");  // also fills the queue
       }},
      {"workspace_mutation: read-only lifecycle runtime changed the workspace",
       [&](Stage& stage) {
         fakes::need(files::create(workspace.path() / "left", ""));
         answer(stage);
       }},
      {"cancelled: context canceled",
       [&](Stage& stage) {
         impatient.cancel();
         (void)stage.life.sleep(1h);
       },
       impatient},
  };
  for (const auto& [expected, script, context] : cases) {
    agent->then(script);
    auto [content, evidence] = ask("judge", context);
    ASSERT_TRUE(evidence.failure) << expected;
    EXPECT_EQ(evidence.failure->code + ": " + evidence.failure->message, expected);
    EXPECT_FALSE(content);
    EXPECT_EQ(statusOf(evidence), "failed") << expected;
  }
}

TEST_F(RoleTurnTest, KeepsToTheLimitsOfItsProfile) {
  setLimits(R"({"TokenLimit":5})");
  EXPECT_EQ(ask("judge").evidence.failure.value().code, "unsupported_limit");
  EXPECT_THAT(agent->told(), testing::IsEmpty());

  setLimits(R"({"TimeLimitSeconds":1})");
  agent->then([](Stage& stage) { (void)stage.life.sleep(1h); });
  EXPECT_EQ(ask("judge").evidence.failure.value().code, "time_limit");
}

// The user may go on working in the checkout for which a build is planned.
TEST_F(RoleTurnTest, OnlyNotesChangesWhilePlanning) {
  agent->then([&](Stage& stage) {
    fakes::need(files::create(workspace.path() / "saved", ""));
    stage.say(R"({"done":true})");
    stage.status("completed");
  });
  auto [content, evidence] = ask("plan");
  EXPECT_TRUE(content);
  EXPECT_TRUE(evidence.workspaceMutationDetected);
}

// Nobody is signed in: the delegation is enough for the profile and for the answer.
TEST_F(RoleTurnTest, TheServiceAnswersForADelegatedTask) {
  fakes::need(bridge->configuration().update([](Config& config) { config.accessToken.clear(); }));
  cloud.signIn("", 9);  // the calls have a token of their own
  runtime::AdapterRegistry hosted;
  fakes::need(hosted.add({}, runtime::newCloudCompletionAdapter(*bridge)));
  hosted.complete();
  cloud.replace("/task/5/lifecycle-profile",
                fakes::answers(200, R"({"Role":"judge","TaskOwnerUserID":8,"TenantID":3,"ConversationID":5,
                  "EffectiveExecutor":{"ProviderInstanceID":12,"Location":"cloud","Model":"m1","ServiceTier":"fast",
                                       "Controls":{"reasoningEffort":"high"}}})"));
  cloud.replace("/task/5/lifecycle-complete",
                fakes::answers(200, R"({"Content":"Met","Provenance":{"provider":"anthropic","modelId":"m1"}})"));

  const RoleTask task{.account = accountOf(*bridge->config()),
                      .conversationID = 5,
                      .delegation = {cloud.apiBase() + "/task/5/lifecycle-profile", "t0k", "acme"},
                      .program = "codex"};
  auto [content, evidence] = Roles(*bridge, store, hosted, skills).ask({}, task, {.role = "judge", .input = [](auto&) {
                                                                                    return "Is it done?";
                                                                                  }});
  ASSERT_TRUE(content) << content.error().text();
  EXPECT_EQ(*content, "Met");
  EXPECT_EQ(evidence.provenance.provider, "anthropic");
  EXPECT_EQ(evidence.selectedModel, "m1");
}

}  // namespace
}  // namespace pelora::agents
