#pragma once

#include "agents/access/model_gateway.h"
#include "agents/cli/launcher.h"
#include "chat/builder_tools.h"
#include "remote/host/capabilities.h"

namespace pelora::models {
class Models;
}

namespace pelora::remote {

// Whether the request chooses more than model and effort, which only providers of AI turns can be told.
inline bool hasModelControls(const AssistantCompletePayload& payload) {
  return !payload.serviceTier.empty() || !payload.controls.empty();
}

// Has requests answered by whom they name: an agent's program, a provider of AI turns, an installed model or a model
// server of the user's. Any thread may call.
class AssistantAnswers {
 public:
  AssistantAnswers(agents::Launcher& launcher, agents::ModelGateway& gateway, runtime::Adapters& providers,
                   models::Models& models, chat::BuilderTools& builder, const Capabilities& capabilities)
      : launcher_(launcher),
        gateway_(gateway),
        providers_(providers),
        models_(models),
        builder_(builder),
        capabilities_(capabilities) {}

  // The payload has been checked, and has no blanks around its members. The text is as the model gave it, and may be
  // long. The error stays on this machine.
  Result<std::string> answer(const Context& context, const CommandReference& command,
                             const AssistantCompletePayload& payload);

 private:
  Result<std::string> askProgram(const Context& context, const CommandReference& command,
                                 const AssistantCompletePayload& payload);
  Result<std::string> executeRemoteCursorAssistant(const Context& context, const CommandReference& command,
                                                   const AssistantCompletePayload& payload);
  Result<std::string> executeRemoteLocalAssistant(const Context& context, const AssistantCompletePayload& payload);

  agents::Launcher& launcher_;
  agents::ModelGateway& gateway_;
  runtime::Adapters& providers_;
  models::Models& models_;
  chat::BuilderTools& builder_;
  const Capabilities& capabilities_;
};

}  // namespace pelora::remote
