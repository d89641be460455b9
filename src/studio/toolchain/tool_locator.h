#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "bridge/configuration.h"
#include "studio/toolchain/tool_manifest.h"

// The command-line tools for media work: which there are, and where each stands on this machine.
namespace pelora::studio {

// In the order in which they are shown. The service's manifest has their versions and downloads.
const std::vector<VideoToolsManifestTool>& videoTools();

// Whether the service offers one of them for a platform, by itself or with the tool that brings it.
bool videoToolIsOffered(const VideoToolsManifestTool& tool, const std::string& platform);

std::string videoToolsPlatformKey();  // "linux-x64"

// Where tools are installed, each in a folder of its name; empty when nothing is configured.
fs::path videoToolsDir(const Config& config);

struct VideoToolResolution {
  fs::path path;
  std::string_view source;  // "managed", "bundled" with the desktop application, or "system"
};

// Looked for anew each time: tools come and go while the process runs.
Result<VideoToolResolution> resolveVideoTool(const Config& config, std::string_view key);

// Notes in the folder of what has been installed which version it is.
Result<> writeVideoToolReceipt(const fs::path& folder, std::string_view version);
std::string readVideoToolReceipt(const fs::path& folder);  // empty without one
Result<> removeVideoToolReceipt(const fs::path& folder);

// By name, with those behind links. None when the folder itself is missing.
Result<std::vector<fs::path>> foldersIn(const fs::path& folder);

bool videoToolFileIsRegular(const fs::path& file);     // where a link there leads
std::string videoToolNameOf(const fs::path& program);  // "ffmpeg" for ".../FFmpeg.exe"

// The first line of what a tool says when it is asked for its version. Fails when it doesn't run.
Result<std::string> videoToolVersionLine(const Context& context, const fs::path& program, Duration time = 10s);

// The end of what a tool has printed, for people: its last lines in a row.
std::string videoTailOfOutput(std::string_view output);

}  // namespace pelora::studio
