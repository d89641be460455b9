#pragma once

#include "bridge/configuration.h"
#include "studio/toolchain/tool_manifest.h"

namespace pelora::studio {

// Downloads a tool and puts its files into its folder. They replace those of an earlier version only when the new tool
// runs. A download that was cut short goes on where it ended. Only one install of a tool at a time.
Result<> installVideoTool(const Context& context, const Config& config, const VideoToolsManifestTool& tool,
                          const VideoToolsPlatform& platform, const ReportVideoToolProgress& report);

}  // namespace pelora::studio
