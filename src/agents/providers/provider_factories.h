#pragma once

#include "agents/access/broker.h"
#include "agents/cli/launcher.h"
#include "agents/providers/agent_provider.h"
#include "chat/builder_tools.h"

namespace pelora::agents {

// As far as it is known without the program.
runtime::ProviderInstance managedProviderInstance(const AgentFacts& agent, Bridge& bridge);

// The provider of one of these agents. Looks for its program, and starts nothing.
Result<std::shared_ptr<AgentProvider>> newManagedProvider(const Context& context, const std::string& agent,
                                                          Launcher& launcher, chat::BuilderTools& builder,
                                                          Broker& broker);

}  // namespace pelora::agents
