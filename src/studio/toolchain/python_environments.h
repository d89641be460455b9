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

// What the page that installs them shows of each.
json::Raw videoEnvListItem(const Config& config, const VideoToolsEnvironment& environment);
std::vector<json::Raw> videoEnvInstalledItems(const Config& config);  // for want of a manifest

// Builds an environment anew, in the place of an earlier one. Only one install of an environment at a time.
Result<> installVideoEnvironment(const Context& context, const Config& config, const VideoToolsEnvironment& environment,
                                 const VideoEnvPlatform& platform, const ReportVideoToolProgress& report);

}  // namespace pelora::studio
