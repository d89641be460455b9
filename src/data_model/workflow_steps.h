#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace pelora::data_model {

// One kind of step that the workflow builder offers.
struct WorkflowStepCapability {
  std::string key, label, category, description;
  std::optional<std::vector<std::string>> configKeys;  // absent where the step takes none
  bool sideEffect = false, implemented = true;
  std::vector<std::string> productTypes = {"erp", "pelora"};
  bool supportsSimple = true;

  void members(auto&& json) {
    json("Key", key);
    json("Label", label);
    json("Category", category);
    json("Description", description);
    json("ConfigKeys", configKeys);
    json("SideEffect", sideEffect);
    json("Implemented", implemented);
    json("ProductTypes", productTypes);
    json("SupportsSimple", supportsSimple);
  }
};
const std::vector<WorkflowStepCapability>& workflowStepCapabilities();
const std::vector<std::string>& workflowStepTypes();  // their keys

// What a run of a workflow can be, as for listOf().
inline constexpr std::string_view workflowStatuses = "NEW, QUEUED, PROCESSING, PAUSED, PROCESSED, ERROR, CANCELLED";

// A ready-made workflow. Its edges name the steps by their ids within the template.
struct WorkflowTemplateStep {
  std::string tempID, name, label, stepType;
  std::string config;  // a JSON object
  double positionX = 0, positionY = 120;
  int maxRetries = 2, timeoutSeconds = 300;
};
struct WorkflowTemplateEdge {
  std::string sourceTempID, targetTempID, sourcePort, targetPort, runOn, label;

  void members(auto&& json) {
    json("SourceTempID", sourceTempID);
    json("TargetTempID", targetTempID);
    json("SourcePort", sourcePort, json::OmitEmpty);
    json("TargetPort", targetPort, json::OmitEmpty);
    json("RunOn", runOn, json::OmitEmpty);
    json("Label", label, json::OmitEmpty);
  }
};
struct WorkflowTemplate {
  std::string key, name, description, category;
  std::vector<std::string> productTypes;
  std::vector<WorkflowTemplateStep> steps;
  std::vector<WorkflowTemplateEdge> edges;
};
const std::vector<WorkflowTemplate>& builtinWorkflowTemplates();

}  // namespace pelora::data_model
