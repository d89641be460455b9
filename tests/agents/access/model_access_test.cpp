#include "agents/access/model_access.h"

#include <gtest/gtest.h>

#include "agents/access/model_service.h"
#include "fakes/sealed.h"

namespace pelora::agents {
namespace {

std::string credential(std::string_view adapter, std::string_view format) {
  return fmt::format(R"(,"Credential":{{"SchemaVersion":1,"AdapterID":"{}","Format":"{}","SealedPayload":" sealed "}})",
                     adapter, format);
}
std::string target(std::string_view adapter, std::string_view backend, std::string_view more = {}) {
  return fmt::format(R"({{"AdapterID":"{}","BackendID":"{}"{}}})", adapter, backend, more);
}

// A body that carries older members beside its selection.
ModelAccess bodyWith(std::string_view agent, std::string_view planner = "null") {
  constexpr auto form = R"({{"Cli":"old","Model":"old","OpenRouterBaseURL":"old","OpenRouterModel":"old",
      "OpenRouterSealedKey":"old","SubscriptionCredentialType":"old","SubscriptionSealedCredential":"old",
      "EngineProvider":"old","Execution":{{"ProtocolVersion":2,"Agent":{},"Planner":{}}}}})";
  return fakes::need(json::decode<ModelAccess>(fmt::format(form, agent, planner)));
}

std::string told(const ModelAccess& access) {
  return fmt::format("{} {} | {} {} {} | {} {} | {}", access.cli, access.model, access.openRouterBaseURL,
                     access.openRouterModel, access.openRouterSealedKey, access.subscriptionCredentialType,
                     access.subscriptionSealedCredential, access.engineProvider);
}

using Apply = Result<> (*)(ModelAccess& access);
constexpr Apply forChat = applyChatExecution, forRun = applyExecution;

TEST(ModelAccess, TakesOverWhatTheSelectionSaysAndKeepsTheRest) {
  const auto login = credential("codex-cli", "codex.auth-json.v1");
  const auto key = credential("claude-code", "openrouter.api-key.v1");
  const struct {
    Apply apply;
    std::string agent;
    std::string_view expected;  // or the error
  } cases[] = {
      {forChat, target("codex-cli", "ambient", R"(,"ModelID":" m ")" + login),
       "codex m | old old old | codex_auth_json sealed | old"},
      {forChat, target("claude-code", "openrouter", R"(,"ModelID":"m","Endpoint":"https://openrouter.ai/api/")" + key),
       "claude m | https://openrouter.ai/api m sealed | old old | old"},
      {forChat, target("opencode", "local"), "chat execution adapter is not supported"},
      {forRun, target("claude-code", "ambient"), "claude  |   old | old old | "},
      {forRun, target("claude-code", "openrouter", key),
       "claude  | https://openrouter.ai/api/v1  sealed | old old | openrouter"},
      {forRun, target("codex-cli", "", login), "codex  |   old | codex_auth_json sealed | "},
      {forRun, target("opencode", "ambient"), "opencode  |   old | old old | subscription"},
      {forRun, target("opencode", "opencode-go", credential("opencode", "opencode.api-key.v1")),
       "opencode  | https://opencode.ai/zen/go/v1  sealed | old old | opencode-go"},
      {forRun, target("unknown", ""), "agent execution target: adapter is not supported"},
  };
  for (const auto& [apply, agent, expected] : cases) {
    auto access = bodyWith(agent);
    auto applied = apply(access);
    EXPECT_EQ(applied ? told(access) : applied.error().text(), expected) << agent;
  }
}

TEST(ModelAccess, OnlyABuildHasAPlanner) {
  auto key = credential("opencode", "openrouter.api-key.v1");
  auto body = bodyWith(target("opencode", "openrouter", key), target("opencode", "openrouter", R"(,"ModelID":"p")"));
  auto access = body;
  EXPECT_EQ(applyChatExecution(access).error().text(), "chat execution does not accept a planner target");
  EXPECT_EQ(applyExecution(access).error().text(), "run execution does not accept a planner target");

  PlannerChoice choice;
  ASSERT_TRUE(applyExecution(access, choice));
  EXPECT_EQ(told(access), "opencode  | https://openrouter.ai/api/v1 p sealed | old old | openrouter");
  EXPECT_EQ(choice.planner + choice.model, "opencodep");
}

TEST(ModelService, OpensTheKeyOfAChat) {
  fakes::Folder folder;
  fakes::TestBridge bridge{{}, {}, fakes::withDeviceKey(folder)};
  const auto sealed = fakes::sealFor(*bridge, " sk-1\n");
  const struct {
    std::string_view baseURL;
    std::string key;
    std::string_view expected;  // or the error
  } cases[] = {
      {" https://ai.example/v1 ", sealed, "sk-1 at https://ai.example/v1"},
      {"", "", " at "},
      {"https://ai.example/v1", " ", "OpenRouter execution credential is incomplete"},
      {"", sealed, "OpenRouter execution credential is incomplete"},
      {"https://ai.example/v1", "c2VhbGVk", "could not open the OpenRouter execution credential"},
      {"https://ai.example/v1", fakes::sealFor(*bridge, " "), "the OpenRouter execution credential is empty"},
  };
  for (const auto& [baseURL, key, expected] : cases) {
    ModelAccess access{.openRouterBaseURL = std::string(baseURL), .openRouterSealedKey = key};
    auto service = resolveOpenRouterOverride(*bridge, access);
    EXPECT_EQ(service ? service->apiKey + " at " + service->baseURL : service.error().text(), expected);
  }
}

TEST(ModelService, GivesEachProgramTheAddressThatItExpects) {
  const std::string_view cases[][3] = {
      // delivered, for claude, for codex
      {"https://openrouter.ai/api/v1", "https://openrouter.ai/api", "https://openrouter.ai/api/v1"},
      {"https://openrouter.ai/api/", "https://openrouter.ai/api", "https://openrouter.ai/api/v1"},
      {"https://ai.example/v1", "https://ai.example/v1", "https://ai.example/v1"},
  };
  for (const auto& [delivered, claude, codex] : cases) {
    EXPECT_EQ(openRouterAddress("claude", delivered), claude);
    EXPECT_EQ(openRouterAddress("codex", delivered), codex);
  }
}

}  // namespace
}  // namespace pelora::agents
