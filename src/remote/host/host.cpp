#include "remote/host/host.h"

#include "http/replies.h"

namespace pelora::remote {

namespace {

struct IdentityReply {
  std::string installID, signingPublicKey;
  void members(auto&& json) {
    json("install_id", installID);
    json("signing_public_key", signingPublicKey);
  }
};

}  // namespace

Room Host::room() {
  Room room;
  room.answer("/remote-host/identity", http::only("GET", http::with(&Host::handleIdentity, *this)));
  return room;
}

void Host::handleIdentity(http::Request&, http::ResponseWriter& reply) {
  if (!identity_) return http::writeError(reply, 503, "remote desktop identity unavailable");
  http::writeJSON(reply, 200, IdentityReply{bridge_.device().installID(), identity_->publicBase64()});
}

}  // namespace pelora::remote
