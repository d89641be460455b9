#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/times.h"

// How a provider of AI turns describes itself: its abilities, its health, and its models.
namespace pelora::runtime {

struct RuntimeCapabilities {
  bool modelControls = false, textOutput = false, tools = false, structuredOutput = false, imageInput = false,
       imageGeneration = false, imageEdit = false, pdfInput = false, sessions = false, resume = false, steer = false,
       interrupt = false, approvals = false, questions = false;

  void members(auto&& json) {
    json("modelControls", modelControls);
    json("textOutput", textOutput);
    json("tools", tools);
    json("structuredOutput", structuredOutput);
    json("imageInput", imageInput);
    json("imageGeneration", imageGeneration);
    json("imageEdit", imageEdit);
    json("pdfInput", pdfInput);
    json("sessions", sessions);
    json("resume", resume);
    json("steer", steer);
    json("interrupt", interrupt);
    json("approvals", approvals);
    json("questions", questions);
  }
};

struct AdapterHealth {
  std::string state;  // "ready", "degraded", "updating", "unavailable", "authentication-required"
  std::string version, protocolVersion, testedMinimum, testedMaximum;
  std::string updateAvailable;  // the newer version that there is
  std::string message;
  Time checkedAt;

  void members(auto&& json) {
    json("state", state);
    json("version", version, json::OmitEmpty);
    json("protocolVersion", protocolVersion, json::OmitEmpty);
    json("testedMinimum", testedMinimum, json::OmitEmpty);
    json("testedMaximum", testedMaximum, json::OmitEmpty);
    json("updateAvailable", updateAvailable, json::OmitEmpty);
    json("message", message, json::OmitEmpty);
    json("checkedAt", checkedAt);
  }
};

// How fresh the list of models is.
struct ModelCatalogueStatus {
  bool known = false;  // a model that isn't in the list doesn't exist
  Time lastSuccessfulAt, lastAttemptAt;
  bool refreshing = false, stale = false;
  std::string error;  // "provider_not_ready", "provider_start_failed", "discovery_failed"

  void members(auto&& json) {
    json("known", known);
    json("lastSuccessfulAt", lastSuccessfulAt, json::OmitEmpty);
    json("lastAttemptAt", lastAttemptAt, json::OmitEmpty);
    json("refreshing", refreshing);
    json("stale", stale);
    json("error", error);
  }
};

struct ModelControlOption {
  std::string id, label;

  void members(auto&& json) {
    json("id", id);
    json("label", label);
  }
};

// A choice that a model offers beside itself, such as "reasoningEffort" or "serviceTier".
struct ModelControlDescriptor {
  std::string id, label;
  std::vector<ModelControlOption> options;
  std::string defaultOption;

  void members(auto&& json) {
    json("id", id);
    json("label", label);
    json("options", options);
    json("default", defaultOption);
  }
};

struct ModelDescriptor {
  std::string id, label;
  std::vector<std::string> reasoningEfforts;
  std::int64_t contextWindow = 0;
  std::vector<std::string> speedTiers;
  std::string defaultReasoningEffort;
  std::vector<ModelControlDescriptor> controls;

  void members(auto&& json) {
    json("id", id);
    json("label", label);
    json("reasoningEfforts", reasoningEfforts);
    json("contextWindow", contextWindow);
    json("speedTiers", speedTiers);
    json("defaultReasoningEffort", defaultReasoningEffort);
    json("controls", controls);
  }
};

struct ProviderInstance {
  int schemaVersion = 1;
  std::string id;        // "codex-desktop", "cloud-desktop", …
  std::string provider;  // "anthropic", "openai", "cursor", "opencode", "cloud", "local"
  std::string adapterID, transport, label, runnerID;
  std::string location;  // "desktop", "cloud", "paired-desktop"
  RuntimeCapabilities capabilities;
  AdapterHealth health;
  std::vector<ModelDescriptor> models;
  std::optional<ModelCatalogueStatus> catalogue;
  std::string fullNames;  // of models begin like this; empty where the list has them

  bool ready() const { return health.state == "ready"; }
  bool knowsByFullName(std::string_view model) const { return !fullNames.empty() && model.starts_with(fullNames); }

  void members(auto&& json) {
    json("schemaVersion", schemaVersion);
    json("id", id);
    json("provider", provider);
    json("adapterId", adapterID);
    json("transport", transport);
    json("label", label);
    json("runnerId", runnerID);
    json("location", location);
    json("capabilities", capabilities);
    json("health", health);
    json("models", models);
    json("catalogue", catalogue, json::OmitEmpty);
  }
};

Result<> validateInstance(const ProviderInstance& instance);

// Fails when ids, labels or options of the model's controls are empty or repeated, or a default is none of the
// options.
Result<> validateControls(const ModelDescriptor& model);

// So long, and only of ASCII letters, digits and `others`.
bool isPlainName(std::string_view name, std::size_t longest, std::string_view others = "+-._");

// A control with one option for each distinct value that may be one: 1 to 96 letters, digits, ".", "_" and "-".
ModelControlDescriptor modelSelectControl(std::string id, std::string label, const std::vector<std::string>& values,
                                          std::string defaultOption);

}  // namespace pelora::runtime
