#include "bridge/device_key.h"

#include "base/product_settings.h"
#include "http/client.h"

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
  auto config = bridge.config();
  if (!config->signedIn() || !bridge.sealingKey()) return;
  http::ClientRequest request{.method = "POST", .url = config->cloudBase() + std::string(product::cloud::deviceKey)};
  request.headers = {{"Authorization", "Bearer " + config->accessToken}, {"Content-Type", "application/json"}};
  request.body = json::encode(Registration{bridge.device().installID(), bridge.sealingKey()->publicBase64()});
  request.time = 20s;
  auto response = http::fetch(context, request);
  if (!response) return bridge.logf("device key registration: {}", response.error().text());
  if (response->status >= 400) bridge.logf("device key registration: HTTP {}", response->status);
}

}  // namespace pelora
