/*
 * Installs a tool from its manifest entry: it downloads the archive, extracts the wanted files
 * into a temporary folder, runs the main program once and then moves the files into place. The
 * entry's archive kind and paths are checked before anything is written. A failure before the
 * moves leaves the earlier files of the tool as they were.
 */
#include "studio/toolchain/tool_install.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/paths.h"
#include "base/text.h"
#include "http/download.h"
#include "studio/toolchain/archive_extraction.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

// What the manifest wants from the download. The download itself can only be one file.
Result<std::vector<VideoToolTarget>> targetsOf(const VideoToolsPlatform& platform, const std::string& key) {
  auto paths = platform.pathsInArchive;
  bool isBare = platform.archive == "none";
  // A bare download without a path is named after the tool's key. If the manifest gives several
  // paths, only the first is used.
  if (isBare && paths.empty()) paths.push_back({.to = key});
  if (isBare) paths.resize(1);
  if (paths.empty()) return fail("install: no files to install");

  std::vector<VideoToolTarget> targets;
  for (const auto& [from, to] : paths) {
    // The normal form makes "bin/../ffmpeg" and "ffmpeg" the same place, so that the search for
    // duplicates below catches both spellings.
    auto place = fs::path(to).lexically_normal();
    // "bin/" has no file name and is refused as a folder; "." does have one by the rules of
    // fs::path, so it needs its own test.
    bool isFile = place.has_filename() && place != ".";
    if (!staysInside(to) || !isFile) return fail("install: path {} escapes the tool directory", text::quote(to));
    auto isSame = [&](const VideoToolTarget& other) { return other.place == place; };
    if (std::any_of(targets.begin(), targets.end(), isSame)) {
      return fail("install: path {} is named twice", text::quote(to));
    }
    targets.push_back({from, place});
  }
  return targets;
}

// "ffmpeg-7.1.zip"
std::string videoToolArchiveName(const VideoToolsManifestTool& tool, std::string_view archive,
                                 const fs::path& firstFile) {
  auto version = tool.version.empty() ? "unversioned" : tool.version;
  // The version becomes part of a file name, where a slash would lead into another folder: "7.1
  // beta/2" turns into "7.1-beta-2".
  RE2::GlobalReplace(&version, R"([^\w.-])", "-");
  auto suffix = fmt::format(".{}", archive);
  // "none" is no extension, so a bare file keeps that of its target, such as ".exe", or gets
  // ".bin" if it has none.
  if (archive == "none") suffix = firstFile.has_extension() ? firstFile.extension().string() : ".bin";
  return fmt::format("{}-{}{}", tool.key, version, suffix);
}

Result<> downloadVideoToolArchive(const Context& context, const VideoToolsPlatform& platform, const fs::path& target,
                                  std::string_view key, const ReportVideoToolProgress& report) {
  auto file = TRY(http::download(
      context, {.url = platform.url, .sha256 = platform.sha256, .target = target, .name = key, .report = report}));
  if (file.wasHere) report({key, "verifying", std::int64_t(file.size), std::int64_t(file.size), 100});
  return {};
}

// That by which a tool is called; it may bring others.
const fs::path& mainProgram(const std::vector<VideoToolTarget>& targets, std::string_view key) {
  // Compares without folder, extension and case, so "bin/FFmpeg.exe" is the main program for the
  // key "ffmpeg". If none matches, the first target is taken; `targets` must not be empty, which
  // targetsOf() sees to.
  auto isMain = [&](const VideoToolTarget& target) { return videoToolNameOf(target.place) == text::lower(key); };
  auto found = std::find_if(targets.begin(), targets.end(), isMain);
  return (found == targets.end() ? targets.front() : *found).place;
}

}  // namespace

Result<> installVideoTool(const Context& context, const Config& config, const VideoToolsManifestTool& tool,
                          const VideoToolsPlatform& platform, const ReportVideoToolProgress& report) {
  // Without a hash there would be nothing to check the download against, so such an entry is
  // refused before any work.
  if (platform.url.empty() || platform.sha256.empty()) return fail("install: platform entry missing url or sha256");
  auto extract = videoToolExtractor(platform.archive);
  if (!extract) return fail("install: unsupported archive type {}", text::quote(platform.archive));
  const auto tools = videoToolsDir(config), folder = tools / tool.key, downloads = tools / ".downloads";
  const auto targets = TRY(targetsOf(platform, tool.key));
  TRY_IN("create tool dir", files::makeFolders(folder, 0755));
  TRY_IN("create downloads dir", files::makeFolders(downloads, 0755));

  auto archive = downloads / videoToolArchiveName(tool, platform.archive, targets.front().place);
  TRY(downloadVideoToolArchive(context, platform, archive, tool.key, report));
  report({.file = tool.key, .phase = "extracting", .percent = 100});
  // Until the new files have proven themselves, everybody goes on with those that are there.
  files::removeLeftovers(folder, Draft::prefix);  // an install may have been killed
  // Leftovers have the same prefix, so they must be cleared before this folder is made, or it
  // would go with them. It lies inside the tool's folder, one level deeper than resolveVideoTool()
  // looks, so nobody finds the new files too early.
  const auto fresh = TRY(TemporaryFolder::make(Draft::prefix, folder));
  TRY(extract(context, archive, targets, fresh.path()));
  const auto& program = mainProgram(targets, tool.key);
  // Only whether it runs matters here; the version that it prints isn't compared with the
  // manifest.
  auto runs = videoToolVersionLine(context, fresh.path() / program);
  if (!runs) return fail("installed {} does not run: {}", program.filename().string(), runs.error().text());
  // Replaces files one at a time. Those of an earlier version that no target names stay in the
  // folder.
  for (const auto& [from, place] : targets) {
    TRY(files::makeFolders((folder / place).parent_path(), 0755));
    TRY_IN("finalize " + place.filename().string(), files::move(fresh.path() / place, folder / place));
  }
  (void)writeVideoToolReceipt(folder, tool.version);  // the tool works without it
  report({.file = tool.key, .phase = "done", .percent = 100});
  return {};
}

}  // namespace pelora::studio
