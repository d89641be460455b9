#pragma once

#include "studio/toolchain/installs.h"
#include "studio/toolchain/tool_manifest.h"

namespace pelora::studio {

// Downloads a tool and puts its files into its folder below `tools`. They replace those of an earlier version only
// when the new tool runs. A download that was cut short goes on where it ended. Only one install of a tool at a time.
Result<> installVideoTool(const Context& context, const fs::path& tools, const VideoToolsManifestTool& tool,
                          const VideoToolsPlatform& platform, const ReportVideoToolProgress& report);

}  // namespace pelora::studio
