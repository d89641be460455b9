/*
 * Sends the installation ID and the public sealing key to the service under the current sign-in.
 */
#include "bridge/device_key.h"

#include "base/json_object.h"
#include "base/product_settings.h"
#include "bridge/cloud.h"

namespace pelora {

void registerDeviceKey(Bridge& bridge, const Context& context) {
  auto session = signedIn(bridge);
  if (!session || !bridge.sealingKey()) return;
  auto key = json::encode(
      json::object("InstallID", bridge.device().installID(), "PublicKey", bridge.sealingKey()->publicBase64()));
  auto response = session->fetch(context, session->post(product::cloud::deviceKey, std::move(key), 20s));
  // A reply that did arrive may still be a refusal, so it is checked before the registration
  // counts as done.
  orLog(context, "device key registration", response ? checkReply(*response) : fail(response.error()));
}

}  // namespace pelora
