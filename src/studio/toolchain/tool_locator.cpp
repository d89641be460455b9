#include "studio/toolchain/tool_locator.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace pelora::studio {

namespace {

const std::vector<std::string_view> everywhere = {"darwin-arm64", "darwin-x64", "linux-x64", "windows-x64"};

const VideoToolCatalogEntry* findTool(std::string_view key) {
  auto found = std::find_if(videoTools().begin(), videoTools().end(), [&](auto& each) { return each.key == key; });
  return found == videoTools().end() ? nullptr : &*found;
}

std::vector<fs::path> installFolders(const fs::path& folder) {
  std::error_code error;
  std::vector<fs::path> folders;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code unreadable;
    if (entry->path().filename() != ".downloads" && entry->is_directory(unreadable)) folders.push_back(entry->path());
  }
  std::sort(folders.begin(), folders.end());
  return folders;
}

std::string versionArgumentOf(const fs::path& program) {
  auto name = videoToolNameOf(program);
  if (name == "ffmpeg" || name == "ffprobe") return "-version";
  return name == "whisper-cli" ? "-h" : "--version";
}

}  // namespace

const std::vector<VideoToolCatalogEntry>& videoTools() {
  static const std::vector<VideoToolCatalogEntry> tools = {
      {.key = "ffmpeg", .name = "FFmpeg", .required = true, .platforms = everywhere},
      {.key = "ffprobe",
       .name = "FFprobe",
       .required = true,
       .providedBy = "ffmpeg",
       .platforms = {"darwin-arm64", "darwin-x64"}},
      {.key = "yt-dlp", .name = "yt-dlp", .platforms = everywhere},
      {.key = "whisper-cli", .name = "Whisper CLI", .platforms = {"windows-x64"}},
      {.key = "uv", .name = "uv", .platforms = everywhere},
      {.key = "node", .name = "Node.js", .platforms = everywhere},
  };
  return tools;
}

const std::vector<VideoToolCatalogEntry>& videoEnvironments() {
  static const std::vector<VideoToolCatalogEntry> environments = {
      {.key = "whisperx-align", .name = "WhisperX aligner", .needs = {"uv"}, .platforms = everywhere},
  };
  return environments;
}

bool VideoToolCatalogEntry::isOfferedFor(std::string_view platform) const {
  if (text::isOneOf(platform, platforms)) return true;
  const auto* provider = providedBy.empty() ? nullptr : findTool(providedBy);
  return provider && text::isOneOf(platform, provider->platforms);
}

std::string_view videoToolsPlatformKey() {
#if defined(__aarch64__)
  return "linux-arm64";
#else
  return "linux-x64";
#endif
}

fs::path videoToolsDir(const Config& config) {
  if (!config.videoToolsDir.empty()) return config.videoToolsDir;
  return config.dataFolder().empty() ? fs::path() : config.dataFolder() / "video-tools";
}

Result<VideoToolResolution> resolveVideoTool(const Config& config, std::string_view key) {
  if (auto managed = videoToolsDir(config); !managed.empty()) {
    for (const auto& folder : installFolders(managed)) {
      if (videoToolFileIsRegular(folder / key)) return VideoToolResolution{folder / key, "managed"};
    }
  }
  if (auto bundled = text::trimmed(environmentVariable("PELORA_TOOLS_DIR")); !bundled.empty()) {
    if (videoToolFileIsRegular(fs::path(bundled) / key)) return VideoToolResolution{fs::path(bundled) / key, "bundled"};
  }
  auto found = findProgram(key, Environment::ofThisProcess().get("PATH"));
  if (!found) return fail(errors::notFound, "{}: executable file not found in $PATH", text::quote(key));
  return VideoToolResolution{*found, "system"};
}

bool videoToolFileIsRegular(const fs::path& file) {
  std::error_code unreadable;
  return fs::is_regular_file(file, unreadable);
}

std::string videoToolNameOf(const fs::path& program) { return text::lower(program.stem().string()); }

Result<std::string> videoToolVersionLine(const Context& context, const fs::path& program, Duration time) {
  auto asked = run(context.within(time), {.program = program, .arguments = {versionArgumentOf(program)}});
  TRY(asked.succeeded());
  auto line = std::string_view(asked.output).substr(0, asked.output.find('\n'));
  return std::string(text::cutBytes(text::trim(line), 120));
}

std::string videoTailOfOutput(std::string_view output) {
  constexpr std::size_t lines = 6, longest = 600;
  std::vector<std::string> tail;
  for (auto line : text::split(output, "\n")) {
    if (!text::isBlank(line)) tail.push_back(text::trimmed(line));
  }
  if (tail.size() > lines) tail.erase(tail.begin(), tail.end() - lines);
  return std::string(text::cutBytes(text::join(tail, " | "), longest));
}

}  // namespace pelora::studio
