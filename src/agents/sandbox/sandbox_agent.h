#pragma once

#include <string>

#include "agents/access/model_gateway.h"
#include "agents/turns/agent_command_line.h"
#include "agents/turns/agent_turn.h"
#include "agents/turns/chosen_model.h"

namespace pelora::agents {

// How the program of a run's agent is called in a container. It works with the model that the run has chosen, but gets
// none of the user's keys: those stay with the model gateway.
class SandboxAgent {
 public:
  // Finds the key, or starts the local model.
  static Result<SandboxAgent> of(const Context& context, models::Models& models, const TurnTask& task);

  const std::string& program() const { return turn_.agent; }

  // For one call, which gets a grant of its own. `address` is where the container finds the gateway.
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
