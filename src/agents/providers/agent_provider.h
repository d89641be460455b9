#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "agents/adapters/agent_adapter.h"
#include "agents/providers/setup_probe.h"
#include "base/kept_answer.h"
#include "base/queue.h"

namespace pelora::agents {

// One of the user's agent programs as a provider of AI turns, whether it is there, signed in and running or not. The
// program starts when it is first needed, and anew when it has ended. Its models are asked for now and then, in the
// background once they are known. A turn keeps its provider: one that was replaced ends with the last of them. Any
// thread may call.
class AgentProvider : public runtime::Adapter, public std::enable_shared_from_this<AgentProvider> {
 public:
  struct Options {
    runtime::ProviderInstance base;  // what is known without the program
    std::function<ManagedSetupStatus(const Context& context)> setup;
    ManagedCompatibility compatibility;
    std::function<Result<std::shared_ptr<AgentAdapter>>()> build;
    std::function<Result<>(runtime::ExecutionRequest& request)> place = {};  // sets the folder of a turn that has none

    // Puts the skills into the request's instructions that the agent's session lacks. `known` are those that it has
    // had, and from then on has.
    std::function<void(const Context& context, runtime::ExecutionRequest& request, std::string& known)> tellSkills =
        [](auto&&...) {};

    // Whether the user may have signed in to the agent since the last call, or changed networks. Programs keep the
    // sign-in and the proxy that they have begun with, so a new one does the turns from then on.
    std::function<bool()> isOutdated = [] { return false; };
    Duration staleAfter = 15min;  // for the list of models
    Duration retryAfter = 30s;
    Duration patience = 2s;  // that describe() waits for the models of a program that has never listed them
  };
  explicit AgentProvider(Options options);

  Result<runtime::ProviderInstance> describe(const Context& context) override;
  Result<runtime::SessionHandle> start(const Context& context, const runtime::ExecutionRequest& request) override;
  Result<runtime::SessionHandle> resume(const Context& context, const runtime::ExecutionRequest& request) override;

  // Asks the program for its models. While that is being done already, what is known so far comes back at once. A
  // program that fails is no error here: its description has the failure.
  Result<runtime::ProviderInstance> refreshCatalogue(const Context& context);

  // When the program last listed its models; unset when it never has.
  Time lastRefreshed() const { return known({}).catalogue->lastSuccessfulAt; }

 private:
  using Inner = std::shared_ptr<AgentAdapter>;
  using Begin = decltype(&runtime::Adapter::start);

  runtime::ProviderInstance known(runtime::AdapterHealth health) const;
  runtime::ProviderInstance refresh(const Context& context);
  runtime::ProviderInstance discover(const Context& context);
  Result<runtime::ProviderInstance> askProgram(const Context& context);
  Result<runtime::SessionHandle> begin(const Context& context, const runtime::ExecutionRequest& request, Begin how);
  Result<Inner> ready(const Context& context);
  Result<Inner> inner(const Context& context);

  const Options options_;

  TaskLock building_;  // for what follows
  Inner inner_;

  mutable std::mutex mutex_;  // for what follows
  Time lastAttemptAt_;

  KeptAnswer<runtime::ProviderInstance> refreshed_;  // last: it works on the others
};

}  // namespace pelora::agents
