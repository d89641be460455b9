#include "agents/roles/runtime_selection.h"

#include <gtest/gtest.h>

#include "base/tasks.h"
#include "fakes/need.h"
#include "fakes/scripted_adapter.h"
#include "runtime/protocol/adapter_registry.h"

namespace pelora::agents {
namespace {

class RuntimeSelectionTest : public testing::Test {
 protected:
  RuntimeSelectionTest() {
    add("codex", "ready", {{.id = "gpt-a"}, {.id = "gpt-b"}});
    add("claude", "ready", {{.id = "sonnet"}});
    add("cloud", "authentication-required", {});
    add("cursor", "unavailable", {});
    adapters.complete();
  }
  void add(const std::string& name, const std::string& health, std::vector<runtime::ModelDescriptor> models) {
    auto adapter = std::make_shared<fakes::ScriptedAdapter>(name + "-desktop");
    adapter->instance.adapterID = name;
    adapter->instance.transport = name == "cloud" ? "cloud-api" : "stdio";
    adapter->instance.health.state = health;
    adapter->instance.health.message = "sign in";
    adapter->instance.models = std::move(models);
    if (name == "claude") adapter->instance.fullNames = "claude-";
    fakes::need(adapters.add({}, adapter));
  }

  // "codex-desktop gpt-a", and what the evidence has to say; or why there is nobody.
  std::string select(std::string_view profileText, const LifecycleRuntimeSelectionRequest& like) {
    auto profile = fakes::need(json::decode<LifecycleResolvedProfile>(profileText));
    LifecycleStageEvidence evidence;
    auto selection = selectLifecycleRuntime(adapters, {},
                                            {.profile = profile,
                                             .delegation = like.delegation,
                                             .fallbackProviderInstanceID = like.fallbackProviderInstanceID,
                                             .fallbackModelID = like.fallbackModelID,
                                             .byAnother = like.byAnother},
                                            evidence);
    if (!selection) return selection.error().text();
    EXPECT_EQ(evidence.selectedInstanceID, selection->provider.instance.id);
    auto chosen = fmt::format("{} {}", evidence.selectedInstanceID, evidence.selectedModel);
    for (const auto& more : {selection->reasoningEffort, selection->serviceTier, evidence.degradedReason}) {
      if (!more.empty()) chosen += " " + more;
    }
    return chosen + (evidence.selectionRejection.empty() ? "" : " instead");
  }

  runtime::AdapterRegistry adapters;
  const LifecycleResolvedProfile none;
  const runtime::LifecycleProfileDelegation undelegated, delegated{"http://localhost/lifecycle-profile", "t"};
};

// Just after the start of the bridge, programs are still asked what they can do.
TEST_F(RuntimeSelectionTest, AwaitsWhoIsStillBeingLookedAt) {
  runtime::AdapterRegistry starting(0s);
  auto adapter = std::make_shared<fakes::ScriptedAdapter>("claude-desktop");
  starting.expect(adapter->instance);
  auto profile = fakes::need(
      json::decode<LifecycleResolvedProfile>(R"({"EffectiveExecutor":{"ProviderInstanceKey":"claude-desktop"}})"));
  Tasks beside;
  fakes::need(beside.start("look", [&](const Context& context) {
    (void)context.sleep(20ms);
    fakes::need(starting.add({}, adapter));
  }));
  LifecycleStageEvidence evidence;
  EXPECT_TRUE(selectLifecycleRuntime(starting, {}, {.profile = profile, .delegation = undelegated}, evidence));
}

TEST_F(RuntimeSelectionTest, FindsWhoeverFitsTheProfile) {
  constexpr std::string_view nobody = "no ready lifecycle runtime satisfies the resolved executor";
  const LifecycleRuntimeSelectionRequest codex{none, undelegated, "codex-desktop", "gpt-b"};
  const LifecycleRuntimeSelectionRequest other{none, undelegated, "codex-desktop", "gpt-b", true};
  const LifecycleRuntimeSelectionRequest service{none, delegated, "codex-desktop", "gpt-b"};
  struct Case {
    const char* profile;
    const LifecycleRuntimeSelectionRequest& request;
    std::string expected;
  };
  const Case cases[] = {
      // The caller's own program does what the profile gives to nobody.
      {"{}", codex, "codex-desktop gpt-b"},
      {"{}", {none, undelegated, "codex-desktop", "older"}, "codex-desktop  instead"},
      {"{}", {none, undelegated, "claude-desktop", "claude-haiku-4-5"}, "claude-desktop claude-haiku-4-5"},
      {"{}", {none, undelegated, "", ""}, std::string(nobody)},
      {"{}",
       {none, undelegated, "cursor-desktop", ""},
       std::string(nobody) + ": scripted is not ready on this desktop: sign in"},
      {"{}", other, "codex-desktop gpt-b forced_self_review"},

      {R"({"EffectiveExecutor":{"Transport":"STDIO"}})", codex, "claude-desktop "},
      {R"({"EffectiveExecutor":{"Transport":"stdio"}})", other, "claude-desktop "},
      {R"({"EffectiveExecutor":{"CLI":"codex","Model":"gpt-a","ReasoningEffort":"high","ServiceTier":"fast"}})", codex,
       "codex-desktop gpt-a high fast"},
      {R"({"EffectiveExecutor":{"CLI":"codex","ReasoningEffort":"high"}})", codex, "codex-desktop "},
      {R"({"EffectiveExecutor":{"CLI":"codex","Model":"gone"}})", codex, std::string(nobody)},
      {R"({"EffectiveExecutor":{"CLI":"cursor"}})", codex,
       std::string(nobody) + ": scripted is not ready on this desktop: sign in"},
      {R"({"EffectiveExecutor":{"CLI":"cursor"},"ApprovedFallbackExecutors":[{},{"CLI":"codex"}]})", codex,
       "codex-desktop gpt-a instead"},

      // Refused by the organisation: no fallback may take its place.
      {R"({"RequestedExecutor":{"CLI":"codex"},"GovernanceReason":" too dear ",
           "ApprovedFallbackExecutors":[{"CLI":"claude"}]})",
       codex, "too dear"},

      // The service does it under a delegation, signed in or not.
      {R"({"EffectiveExecutor":{"ProviderInstanceID":5,"Location":"Cloud","Model":"big","ServiceTier":"fast"}})",
       service, "cloud-desktop big"},
      {R"({"EffectiveExecutor":{"ProviderInstanceID":5,"Location":"Cloud","Model":"big"}})", codex,
       std::string(nobody)},
  };
  for (const auto& [profile, request, expected] : cases) EXPECT_EQ(select(profile, request), expected) << profile;
}

}  // namespace
}  // namespace pelora::agents
