#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace pelora::shell {

// What the shell is and whom it talks to. The program passes the built-in values; tests pass a
// server of their own. Nothing changes them while it runs.
struct ShellSettings {
  std::string productName = "Pelora";
  std::string version;  // "1.0.80"
  std::string identifier = "com.tovrin.pelora";

  std::string updateEndpoint;     // the manifest of the latest desktop release
  std::string updatePublicKey;    // a minisign public key file as Base64
  std::string bundleManifestURL;  // the latest web bundle
  std::string authorities;        // a file of trusted certificates instead of the system's
  bool startsBridge = true;
};

ShellSettings builtInSettings();

// What web bundles can build on; a bundle tells what it needs of it.
inline constexpr std::uint32_t shellProtocol = 2;
inline constexpr std::uint32_t bundleManifestSchema = 2;
inline constexpr std::array<std::string_view, 12> nativeCapabilities = {
    "desktop.auth-handoff.v1",
    "desktop.bridge-bootstrap.v1",
    "desktop.bridge-resource.v1",
    "desktop.local-loop.v1",
    "desktop.open-diagnostics-folder.v1",
    "desktop.os-notifications.v1",
    "desktop.path-picker.v1",
    "desktop.path-picker.v2",
    "desktop.pdf-save.v1",
    "desktop.runtime-info.v1",
    "desktop.video-studio.v1",
    "desktop.web-bundle.v2",
};

// The shell's own pages come from its scheme; a development build of them from a server nearby.
inline constexpr std::string_view appScheme = "pelora-app";
inline constexpr std::string_view appOrigin = "pelora-app://localhost";
inline constexpr std::string_view developmentOrigin = "http://localhost:3001";

// Whether pages may have the system open this address: web, mail and telephone links only.
bool isOutsideLink(std::string_view address);

}  // namespace pelora::shell
