#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/json.h"

// Roles of a build ("plan", "judge", "design", "review") that the service carries out itself, since the models that
// the user or the team has chosen for them are there.
namespace pelora::runtime {

// With what the service lets a build ask for the profiles of its roles, without a sign-in.
struct LifecycleProfileDelegation {
  std::string url, token;
  std::string tenantCode;  // may be empty

  bool present() const;   // there is one, whole or not
  bool complete() const;  // it can be used
};

// The tenant to name beside the token; empty when none is known.
std::string lifecycleDelegationTenant(const LifecycleProfileDelegation& delegation);

// Who shall carry out a role. Whatever is empty is left open.
struct LifecycleProfileExecutor {
  std::string serviceTier;
  std::map<std::string, std::string> controls;
  std::optional<std::uint64_t> providerInstanceID;  // the service's own number for it
  std::string providerInstanceKey;                  // the id of an instance on this machine
  std::string provider, adapter, runnerRef, location, transport, model, cli, reasoningEffort;

  void members(auto&& json) {
    json("ServiceTier", serviceTier, json::OmitEmpty);
    json("Controls", controls, json::OmitEmpty);
    json("ProviderInstanceID", providerInstanceID, json::OmitEmpty);
    json("ProviderInstanceKey", providerInstanceKey, json::OmitEmpty);
    json("Provider", provider, json::OmitEmpty);
    json("Adapter", adapter, json::OmitEmpty);
    json("RunnerRef", runnerRef, json::OmitEmpty);
    json("Location", location, json::OmitEmpty);
    json("Transport", transport, json::OmitEmpty);
    json("Model", model, json::OmitEmpty);
    json("CLI", cli, json::OmitEmpty);
    json("ReasoningEffort", reasoningEffort, json::OmitEmpty);
  }
};

// Who has carried it out.
struct LifecycleCompletionProvenance {
  std::string providerInstanceID, provider, adapterID, transport, runnerID, location, modelID, adapterVersion;

  void members(auto&& json) {
    json("providerInstanceId", providerInstanceID, json::OmitEmpty);
    json("provider", provider, json::OmitEmpty);
    json("adapterId", adapterID, json::OmitEmpty);
    json("transport", transport, json::OmitEmpty);
    json("runnerId", runnerID, json::OmitEmpty);
    json("location", location, json::OmitEmpty);
    json("modelId", modelID, json::OmitEmpty);
    json("adapterVersion", adapterVersion, json::OmitEmpty);
  }
};

struct LifecycleCloudExecution {
  LifecycleProfileDelegation delegation;
  std::string role;
  LifecycleProfileExecutor expectedExecutor;

  // What the service says. Written during the turn: only to be read once its queue has closed.
  LifecycleCompletionProvenance actualProvenance;
};

}  // namespace pelora::runtime
