#pragma once

#include <optional>
#include <string>

#include "agents/access/execution_protocol.h"

namespace pelora::agents {

// Which program does the work of a request, with which model, and the key or sign-in for that. Requests for chats, runs
// and builds contain this and list its members among their own. Keys and sign-ins are sealed for this device.
struct ModelAccess {
  std::string cli, model, reasoningEffort;
  std::string openRouterBaseURL, openRouterModel, openRouterSealedKey;  // of any service that speaks OpenAI's protocol
  std::optional<BuildExecution> execution;                              // the newer form of all the others

  std::string serviceTier, engineProvider;
  std::string subscriptionCredentialType, subscriptionSealedCredential;

  void members(auto&& json) {
    chatMembers(json);
    json("ServiceTier", serviceTier, json::OmitEmpty);
    json("EngineProvider", engineProvider, json::OmitEmpty);
    json("SubscriptionCredentialType", subscriptionCredentialType, json::OmitEmpty);
    json("SubscriptionSealedCredential", subscriptionSealedCredential, json::OmitEmpty);
  }

  // A chat names a subscription by `Execution` only.
  void chatMembers(auto&& json) {
    json("Cli", cli);
    json("Model", model, json::OmitEmpty);
    json("ReasoningEffort", reasoningEffort, json::OmitEmpty);
    json("OpenRouterBaseURL", openRouterBaseURL, json::OmitEmpty);
    json("OpenRouterModel", openRouterModel, json::OmitEmpty);
    json("OpenRouterSealedKey", openRouterSealedKey, json::OmitEmpty);
    json("Execution", execution, json::OmitEmpty);
  }
};

// Who plans a build.
struct PlannerChoice {
  std::string planner, model, reasoningEffort;

  void members(auto&& json) {
    json("Planner", planner);
    json("PlannerModel", model, json::OmitEmpty);
    json("PlannerReasoningEffort", reasoningEffort, json::OmitEmpty);
  }
};

// Copy what `execution` says into the other members, which are all that later code reads. To be called before any other
// check of a request; one for which they fail must not be used.
Result<> applyChatExecution(ModelAccess& access);
Result<> applyExecution(ModelAccess& access);                          // of a run
Result<> applyExecution(ModelAccess& access, PlannerChoice& planner);  // of a build

}  // namespace pelora::agents
