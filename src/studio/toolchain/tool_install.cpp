#include "studio/toolchain/tool_install.h"

#include <algorithm>
#include <cctype>
#include <functional>

#include "base/paths.h"
#include "base/text.h"
#include "http/download.h"
#include "studio/toolchain/archive_extraction.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

// What stands at the places of new files. Unless it is dropped, it comes back.
class FormerFiles {
 public:
  FormerFiles() = default;
  FormerFiles(const FormerFiles&) = delete;
  ~FormerFiles() {
    std::error_code ignored;
    for (const auto& place : places_) {
      fs::remove_all(place, ignored);
      fs::rename(former(place), place, ignored);
    }
  }

  Result<> keep(const fs::path& place);
  void drop();

 private:
  static fs::path former(const fs::path& place) { return place.string() + ".old"; }

  std::vector<fs::path> places_;
};

// The file stays where it is until the new one takes its place: somebody may want to run it right now. An install that
// was killed has left the last one that had proven itself.
Result<> FormerFiles::keep(const fs::path& place) {
  if (isThere(place) && !isThere(former(place))) {
    std::error_code error;
    fs::create_hard_link(place, former(place), error);
    if (error) fs::rename(place, former(place), error);  // a folder, or a disk without links
    if (error) return fail(Error::ofSystem(error.value()).in("set aside " + place.string()));
  }
  places_.push_back(place);
  return {};
}

void FormerFiles::drop() {
  std::error_code ignored;
  for (const auto& place : std::exchange(places_, {})) fs::remove_all(former(place), ignored);
}

// What the manifest wants from the download. The download itself can only be one file.
Result<std::vector<VideoToolTarget>> targetsOf(const VideoToolsPlatform& platform, const std::string& key,
                                               const fs::path& folder) {
  auto paths = platform.pathsInArchive;
  bool isBare = platform.archive == "none";
  if (isBare && paths.empty()) paths.push_back({.from = {}, .to = key});
  if (isBare) paths.resize(1);
  if (paths.empty()) return fail("install: no files to install");

  std::vector<VideoToolTarget> targets;
  for (const auto& [from, to] : paths) {
    auto place = fs::path(to).lexically_normal();
    bool isFile = place.has_filename() && place != ".";
    if (!staysInside(to) || !isFile) return fail("install: path {} escapes the tool directory", text::quote(to));
    auto isSame = [&](const VideoToolTarget& other) { return other.place == folder / place; };
    if (std::any_of(targets.begin(), targets.end(), isSame)) {
      return fail("install: path {} is named twice", text::quote(to));
    }
    targets.push_back({from, folder / place});
  }
  return targets;
}

// "ffmpeg-7.1.zip"
std::string videoToolArchiveName(const VideoToolsManifestTool& tool, std::string_view archive,
                                 const fs::path& firstFile) {
  auto version = tool.version.empty() ? "unversioned" : tool.version;
  auto isUsual = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '.' || c == '_'; };
  std::replace_if(version.begin(), version.end(), std::not_fn(isUsual), '-');
  auto suffix = fmt::format(".{}", archive);
  if (archive == "none") suffix = firstFile.has_extension() ? firstFile.extension().string() : ".bin";
  return fmt::format("{}-{}{}", tool.key, version, suffix);
}

Result<> downloadVideoToolArchive(const Context& context, const VideoToolsPlatform& platform, const fs::path& target,
                                  std::string_view key, const ReportVideoToolProgress& report) {
  auto forward = [&](const http::DownloadProgress& progress) {
    report({key, progress.phase, progress.bytes, progress.total, progress.percent});
  };
  auto file = TRY(
      http::download(context, {.url = platform.url, .sha256 = platform.sha256, .target = target, .report = forward}));
  if (file.wasHere) forward({"verifying", std::int64_t(file.size), std::int64_t(file.size), 100});
  return {};
}

// That by which a tool is called; it may bring others.
const fs::path& mainProgram(const std::vector<VideoToolTarget>& targets, std::string_view key) {
  auto isMain = [&](const VideoToolTarget& target) { return videoToolNameOf(target.place) == text::lower(key); };
  auto found = std::find_if(targets.begin(), targets.end(), isMain);
  return (found == targets.end() ? targets.front() : *found).place;
}

}  // namespace

Result<> installVideoTool(const Context& context, const Config& config, const VideoToolsManifestTool& tool,
                          const VideoToolsPlatform& platform, const ReportVideoToolProgress& report) {
  if (platform.url.empty() || platform.sha256.empty()) return fail("install: platform entry missing url or sha256");
  auto extract = videoToolExtractor(platform.archive);
  if (!extract) return fail("install: unsupported archive type {}", text::quote(platform.archive));
  const auto tools = videoToolsDir(config), folder = tools / tool.key, downloads = tools / ".downloads";
  const auto targets = TRY(targetsOf(platform, tool.key, folder));
  TRY_IN("create tool dir", files::makeFolders(folder, 0755));
  TRY_IN("create downloads dir", files::makeFolders(downloads, 0755));

  auto archive = downloads / videoToolArchiveName(tool, platform.archive, targets.front().place);
  TRY(downloadVideoToolArchive(context, platform, archive, tool.key, report));
  report({.file = tool.key, .phase = "extracting", .percent = 100});
  auto newFiles = TRY(extract(context, archive, targets));
  FormerFiles former;
  for (std::size_t i = 0; i < targets.size(); ++i) {
    TRY(former.keep(targets[i].place));
    TRY_IN("finalize " + targets[i].place.filename().string(), newFiles[i].replace());
  }
  const auto& program = mainProgram(targets, tool.key);
  auto runs = videoToolVersionLine(context, program);
  if (!runs) return fail("installed {} does not run: {}", program.filename().string(), runs.error().text());
  former.drop();
  (void)writeVideoToolReceipt(folder, tool.version);  // the tool works without it
  report({.file = tool.key, .phase = "done", .percent = 100});
  return {};
}

}  // namespace pelora::studio
