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
  std::string skills;    // for the agent, each time that its program is called
};

// The id of the run that the container of this name was started for.
std::string runOfContainer(std::string_view name);

// Whether programs in the container reach this machine's loopback address. There they could have the bridge run
// commands outside, so such a container doesn't isolate them.
bool reachesLoopback(const Context& context, const Container& container);

// A run's agent in a container of its own, which sees the run's worktree and nothing else of this machine. It must not
// outlive `task`.
class SandboxSession {
 public:
  static Result<std::unique_ptr<SandboxSession>> start(const Context& context, const SandboxParts& parts,
                                                       const TurnTask& task);
  ~SandboxSession();  // as end()

  // Calls the agent's program once. It remembers nothing of earlier calls. Its text goes to the task's output, and
  // `iteration` is given for calls by runLoop().
  Result<> runTask(const Context& context, const std::string& prompt, SandboxIteration* iteration = nullptr);

  // Returns when the container is gone, however long the engine takes. Fails only when the bridge ends meanwhile: then
  // the next one removes it.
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
