#pragma once

#include "remote/host/host.h"

namespace pelora::remote {

// A machine of the user's, as the service lists it.
struct RemoteHostCloudRecord {
  std::uint64_t id = 0;
  std::string installID;
  std::string state;      // "pending", then "paired"
  Time phoneConfirmedAt;  // unset before

  void members(auto&& json) {
    json("ID", id);
    json("InstallID", installID);
    json("State", state);
    json("PhoneConfirmedAt", phoneConfirmedAt);
  }
};

Result<std::vector<RemoteHostCloudRecord>> listRemoteHosts(const Context& context, const CloudSession& session);

// Lets the service pair this machine, as the user has confirmed on the phone.
Result<> remoteHostActivate(const Context& context, const Host& self, const CloudSession& session,
                            const RemoteHostCloudRecord& host);

}  // namespace pelora::remote
