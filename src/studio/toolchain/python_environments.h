#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "bridge/configuration.h"
#include "studio/toolchain/tool_locator.h"

// Programs in Python, each with packages of its own in a folder of its own.
namespace pelora::studio {

fs::path videoEnvDir(const Config& config, std::string_view key);  // empty when there is no place for it
fs::path videoEnvPythonPath(const Config& config, std::string_view key);

// Empty unless the environment is whole.
std::string videoEnvInstalledVersion(const Config& config, std::string_view key);

// What the page that installs them shows of one.
struct VideoEnvListItem {
  VideoToolsEnvironment about;
  std::string installedVersion;
  std::vector<std::string> missingRequires = {};  // keys of tools

  void members(auto&& json) {
    bool available = about.platforms.contains(videoToolsPlatformKey()), installed = !installedVersion.empty();
    json("key", about.key);
    json("name", about.name);
    json("version", about.version);
    json("description", about.description, json::OmitEmpty);
    json("required", about.required);
    json("license", about.license, json::OmitEmpty);
    json("licenseURL", about.licenseURL, json::OmitEmpty);
    json("approxBytes", about.approxBytes, json::OmitEmpty);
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
