#pragma once

#include <string>

#include "agents/access/model_gateway.h"
#include "agents/adapters/coding_agent.h"
#include "agents/turns/agent_driver.h"
#include "models/models.h"

namespace pelora::agents {

// The command line of a run's agent in a container. It uses the run's model by way of the model gateway, which has the
// user's keys: none enters the container.
class SandboxAgent {
 public:
  // Finds the key, or starts the local model.
  static Result<SandboxAgent> of(const Context& context, models::Models& models, const TurnTask& task);

  const std::string& program() const { return turn_.agent; }

  // The command line for one call, with a grant of its own. `address` is that of the gateway, as seen from the
  // container.
  Result<CLIInvocation> invocation(ModelGateway& gateway, const std::string& address, std::string prompt) const;

 private:
  std::string runID_;
  CLITurn turn_;
  ContainerService service_;  // as this system sees it
  std::string instructions_;  // of the repository, for an agent that doesn't read them by itself
};

}  // namespace pelora::agents
