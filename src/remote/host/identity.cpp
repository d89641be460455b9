#include "remote/host/identity.h"

#include "http/replies.h"

namespace pelora::remote {

namespace {

struct KeptIdentity {
  std::optional<RemoteHostIdentity> identity;
};

struct IdentityReply {
  std::string installID, signingPublicKey;
  void members(auto&& json) {
    json("install_id", installID);
    json("signing_public_key", signingPublicKey);
  }
};

}  // namespace

std::string RemoteHostIdentity::publicBase64() const { return toBase64(std::string_view(key_).substr(32)); }

std::string RemoteHostIdentity::signBase64(std::string_view bytes) const { return toBase64(sign(bytes, key_)); }

Result<RemoteHostIdentity> loadOrCreateRemoteHostIdentity(const Config& config) {
  auto file = config.dataFolder() / "remote_host.key";
  return RemoteHostIdentity(TRY(loadOrCreateKey(file, "remote host identity", 64, newSigningKey)));
}

void keepRemoteHostIdentity(Bridge& bridge, std::optional<RemoteHostIdentity> identity) {
  bridge.component<KeptIdentity>([&] { return std::make_unique<KeptIdentity>(KeptIdentity{std::move(identity)}); });
}

const RemoteHostIdentity* remoteHostIdentity(Bridge& bridge) {
  auto* kept = bridge.existing<KeptIdentity>();
  return kept && kept->identity ? &*kept->identity : nullptr;
}

bool sameRemoteHostAccessToken(std::string_view authorization, std::string_view token) {
  return sameSecret(authorization, fmt::format("Bearer {}", token));
}

void registerRoutes(http::RouteTable& routes, Bridge& bridge) {
  if (bridge.profile() == RuntimeProfile::hosted) return;
  routes.add("/remote-host/identity", http::only("GET", [&](http::Request&, http::ResponseWriter& reply) {
               const auto* identity = remoteHostIdentity(bridge);
               if (!identity) return http::writeError(reply, 503, "remote desktop identity unavailable");
               http::writeJSON(reply, 200, IdentityReply{bridge.device().installID(), identity->publicBase64()});
             }));
}

}  // namespace pelora::remote
