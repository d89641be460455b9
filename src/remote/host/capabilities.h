#pragma once

#include "agents/cli/launcher.h"
#include "agents/providers/codex_catalogue.h"
#include "base/kept_answer.h"
#include "remote/host/local_adapters.h"
#include "remote/host/relay_records.h"
#include "runtime/protocol/adapter.h"

namespace pelora::remote {

// What this machine offers to its user who is elsewhere.
struct RemoteHostAdvertisement {
  std::vector<std::string> methods;     // "cli:codex", "harness:ollama", …
  std::vector<CapabilityLabel> models;  // of servers, by the ids of their adapters, and installed ones
  std::vector<std::string> localModels;
  std::vector<RemoteLocalAdapter> localAdapters;
};

// Finds that out whenever it is asked, but for the sign-ins of agents, which hold for some minutes. Any thread may
// call.
class Capabilities {
 public:
  Capabilities(agents::Launcher& launcher, runtime::Adapters& providers, agents::CodexModels& codexModels);

  // Whether the agent's program is there, and signed in as far as it can tell.
  bool isReady(const Context& context, std::string_view agent);

  // Begins to ask the agents anew whether they are signed in. Later calls wait for the answer.
  void renewSignIns();

  // May take some seconds while programs are asked.
  RemoteHostAdvertisement remoteHostAdvertisement(const Context& context);
  CapabilitySnapshot remoteHostCapabilitySnapshotFor(const Context& context, const RemoteHostAdvertisement& offered);
  CapabilitySnapshot remoteHostCapabilitySnapshot(const Context& context) {
    return remoteHostCapabilitySnapshotFor(context, remoteHostAdvertisement(context));
  }

  // The one that a request names by "harness:ollama" and its id, if it is on offer.
  Result<RemoteLocalAdapter> remoteLocalAdapter(std::string_view id, std::string_view harness) const;

 private:
  using SignIn = KeptAnswer<bool>;

  std::vector<std::string> remoteHostBaseCapabilities(const Context& context);
  void addProviderModels(const Context& context, const std::string& agent, CapabilitySnapshot& snapshot);

  agents::Launcher& launcher_;
  runtime::Adapters& providers_;
  agents::CodexModels& codexModels_;
  SignIn claude_, codex_;
};

// The words of a list for the service, with the one for phases of its work while these are switched on. At most 32.
std::vector<std::string> withLocalLoop(const Config& config, std::vector<std::string> words);

}  // namespace pelora::remote
