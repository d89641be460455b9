#pragma once

#include <string>

#include "agents/access/model_gateway.h"
#include "agents/adapters/coding_agent.h"
#include "agents/turns/agent_driver.h"
#include "models/models.h"

namespace pelora::agents {

// The command line of a run's agent in a container. It uses the run's model by way of the model gateway, which has the
// user's keys: none enters the container.
struct SandboxAgent {
  std::string runID;
  CLITurn turn;
  ContainerService service;  // as this system sees it
  std::string instructions;  // of the repository, for an agent that doesn't read them by itself

  // For one call, with a grant of its own. `address` is that of the gateway, as seen from the container.
  Result<CLIInvocation> invocation(ModelGateway& gateway, const std::string& address, std::string prompt) const;
};

// Finds the key, or starts the local model.
Result<SandboxAgent> sandboxAgentFor(const Context& context, models::Models& models, const TurnTask& task);

}  // namespace pelora::agents
