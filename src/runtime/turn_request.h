#pragma once

#include <limits>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/store.h"

namespace pelora::chat {
class Skills;
}
namespace pelora::wiki {
class Wiki;
}

// Turns a client's request into an adapter's.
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

// What the client leaves open is as in the session. The instance is that of its active segment.
Result<ExecutionRequest> executionRequest(const Context& context, wiki::Wiki& wiki, chat::Skills& skills, Store& store,
                                          const Admission& at, const Session& session, const ProviderInstance& instance,
                                          TurnBody body);

// For what stands beside the request's instructions and input, such as what was said before, in bytes. All together
// may take two thirds of the model's context, in which a token has three.
std::size_t roomFor(const ProviderInstance& instance, const ExecutionRequest& request);

// Between which events of a session something was said. Less than whole if that isn't all there was.
struct Stretch {
  std::uint64_t after = 0, before = std::numeric_limits<std::int64_t>::max();
  bool isWhole = true;
};

// What was said there, to stand in front of what the user says next, in about `room` bytes. Empty when nothing was.
Result<std::string> earlierConversation(const Context& context, Store& store, const Account& account,
                                        const std::string& sessionID, std::size_t room, Stretch stretch = {});

// The request with what its agent or model doesn't know of the conversation in front of its input, as far as it has
// room for that. The session with which an agent goes on knows all up to the last turn that it has answered. Of that
// one, it may have forgotten half if it was broken off. A session that has never answered isn't gone on with.
Result<ExecutionRequest> withEarlierConversation(const Context& context, Store& store, const Admission& at,
                                                 const ProviderInstance& instance, ExecutionRequest request);

// The request's input with less of the earlier conversation, for a model that takes no more than `most` bytes.
std::string inputWithin(std::size_t most, const ExecutionRequest& request);

// The event for what the user says: a text, or else the names of what is attached. None when there is neither.
std::vector<EventEnvelope> userMessage(const std::string& input, const std::vector<AttachmentRef>& attachments = {});

}  // namespace pelora::runtime
