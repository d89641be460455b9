/*
 * Holds the built-in list of video tools and finds a tool on this machine: first in the managed
 * folders, then in the bundled one, then on the PATH. Each search looks at the disk anew, so a
 * fresh install counts from the next call on. Helpers run a program for its version line, keep the
 * receipts of installs and shorten output for messages.
 */
#include "studio/toolchain/tool_locator.h"

#include <algorithm>

#include "base/text.h"

namespace pelora::studio {

namespace {

constexpr auto receiptName = ".pelora-version";

// The ffmpeg programs take this option with a single dash. whisper-cli is asked for its help, so
// the first line of that stands in for a version.
std::string versionArgumentOf(const fs::path& program) {
  auto name = videoToolNameOf(program);
  if (name == "ffmpeg" || name == "ffprobe") return "-version";
  return name == "whisper-cli" ? "-h" : "--version";
}

}  // namespace

const std::vector<VideoToolsManifestTool>& videoTools() {
  using Platforms = std::map<std::string, VideoToolsPlatform>;
  // Only the keys count here, for videoToolIsOffered(); the entries hold no download.
  static const Platforms everywhere = {
      {"darwin-arm64", {}}, {"darwin-x64", {}}, {"linux-x64", {}}, {"windows-x64", {}}};
  static const std::vector<VideoToolsManifestTool> tools = {
      {.key = "ffmpeg", .name = "FFmpeg", .required = true, .platforms = everywhere},
      {.key = "ffprobe",
       .name = "FFprobe",
       .required = true,
       .providedBy = "ffmpeg",
       .platforms = {{"darwin-arm64", {}}, {"darwin-x64", {}}}},
      {.key = "yt-dlp", .name = "yt-dlp", .platforms = everywhere},
      {.key = "whisper-cli", .name = "Whisper CLI", .platforms = {{"windows-x64", {}}}},
      {.key = "uv", .name = "uv", .platforms = everywhere},
      {.key = "node", .name = "Node.js", .platforms = everywhere},
  };
  return tools;
}

// A tool is also offered where the one that provides it is. ffprobe doesn't list "linux-x64"
// itself, but ffmpeg does, so ffprobe is offered there. "linux-arm64" is in no entry, so nothing
// is offered on it.
bool videoToolIsOffered(const VideoToolsManifestTool& tool, const std::string& platform) {
  return std::any_of(videoTools().begin(), videoTools().end(), [&](const auto& each) {
    return text::isOneOf(each.key, {tool.key, tool.providedBy}) && each.platforms.contains(platform);
  });
}

std::string videoToolsPlatformKey() {
#if defined(__aarch64__)
  return "linux-arm64";
#else
  return "linux-x64";
#endif
}

// A folder set in the configuration wins over the one in the data folder. Empty when there is
// neither, which callers have to expect.
fs::path videoToolsDir(const Config& config) {
  if (!config.videoToolsDir.empty()) return config.videoToolsDir;
  return config.dataFolder().empty() ? fs::path() : config.dataFolder() / "video-tools";
}

Result<VideoToolResolution> resolveVideoTool(const Config& config, std::string_view key) {
  if (auto managed = videoToolsDir(config); !managed.empty()) {
    // Looks into every tool's folder and not just the one named after the key, since a tool may
    // bring others, as ffmpeg does ffprobe. The folders come sorted, so if two have the file, the
    // same one wins each time.
    for (const auto& folder : foldersIn(managed).value_or(std::vector<fs::path>())) {
      if (folder.filename() != ".downloads" && videoToolFileIsRegular(folder / key))
        return VideoToolResolution{folder / key, "managed"};
    }
  }
  // A variable that is unset or blank skips this step, else the key would be looked up relative to
  // the current folder.
  if (auto bundled = text::trimmed(environmentVariable("PELORA_TOOLS_DIR")); !bundled.empty()) {
    if (videoToolFileIsRegular(fs::path(bundled) / key)) return VideoToolResolution{fs::path(bundled) / key, "bundled"};
  }
  auto found = findProgram(key, Environment::ofThisProcess().get("PATH"));
  if (!found) return fail(errors::notFound, "{}: executable file not found in $PATH", text::quote(key));
  return VideoToolResolution{*found, "system"};
}

Result<> writeVideoToolReceipt(const fs::path& folder, std::string_view version) {
  return files::replace(folder / receiptName, version, 0644, files::Links::replace);
}

// Reading is never an error for the caller: a receipt that is missing or unreadable gives an empty
// version.
std::string readVideoToolReceipt(const fs::path& folder) {
  return text::trimmed(files::read(folder / receiptName, 1 << 10).value_or(""));
}

Result<> removeVideoToolReceipt(const fs::path& folder) { return files::remove(folder / receiptName); }

Result<std::vector<fs::path>> foldersIn(const fs::path& folder) {
  std::error_code error;
  std::vector<fs::path> folders;
  // increment() hands its error to the loop, where ++ would throw.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    // Has its own error code, so that one unreadable entry is passed over without ending the loop.
    std::error_code unreadable;
    if (entry->is_directory(unreadable)) folders.push_back(entry->path());
  }
  // A missing folder gives an empty list, as before the first install.
  if (error && error != std::errc::no_such_file_or_directory) return fail(Error::ofSystem(error.value()));
  std::sort(folders.begin(), folders.end());
  return folders;
}

// Follows links, so a link to a program counts. A path that is missing or can't be read gives
// false and doesn't throw.
bool videoToolFileIsRegular(const fs::path& file) {
  std::error_code unreadable;
  return fs::is_regular_file(file, unreadable);
}

std::string videoToolNameOf(const fs::path& program) { return text::lower(program.stem().string()); }

Result<std::string> videoToolVersionLine(const Context& context, const fs::path& program, Duration time) {
  auto asked = run(context.within(time), {.program = program, .arguments = {versionArgumentOf(program)}});
  TRY(asked.succeeded());
  // Without a line break find() gives npos, and substr() then takes the whole output. A program
  // that succeeds but prints nothing gives an empty line, not an error.
  auto line = std::string_view(asked.output).substr(0, asked.output.find('\n'));
  return std::string(text::cutBytes(text::trim(line), 120));
}

std::string videoTailOfOutput(std::string_view output) {
  constexpr std::size_t lines = 6, longest = 600;
  std::vector<std::string> tail;
  for (auto line : text::split(output, "\n")) {
    if (!text::isBlank(line)) tail.push_back(text::trimmed(line));
  }
  // Of 8 lines that aren't blank the first 2 go. The test keeps `tail.end() - lines` from pointing
  // before the start of a shorter list.
  if (tail.size() > lines) tail.erase(tail.begin(), tail.end() - lines);
  return std::string(text::cutBytes(text::join(tail, " | "), longest));
}

}  // namespace pelora::studio
