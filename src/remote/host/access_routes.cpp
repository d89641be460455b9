#include "base/json_object.h"
#include "base/secrets.h"
#include "http/replies.h"
#include "remote/host/relay.h"

// The pages of the desktop shell where the user lets others than this machine's own programs in, and pairs it with a
// phone. They bring the user's own access token.
namespace pelora::remote {

namespace {

struct Access {
  bool enabled = false;
  void members(auto&& json) { json("enabled", enabled); }
};

struct Approval {
  std::uint64_t hostID = 0;
  void members(auto&& json) { json("host_id", hostID); }
};

bool refuses(const http::Request& request, http::ResponseWriter& reply, const Config& config) {
  if (carriesBearer(request.headers.get("Authorization"), config.accessToken)) return false;
  http::writeError(reply, 401, "desktop bridge authorization required");
  return true;
}

// Lets the service pair this machine, as the user has confirmed on the phone.
Result<std::string> remoteHostActivate(const Context& context, const Host& self, const CloudSession& session,
                                       const RemoteHostCloudRecord& host) {
  auto text = activationPayload(session.account.tenantID, host.id, host.installID, host.phoneConfirmedAt);
  auto body = json::encode(json::object("Signature", TRY(self.signBase64(text))));
  auto path = fmt::format("/remote-desktop-host/{}/activate", host.id);
  return remoteHostRequest(context.within(requestTime), session, "POST", path, body);
}

}  // namespace

void Relay::tellAccess(http::Request& request, http::ResponseWriter& reply) {
  auto config = bridge_.config();
  if (!refuses(request, reply, *config)) http::writeJSON(reply, 200, Access{config->remoteAccessEnabled});
}

void Relay::handleRemoteHostAccess(http::Request& request, http::ResponseWriter& reply) {
  if (refuses(request, reply, *bridge_.config())) return;
  auto access = http::readJSON<Access>(request);
  if (!access) return http::writeError(reply, 400, "invalid JSON");
  auto saved = bridge_.configuration().update([&](Config& config) { config.remoteAccessEnabled = access->enabled; });
  if (access->enabled) {
    (void)wake_.offer({});
  } else {  // after the switch: whatever begins now sees it
    starts_.cancelAll();
    projects_.stopAllRemoteProjectCodeAgentRuns(bridge_.context());
  }
  if (!saved) return http::writeError(reply, 500, "could not save remote access setting");
  http::writeJSON(reply, 200, *access);
}

void Relay::handleRemoteHostApproval(http::Request& request, http::ResponseWriter& reply) {
  auto config = bridge_.config();
  if (refuses(request, reply, *config)) return;
  if (!config->remoteAccessEnabled) return http::writeError(reply, 409, "remote access is disabled on this desktop");
  auto approval = http::readJSON<Approval>(request);
  if (!approval || approval->hostID == 0) return http::writeError(reply, 400, "valid host_id required");
  if (!host_.hasIdentity()) return http::writeError(reply, 503, "desktop approval identity is unavailable");
  auto session = sessionOf(*config);
  auto hosts = listRemoteHosts(request.context, session);
  if (!hosts) return http::writeError(reply, 502, "could not load the pending desktop pairing");
  auto host = std::ranges::find(*hosts, approval->hostID, &RemoteHostCloudRecord::id);
  if (host == hosts->end()) {
    return http::writeError(reply, 404, "pending pairing does not belong to this desktop");
  }
  if (host->state != "pending" || !host->phoneConfirmedAt) {
    return http::writeError(reply, 409, "this desktop pairing is not awaiting approval");
  }
  if (!remoteHostActivate(request.context, host_, session, *host)) {
    return http::writeError(reply, 502, "could not approve the desktop pairing");
  }
  orLog("remote command", noteSequence(bridge_, host->id, 0));  // a new one, which counts anew
  (void)wake_.offer({});
  http::writeJSON(reply, 200, json::object("approved", true, "host_id", host->id));
}

}  // namespace pelora::remote
