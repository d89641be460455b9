#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "shell/settings.h"

namespace pelora::shell {

// What a web bundle needs of the shell that shows it.
struct BundleRequirements {
  std::string minimumShellVersion;
  std::uint32_t minimumShellProtocol = 0, maximumShellProtocol = 0;
  std::vector<std::string> requiredNativeCapabilities;

  void members(auto&& json) {
    json("minimumShellVersion", minimumShellVersion);
    json("minimumShellProtocol", minimumShellProtocol);
    json("maximumShellProtocol", maximumShellProtocol);
    json("requiredNativeCapabilities", requiredNativeCapabilities);
  }
};

// Describes one published release of the web application. The service serves it for the latest one;
// every release in the cache keeps a copy of its own.
struct BundleManifest {
  std::uint32_t schemaVersion = 0;
  std::string version;  // also the name of the release's folder
  std::string url;      // the release as a zip archive
  std::string released, sourceRevision;
  std::string sha256;
  std::uint64_t sizeBytes = 0;
  BundleRequirements requirements;

  void members(auto&& json) {
    json("schemaVersion", schemaVersion);
    json("version", version);
    json("url", url);
    json("released", released);
    json("sourceRevision", sourceRevision);
    json("sha256", sha256);
    json("sizeBytes", sizeBytes);
    json("requirements", requirements);
  }
};

// Stricter than other records: every member must be there, once and under its exact name; only
// `requiredNativeCapabilities` may be missing.
Result<BundleManifest> readBundleManifest(std::string_view text);

// Whether this shell can show the release; the error says why not. An archive may only come from the
// host and folder of the settings' own manifest address.
Result<> validateBundleManifest(const BundleManifest& manifest, const ShellSettings& settings);

}  // namespace pelora::shell
