#include "runtime/protocol/execution_request.h"

#include <algorithm>

#include "base/text.h"
#include "runtime/protocol/permission_posture.h"

namespace pelora::runtime {

namespace {

using text::isBlank, text::isOneOf;

constexpr std::size_t mostControls = 16;
constexpr std::string_view profiles[] = {"chat", "site", "coding", "design", "document", "automation", "structured"};
constexpr std::string_view accesses[] = {"", "read-only", "workspace-write"};

// Null is as good as left out.
bool hasSchema(const ResponseContract& response) {
  auto schema = text::trim(response.jsonSchema.text);
  return !schema.empty() && schema != "null";
}

bool isIdentified(const ExecutionRequest& request) {
  const std::string_view names[] = {request.requestID, request.logicalConversationID, request.segmentID,
                                    request.providerInstanceID, request.runnerID};
  return request.tenantID != 0 && request.userID != 0 && std::none_of(std::begin(names), std::end(names), isBlank);
}

Result<> validateContent(const ExecutionRequest& request, const RuntimeCapabilities& capabilities) {
  if (isBlank(request.input) && request.attachments.empty()) return fail("execution input is required");
  for (const auto& attachment : request.attachments) {
    bool image = attachment.kind == "image";
    if (image ? capabilities.imageInput : attachment.kind == "pdf" && capabilities.pdfInput) continue;
    return fail("this assistant can't read {} - {}", isBlank(attachment.name) ? "the attachment" : attachment.name,
                image ? "choose another assistant" : "paste its text instead");
  }
  return {};
}

// A control that stands for a member of the request.
Result<> takeOver(std::string& member, const std::string& value, std::string_view conflict) {
  if (!member.empty() && member != value) return fail("{}", conflict);
  member = value;
  return {};
}

bool offers(const ModelDescriptor& model, const std::string& control, const std::string& value) {
  return std::any_of(model.controls.begin(), model.controls.end(), [&](const auto& one) {
    return one.id == control &&
           std::any_of(one.options.begin(), one.options.end(), [&](const auto& option) { return option.id == value; });
  });
}

}  // namespace

std::string managedBuilderConversationID(const ExecutionRequest& request) {
  if (request.artifactRequest && request.artifactRequest->conversationID != 0) {
    return std::to_string(request.artifactRequest->conversationID);
  }
  auto conversation = text::trim(request.logicalConversationID);
  auto last = conversation.find(':') == conversation.npos ? "" : conversation.substr(conversation.rfind(':') + 1);
  auto number = text::toNumber<std::uint64_t>(last).value_or(0);
  return number == 0 ? std::string(conversation) : std::to_string(number);
}

Result<> validateRequest(const ExecutionRequest& request, const RuntimeCapabilities& capabilities) {
  bool hasControls = !request.controls.empty() || !request.serviceTier.empty();
  if (hasControls && !capabilities.modelControls) return fail("provider does not support model controls");
  if (request.controls.size() > mostControls) return fail("too many model control selections");
  if (request.schemaVersion != 1) return fail("unsupported schema version {}", request.schemaVersion);
  if (!isIdentified(request)) return fail("execution request identity is incomplete");
  if (!isOneOf(request.profile, profiles)) return fail("execution profile is not supported");
  if (request.operation != "respond") return fail("execution operation is not supported");
  if (!capabilities.textOutput) return fail("provider does not support text output");
  if (!withName<PermissionPosture>(request.permissionPosture)) return fail("permission posture is not supported");
  if (!isOneOf(request.workspaceAccess, accesses)) return fail("workspace access is not supported");
  if (!request.serviceTier.empty() && request.serviceTier != "fast") return fail("service tier is not supported");
  if (isBlank(request.resourceType) != isBlank(request.resourceRef)) {
    return fail("execution resource context is incomplete");
  }
  TRY(validateContent(request, capabilities));
  bool wantsTools = !request.toolProfileID.empty() && request.toolProfileID != "none";
  if (wantsTools && !capabilities.tools) return fail("provider does not support tools");
  TRY(validateResponse(request.response));
  if (hasSchema(request.response) && !capabilities.structuredOutput) {
    return fail("provider does not support structured output");
  }
  if (!request.resumeCursor.empty() && !capabilities.resume) return fail("provider does not support resume");
  return {};
}

Result<> validateResponse(const ResponseContract& response) {
  bool json = response.format == "json";
  if (!json && !response.format.empty() && response.format != "text") return fail("response format is not supported");
  if (!hasSchema(response)) return {};
  auto schema = text::trim(response.jsonSchema.text);
  if (!json) return fail("JSON schema requires json response format");
  json::Reader reader(schema);
  if (reader.peek() == '{') reader.skip();
  if (!schema.starts_with('{') || !reader.finish()) return fail("response JSON schema must be an object");
  return {};
}

Result<ExecutionRequest> resolveModelControls(ExecutionRequest request, const ProviderInstance& instance) {
  // Some list what they take when they are told none.
  const std::string wanted = request.modelID.empty() ? "default" : request.modelID;
  auto model = std::ranges::find(instance.models, wanted, &ModelDescriptor::id);
  if (model == instance.models.end()) {
    if (request.modelID == "default") request.modelID.clear();
    bool known = instance.catalogue && instance.catalogue->known && !instance.knowsByFullName(request.modelID);
    if (known && !request.modelID.empty()) return fail("selected model is no longer available; choose a replacement");
    if (!request.reasoningEffort.empty() || !request.serviceTier.empty()) {
      return fail("select a discovered model before setting reasoning effort or speed");
    }
    if (!request.controls.empty()) return fail("select a discovered model before setting model controls");
    return request;
  }

  for (const auto& [control, value] : request.controls) {
    if (!offers(*model, control, value)) {
      return fail("model control {} is not available for this model", text::quote(control));
    }
    if (control == "reasoningEffort") {
      TRY(takeOver(request.reasoningEffort, value, "conflicting reasoning effort selections"));
    } else if (control == "serviceTier") {
      TRY(takeOver(request.serviceTier, value, "conflicting speed selections"));
    } else {
      return fail("model control {} is not supported by this adapter", text::quote(control));
    }
  }
  if (!request.reasoningEffort.empty() && !isOneOf(request.reasoningEffort, model->reasoningEfforts)) {
    return fail("selected reasoning effort is not available for this model");
  }
  if (!request.serviceTier.empty() && !isOneOf(request.serviceTier, model->speedTiers)) {
    return fail("selected speed is not available for this model");
  }
  return request;
}

}  // namespace pelora::runtime
