#pragma once

#include <string>

namespace pelora::shell {

// What the shell is and whom it talks to. The program passes the built-in values; tests pass a
// server of their own. Nothing changes them while it runs.
struct ShellSettings {
  std::string productName = "Pelora";
  std::string version = "1.0.80";
  std::string identifier = "com.tovrin.pelora";

  std::string updateEndpoint;     // the manifest of the latest desktop release
  std::string updatePublicKey;    // a minisign public key file as Base64
  std::string bundleManifestURL;  // the latest web bundle
  std::string authorities;        // a file of trusted certificates instead of the system's
};

ShellSettings builtInSettings();

}  // namespace pelora::shell
