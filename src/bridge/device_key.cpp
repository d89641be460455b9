#include "bridge/device_key.h"

#include "base/product_settings.h"
#include "bridge/cloud.h"

namespace pelora {

namespace {

struct Registration {
  std::string installID, publicKey;
  void members(auto&& json) {
    json("InstallID", installID);
    json("PublicKey", publicKey);
  }
};

}  // namespace

void registerDeviceKey(Bridge& bridge, const Context& context) {
  auto session = signedIn(bridge);
  if (!session || !bridge.sealingKey()) return;
  auto request = session->request("POST", product::cloud::deviceKey);
  request.headers.set("Content-Type", "application/json");
  request.body = json::encode(Registration{bridge.device().installID(), bridge.sealingKey()->publicBase64()});
  request.time = 20s;
  auto response = session->fetch(context, request);
  auto registered = response ? checkReply(*response) : fail(response.error());
  if (!registered && !context.ended()) bridge.logf("device key registration: {}", registered.error().text());
}

}  // namespace pelora
