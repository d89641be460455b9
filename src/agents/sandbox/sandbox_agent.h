#pragma once

#include <string>

#include "agents/access/model_gateway.h"
#include "agents/turns/agent_command_line.h"
#include "agents/turns/agent_driver.h"
#include "agents/turns/chosen_model.h"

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
  struct Service {
    std::string name;  // for the gateway
    std::string baseURL, credential;
  };
  Result<Service> chooseService(const Context& context, models::Models& models, const TurnTask& task);

  std::string runID_;
  CLITurn turn_;
  Service service_;
  OpencodeModel opencode_;    // when the agent is OpenCode
  std::string instructions_;  // of the repository, for the same
};

}  // namespace pelora::agents
