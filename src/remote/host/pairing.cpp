#include "remote/host/pairing.h"

#include "base/json_object.h"

namespace pelora::remote {

Result<std::vector<RemoteHostCloudRecord>> listRemoteHosts(const Context& context, const CloudSession& session) {
  auto list = TRY(remoteHostRequest(context.within(requestTime), session, "GET", "/remote-desktop-host/"));
  return TRY_IN("decode response", json::decode<std::vector<RemoteHostCloudRecord>>(list));
}

Result<> remoteHostActivate(const Context& context, const Host& self, const CloudSession& session,
                            const RemoteHostCloudRecord& host) {
  if (!host.phoneConfirmedAt || !self.hasIdentity()) return fail("desktop activation identity is unavailable");
  auto text = activationPayload(session.account.tenantID, host.id, host.installID, host.phoneConfirmedAt);
  auto body = json::encode(json::object("Signature", TRY(self.signBase64(text))));
  auto path = fmt::format("/remote-desktop-host/{}/activate", host.id);
  TRY(remoteHostRequest(context.within(requestTime), session, "POST", path, body));
  return {};
}

}  // namespace pelora::remote
