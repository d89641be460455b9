#pragma once

#include "agents/access/broker.h"
#include "agents/providers/agent_provider.h"
#include "bridge/room.h"
#include "chat/builder_tools.h"
#include "runtime/protocol/adapter_registry.h"

namespace pelora::models {
class Models;
}

namespace pelora::agents {

// All providers of AI turns: the service's models, the user's agent programs, installed or not, and this machine's
// models. They are made in the background, since asking a program for its version may take seconds.
class Providers : public runtime::AdapterRegistry {
 public:
  Providers(Bridge& bridge, Launcher& launcher, models::Models& models, chat::BuilderTools& builder, Broker& broker)
      : bridge_(bridge), launcher_(launcher), models_(models), builder_(builder), broker_(broker) {}

  Room room();

  // Makes them anew, in the background. The old ones finish their turns.
  void rebuild();

  // Makes one agent's anew, after its program was installed: "codex".
  Result<> rebuild(const Context& context, const std::string& agent);

  void refreshCatalogues(const Context& context) override;

  // After the user has signed in to an agent.
  void refreshManagedCatalogueAfterLogin(const Context& context, const std::string& agent);

 private:
  void bootstrap(const Context& context);
  Result<> addAll(const Context& context);
  std::shared_ptr<AgentProvider> managed(const std::string& agent) const;

  Bridge& bridge_;
  Launcher& launcher_;
  models::Models& models_;
  chat::BuilderTools& builder_;
  Broker& broker_;
  TaskLock building_;
};

}  // namespace pelora::agents
