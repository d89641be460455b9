#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/store.h"

namespace pelora::wiki {
class Wiki;
}

// From what a client asks for to what an adapter gets.
namespace pelora::runtime {

struct TurnBody {
  std::string requestID, providerInstanceID, input;
  std::vector<AttachmentRef> attachments;
  std::string instructions, modelID, reasoningEffort, serviceTier;
  std::map<std::string, std::string> controls;
  std::string permissionPosture;
  std::optional<ArtifactGenerationRequest> artifactRequest;
  ResponseContract response;

  void members(auto&& json) {
    json("requestId", requestID);
    json("providerInstanceId", providerInstanceID);
    json("input", input);
    json("attachments", attachments);
    json("instructions", instructions);
    json("modelId", modelID);
    json("reasoningEffort", reasoningEffort);
    json("serviceTier", serviceTier);
    json("controls", controls);
    json("permissionPosture", permissionPosture);
    json("artifactRequest", artifactRequest);
    json("response", response);
  }
};

// What is left open, the session's admission tells. The instance is that of its active segment.
Result<ExecutionRequest> executionRequest(const Context& context, wiki::Wiki& wiki, Store& store, const Admission& at,
                                          const Session& session, const ProviderInstance& instance, TurnBody body);

// The request with what was said in the session before in front of its input. For an agent or model that doesn't know
// it.
Result<ExecutionRequest> withEarlierConversation(const Context& context, Store& store, const Admission& at,
                                                 ExecutionRequest request);

// The request's input for a model that takes no more than `most` bytes: with less of what was said earlier.
std::string inputWithin(std::size_t most, const ExecutionRequest& request);

// What the user says with a request: its input, else the names of its attachments.
std::string saidBy(const ExecutionRequest& request);

// As the store keeps it. None for a blank text.
std::vector<EventEnvelope> userMessage(std::string text);

}  // namespace pelora::runtime
