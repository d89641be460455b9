#pragma once

#include "agents/providers/codex_catalogue.h"
#include "agents/providers/providers.h"
#include "agents/sandbox/sandbox_driver.h"

namespace pelora::agents {

// The pages where the user sets up their agents: which are there and signed in, installing one, signing in to it, and
// handing that sign-in over to the service. Any thread may call.
class SetUp {
 public:
  SetUp(Bridge& bridge, Launcher& launcher, Providers& providers, CodexModels& codexModels, SandboxDriver& sandbox)
      : bridge_(bridge), launcher_(launcher), providers_(providers), codexModels_(codexModels), sandbox_(sandbox) {}

  Room room();

 private:
  void handleCodeAgentClis(http::Request& request, http::ResponseWriter& reply);
  void handleSetupAdapters(http::Request& request, http::ResponseWriter& reply);
  void handleSetupAdapterAction(http::Request& request, http::ResponseWriter& reply);
  void handleSetupCliLoginStatus(http::Request& request, http::ResponseWriter& reply);
  void handleSetupExportSubscription(http::Request& request, http::ResponseWriter& reply);

  // Of an agent that isn't known, null.
  void install(const Context& context, const AgentFacts* agent, http::ResponseWriter& reply);
  void login(const Context& context, const AgentFacts* agent, http::ResponseWriter& reply);
  void exportSubscription(const Context& context, const AgentFacts* agent, bool consent, http::ResponseWriter& reply);

  Bridge& bridge_;
  Launcher& launcher_;
  Providers& providers_;
  CodexModels& codexModels_;
  SandboxDriver& sandbox_;
  TaskLock installing_;
};

}  // namespace pelora::agents
