#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/process.h"
#include "bridge/configuration.h"

// The command-line tools for media work: which there are, and where each stands on this machine.
namespace pelora::studio {

struct VideoToolCatalogEntry {
  std::string_view key, name;
  bool required = false;
  std::string_view providedBy = {};              // the tool whose installation brings this one too
  std::vector<std::string_view> needs = {};      // tools without which it can't be installed
  std::vector<std::string_view> platforms = {};  // for which it is offered

  bool isOfferedFor(std::string_view platform) const;  // also with the tool that brings it
};

// In the order in which they are shown.
const std::vector<VideoToolCatalogEntry>& videoTools();
const std::vector<VideoToolCatalogEntry>& videoEnvironments();

std::string_view videoToolsPlatformKey();  // "linux-x64"

// Where tools are installed, each in a folder of its name; empty when nothing is configured.
fs::path videoToolsDir(const Config& config);

struct VideoToolResolution {
  fs::path path;
  std::string_view source;  // "managed", "bundled" with the desktop application, or "system"
};

// Looked for anew each time: tools come and go while the process runs.
Result<VideoToolResolution> resolveVideoTool(const Config& config, std::string_view key);

bool videoToolFileIsRegular(const fs::path& file);     // where a link there leads
std::string videoToolNameOf(const fs::path& program);  // "ffmpeg" for ".../FFmpeg.exe"

// The first line of what a tool says when it is asked for its version. Fails when it doesn't run.
Result<std::string> videoToolVersionLine(const Context& context, const fs::path& program, Duration time = 10s);

// The end of what a tool has printed, for people: its last lines in a row.
std::string videoTailOfOutput(std::string_view output);

}  // namespace pelora::studio
