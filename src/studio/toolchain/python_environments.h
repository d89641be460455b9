#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "bridge/configuration.h"
#include "studio/toolchain/installs.h"
#include "studio/toolchain/tool_manifest.h"

// Programs in Python, each with packages of its own in a folder of its own.
namespace pelora::studio {

fs::path videoEnvDir(const Config& config, std::string_view key);  // empty when there is no place for it
fs::path videoEnvPythonPath(const Config& config, std::string_view key);

// Empty unless the environment is whole.
std::string videoEnvInstalledVersion(const Config& config, std::string_view key);

// What the page that installs them shows of one.
struct VideoEnvListItem {
  std::string key, name, version, description;
  bool required = false;
  std::string license, licenseURL;
  std::int64_t approxBytes = 0;
  bool available = false;  // for this platform
  std::string installedVersion;
  std::vector<std::string> missingRequires;  // keys of tools

  void members(auto&& json) {
    bool installed = !installedVersion.empty();
    json("key", key);
    json("name", name);
    json("version", version);
    json("description", description, json::OmitEmpty);
    json("required", required);
    json("license", license, json::OmitEmpty);
    json("licenseURL", licenseURL, json::OmitEmpty);
    json("approxBytes", approxBytes, json::OmitEmpty);
    json("available", available);
    json("installed", installed);
    json("installedVersion", installedVersion, json::OmitEmpty);
    json("missingRequires", missingRequires, json::OmitEmpty);
  }
};
VideoEnvListItem videoEnvListItem(const Config& config, const VideoToolsEnvironment& environment);
std::vector<VideoEnvListItem> videoEnvInstalledItems(const Config& config);  // for want of a manifest

// Builds an environment anew, in the place of an earlier one. Only one install of an environment at a time.
Result<> installVideoEnvironment(const Context& context, const Config& config, const VideoToolsEnvironment& environment,
                                 const VideoEnvPlatform& platform, const ReportVideoToolProgress& report);

}  // namespace pelora::studio
