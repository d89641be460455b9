#pragma once

#include <functional>
#include <memory>

#include "agents/sandbox/container.h"
#include "agents/sandbox/iteration_loop.h"
#include "agents/sandbox/sandbox_agent.h"
#include "agents/sandbox/worktree_projection.h"
#include "http/routes.h"
#include "http/server.h"

namespace pelora::agents {

struct SandboxParts {
  Bridge& bridge;
  ModelGateway& gateway;
  models::Models& models;
  ContainerEngine engine;
  Duration removalTime;  // after which people are told that a container is still there
};

// Whether the programs of a container reach all that listens at this machine's loopback address. With the bridge there,
// which runs commands for whoever asks, no container keeps them in.
bool reachesLoopback(const Context& context, const Container& container);

// A run's agent in a container of its own, which sees the run's worktree and nothing else of this machine. Lives within
// the turn, whose task it refers to.
class SandboxSession {
 public:
  static Result<std::unique_ptr<SandboxSession>> start(const Context& context, const SandboxParts& parts,
                                                       const TurnTask& task);
  ~SandboxSession();  // as end()

  // Calls the agent's program once, which remembers nothing of earlier calls. What it says goes to the task's output,
  // and to `iteration` when the call is one of runLoop().
  Result<> runTask(const Context& context, const std::string& prompt, SandboxIteration* iteration = nullptr);

  // Nothing works in the folder any more after this, however long the engine takes. It fails only when the bridge ends
  // meanwhile: then the next one sees to it.
  Result<> end();

 private:
  SandboxSession(const SandboxParts& parts, SandboxAgent agent, WorktreeProjection mounts, const TurnTask& task);
  Result<std::string> openGateway(const Context& context);
  Result<> removeContainer();

  const SandboxParts parts_;
  const SandboxAgent agent_;
  const WorktreeProjection mounts_;
  const TurnTask& task_;
  std::unique_ptr<Container> container_;
  std::string gatewayAddress_;
  http::RouteTable routes_;
  std::optional<http::Server> server_;  // of the gateway, where the container can't reach the bridge's own
};

}  // namespace pelora::agents
