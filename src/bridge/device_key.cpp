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
  Registration registration{bridge.device().installID(), bridge.sealingKey()->publicBase64()};
  auto response = session->fetch(context, session->post(product::cloud::deviceKey, json::encode(registration), 20s));
  orLog(context, "device key registration", response ? checkReply(*response) : fail(response.error()));
}

}  // namespace pelora
