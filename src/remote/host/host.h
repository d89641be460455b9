#pragma once

#include <optional>

#include "bridge/bridge.h"
#include "bridge/room.h"
#include "remote/host/identity.h"

namespace pelora::remote {

// This machine as a host that the service can work on.
class Host {
 public:
  // Without an identity it can sign nothing, and so does nothing.
  Host(Bridge& bridge, std::optional<RemoteHostIdentity> identity) : bridge_(bridge), identity_(std::move(identity)) {}

  Room room();

 private:
  void handleIdentity(http::Request& request, http::ResponseWriter& reply);

  Bridge& bridge_;
  const std::optional<RemoteHostIdentity> identity_;
};

}  // namespace pelora::remote
