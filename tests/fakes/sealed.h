#pragma once

#include <sodium.h>

#include "bridge/bridge.h"
#include "fakes/need.h"

namespace pelora::fakes {

// A credential as the service sends it to this device.
inline std::string sealFor(const Bridge& bridge, std::string_view secret) {
  auto key = need(fromBase64(bridge.sealingKey()->publicBase64()));
  std::string sealed(crypto_box_SEALBYTES + secret.size(), '\0');
  ::crypto_box_seal(reinterpret_cast<unsigned char*>(sealed.data()),
                    reinterpret_cast<const unsigned char*>(secret.data()), secret.size(),
                    reinterpret_cast<const unsigned char*>(key.data()));
  return toBase64(sealed);
}

}  // namespace pelora::fakes
