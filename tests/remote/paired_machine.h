#pragma once

#include "fakes/machine.h"
#include "remote/host/host.h"
#include "remote/host/schema.h"
#include "remote/relay_cloud.h"

namespace pelora::remote {

// A user's machine that is paired with the service and lets it give commands. Whatever a test makes on it goes before
// it: the test ends its tasks first.
struct PairedMachine {
  explicit PairedMachine(std::vector<Database::Schema> schemas = {}) {
    schemas.push_back(schema());
    fakes::need(bridge.database().prepare(schemas));
    fakes::need(bridge.configuration().update([this](Config& config) {
      config.apiBase = cloud.apiBase();
      config.remoteAccessEnabled = true;
    }));
  }
  ~PairedMachine() { bridge.tasks().stop(); }

  // As the program does with what a room does by itself.
  void run(const Room& room) {
    for (const auto& loop : room.loops) fakes::need(bridge.tasks().start(loop.name, loop.work));
  }

  fakes::Cloud cloud;
  fakes::Machine machine;
  Bridge& bridge = *machine.bridge;
  const RemoteHostIdentity identity = fakes::need(loadOrCreateRemoteHostIdentity(*bridge.config()));
  RelayCloud service{cloud, bridge.device().installID(), identity.publicBase64()};
  Host host{bridge, identity, 5ms};
};

}  // namespace pelora::remote
