#include "studio/workspace/media_bin.h"

#include <fcntl.h>
#include <glib.h>
#include <re2/re2.h>
#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "base/paths.h"
#include "base/text.h"
#include "base/whole_copy.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/workspace/managed_files.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

constexpr auto linkFile = ".links.json";
constexpr std::size_t mostSources = 500, mostDisks = 50;
constexpr int mostNames = 100;
constexpr std::uint64_t leftFree = 1 << 30;  // in bytes: without any, nothing works on a computer

Time timeOf(const timespec& time) { return Time::at(time.tv_sec, time.tv_nsec); }

// False when there is no regular file. A relative path is told from `folder`, which is an open one.
bool describe(int folder, const fs::path& file, VideoFileEntry& entry) {
  struct stat status {};
  if (::fstatat(folder, file.c_str(), &status, 0) != 0 || !S_ISREG(status.st_mode)) return false;
  entry.sizeBytes = std::uint64_t(status.st_size);
  entry.modifiedAt = timeOf(status.st_mtim);
  return true;
}

using Neighbours = std::map<fs::path, std::vector<fs::path>>;  // the folders in those that were looked into

// Finds the file of a link. Disks come back under other names, and two of one make under each other's: it is known by
// its size and time, unless it has changed since `listed`, and one folder on the way there may be called otherwise.
void locate(VideoMediaLink& link, const Time& listed, Neighbours& neighbours) {
  struct stat file {};
  auto isFile = [&](const fs::path& place) { return ::stat(place.c_str(), &file) == 0 && S_ISREG(file.st_mode); };
  auto isSame = [&] {
    constexpr double zones = 15 * 60, exactness = 2;  // FAT has times of the place, to two seconds
    auto later = std::remainder(double(file.st_mtim.tv_sec - link.modified), zones);
    return std::uint64_t(file.st_size) == link.size && std::abs(later) <= exactness;
  };
  // The second one is that of copying: copies keep the time of what they were made of.
  auto isNew = [&] { return link.size == 0 || timeOf(file.st_mtim) > listed || timeOf(file.st_ctim) > listed; };
  auto take = [&](const fs::path& place) {
    link = {link.name, place, std::uint64_t(file.st_size), file.st_mtim.tv_sec};
  };
  const fs::path source = link.source;
  if (isFile(source) && (isSame() || isNew())) return take(source);
  link.isMissing = true;
  if (link.size == 0) return;
  for (auto folder = source.parent_path(); folder.parent_path().has_relative_path(); folder = folder.parent_path()) {
    auto [others, isUnknown] = neighbours.try_emplace(folder.parent_path());
    if (isUnknown) others->second = foldersIn(others->first).value_or(std::vector<fs::path>());
    if (others->second.size() > mostDisks) continue;  // hundreds of films may be missing
    for (const auto& other : others->second) {
      auto place = other / source.lexically_relative(folder);
      if (isFile(place) && isSame()) return take(place);
    }
  }
}

// A name as pages and agents write it, who can't tell the letters and blanks apart that Macs put into some.
std::string asWritten(const std::string& name) {
  const std::unique_ptr<char, decltype(&g_free)> composed(
      g_utf8_normalize(text::repair(name).c_str(), -1, G_NORMALIZE_NFC), &g_free);
  std::string written = composed.get();
  RE2::GlobalReplace(&written, R"(\p{Zs})", " ");
  return written;
}

// As the file is called there, if it is.
fs::path asOnDisk(const fs::path& file) {
  if (isThere(file)) return file;
  for (const auto& entry : videoFileEntries(file.parent_path()).value_or(std::vector<VideoFileEntry>())) {
    if (asWritten(entry.name) == asWritten(file.filename())) return file.parent_path() / entry.name;
  }
  return file;
}

bool isLinked(const std::vector<VideoMediaLink>& links, std::string_view name) {
  return std::any_of(links.begin(), links.end(), [&](auto& each) { return text::sameIgnoringCase(each.name, name); });
}

// A name for a new link.
std::string freeMediaName(const fs::path& media, const std::string& wanted, const std::vector<VideoMediaLink>& links) {
  auto name = wanted;
  for (int number = 2; isThere(media / name) || isLinked(links, name); ++number) {
    name = numberedFileName(wanted, number);
  }
  return name;
}

Result<> writeVideoLinks(const fs::path& workspace, const std::vector<VideoMediaLink>& links) {
  auto media = TRY(workspaceFolder(workspace, "media"));
  const auto list = json::encode(links, "\t");
  if (files::read(media.path() / linkFile).value_or("") == list) return {};  // its time tells what is new
  return files::replace(media.path() / linkFile, list, 0644, files::Links::replace);
}

// The media files in a folder and below it, but not in hidden folders. Folders that can't be read are passed over, such
// as those of a network drive that is gone: the library's recursive iterator would end at the first one.
Result<std::vector<std::string>> mediaBelow(const Context& context, const fs::path& top) {
  std::vector<std::string> found;
  for (std::vector<fs::path> folders{top}; !folders.empty();) {
    auto folder = std::move(folders.back());
    folders.pop_back();
    std::error_code unreadable;
    for (fs::directory_iterator entry(folder, unreadable), end; !unreadable && entry != end;
         entry.increment(unreadable)) {
      if (context.ended()) return fail(context.cause());
      std::error_code gone;
      auto name = entry->path().filename().string();
      auto type = entry->symlink_status(gone).type();
      if (type == fs::file_type::directory && !name.starts_with('.')) folders.push_back(entry->path());
      if (type == fs::file_type::regular && videoMediaFile(name)) found.push_back(entry->path());
      if (found.size() > mostSources) {
        return fail("folder holds more than {} media files - import a subfolder instead", mostSources);
      }
    }
  }
  if (found.empty()) return fail("no media files found in that folder");
  std::sort(found.begin(), found.end());
  return found;
}

}  // namespace

VideoImportResult importResultOf(const std::string& source, const Result<std::string>& dest) {
  return {source, dest.value_or(""), dest ? "" : dest.error().text()};
}

bool videoMediaFile(std::string_view name) {
  constexpr std::string_view extensions[] = {
      ".mp4", ".mov", ".mkv", ".webm", ".avi",  ".m4v", ".mts",  ".m2ts", ".mpg",  ".mpeg", ".vob",
      ".wmv", ".dv",  ".3gp", ".mp3",  ".wav",  ".m4a", ".aac",  ".flac", ".ogg",  ".opus", ".wma",
      ".amr", ".png", ".jpg", ".jpeg", ".webp", ".gif", ".heic", ".tif",  ".tiff", ".srt",  ".vtt"};
  auto dot = name.rfind('.');
  return dot != name.npos && text::isOneOf(text::lower(name.substr(dot)), extensions);
}

Result<std::vector<VideoMediaLink>> readVideoLinks(const fs::path& workspace) {
  const auto file = workspace / "media" / linkFile;
  auto list = files::read(file, 64 << 20);
  if (!list && list.error().is(errors::notFound)) return std::vector<VideoMediaLink>();
  if (!list) return fail(list.error().in("read link manifest"));
  auto links = TRY_IN("parse link manifest", json::decode<std::vector<VideoMediaLink>>(*list));
  std::erase_if(links, [](auto& each) { return each.name.empty() || each.source.empty(); });
  VideoFileEntry listed;
  describe(AT_FDCWD, file, listed);
  Neighbours neighbours;
  for (auto& link : links) locate(link, listed.modifiedAt, neighbours);
  return links;
}

Result<fs::path> resolveVideoMediaSource(const fs::path& workspace, std::string_view media) {
  const auto name = pathInWorkspace(workspace, media);
  if (name.empty()) return fail("media is required");
  for (const auto& path : {name, fmt::format("media/{}", name)}) {
    const auto onDisk = fs::path(path).parent_path() / asOnDisk(workspace / path).filename();
    if (auto file = resolveWorkspaceFile(workspace, onDisk.string()); file && videoToolFileIsRegular(*file))
      return file;
  }
  const auto path = fs::path(asWritten(name)).lexically_normal();
  for (const auto& link : TRY(readVideoLinks(workspace))) {
    const fs::path linked = asWritten(link.name);
    if (path != linked && path != "media" / linked && path != asWritten(link.source)) continue;
    // As a whole path, since tools take "http:/…" for an address.
    if (!link.isMissing) return fs::absolute(link.source);
    return fail("{} is linked from {}, which is not reachable right now", link.name, link.source);
  }
  return fail("no media file or link named {} in this workspace", name);
}

Result<std::vector<VideoFileEntry>> videoFileEntries(const fs::path& folder) {
  std::vector<VideoFileEntry> entries;
  std::error_code error;
  const Descriptor opened(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));  // there may be thousands
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code unreadable;
    VideoFileEntry row{.name = entry->path().filename()};
    if (row.name.starts_with('.') || entry->is_symlink(unreadable)) continue;
    if (describe(opened.number(), row.name, row)) entries.push_back(std::move(row));
  }
  if (error && error != std::errc::no_such_file_or_directory) return fail(Error::ofSystem(error.value()));
  return entries;
}

Result<std::vector<VideoFileEntry>> linkedVideoFileEntries(const fs::path& workspace) {
  std::vector<VideoFileEntry> entries;
  for (auto& link : TRY(readVideoLinks(workspace))) {
    VideoFileEntry row{.name = link.name, .linked = true, .source = link.source};
    row.missing = link.isMissing || !describe(AT_FDCWD, link.source, row);
    entries.push_back(std::move(row));
  }
  return entries;
}

Result<std::vector<std::string>> collectVideoImportSources(const Context& context, std::string_view path) {
  auto source = text::trimmed(path);
  if (source.empty()) return fail("source path is required");
  std::error_code error;
  auto status = fs::status(source, error);
  if (!fs::exists(status)) {
    return fail("source is not reachable: {}", Error::ofSystem(error ? error.value() : ENOENT).text());
  }
  if (!fs::is_directory(status)) return std::vector{source};
  return mediaBelow(context, source);
}

Result<std::string> videoImportDestName(std::string_view source) {
  auto path = text::trim(source);
  if (path.empty()) return fail("source path is required");
  auto name = path.substr(path.find_last_of("/\\") + 1);  // all of it when there is none
  bool isName = !name.empty() && name != "." && name != ".." && name.find('\0') == name.npos;
  if (!isName || text::sameIgnoringCase(name, linkFile)) {
    return fail("invalid destination file name {}", text::quote(name));
  }
  return asWritten(std::string(name));
}

std::string numberedFileName(const std::string& name, int number) {
  auto dot = std::min(name.rfind('.'), name.size());
  return fmt::format("{} ({}){}", name.substr(0, dot), number, name.substr(dot));
}

std::vector<Result<std::string>> linkVideoImportSources(const Context& context, const std::vector<std::string>& sources,
                                                        const fs::path& workspace) {
  std::vector<Result<std::string>> names;
  auto link = [&]() -> Result<> {
    auto lock = TRY(lockVideoWorkspace(context, workspace));
    auto links = TRY(readVideoLinks(workspace));
    Neighbours neighbours;
    for (const auto& source : sources) {
      auto present = std::find_if(links.begin(), links.end(),
                                  [&](auto& each) { return each.source == source && !each.isMissing; });
      bool isNew = present == links.end();
      names.push_back(isNew ? videoImportDestName(source) : present->name);
      if (!isNew || !names.back()) continue;
      names.back() = freeMediaName(workspace / "media", *names.back(), links);
      links.push_back({.name = *names.back(), .source = source});
      locate(links.back(), {}, neighbours);
    }
    if (links.empty()) return {};
    TRY_IN("could not save the link manifest", writeVideoLinks(workspace, links));
    return {};
  };
  if (auto linked = link(); !linked) names.assign(sources.size(), fail(linked.error()));
  return names;
}

void removeUnfinishedImports(const fs::path& workspace) {
  for (auto section : {"media", "research"}) {
    if (auto folder = workspaceFolder(workspace, section)) files::removeLeftovers(*folder, Draft::prefix);
  }
}

Result<std::string> writeVideoMediaFile(const Context& context, const fs::path& workspace, std::string_view folder,
                                        const std::string& name, const FillFile& fill) {
  auto place = TRY(workspaceFolder(workspace, folder));
  auto draft = TRY(Draft::of(place.path() / name, 0644, files::Links::replace));
  TRY(fill(draft));
  // Only now: a large file takes minutes, in which somebody else may link one of that name.
  auto lock = TRY(lockVideoWorkspace(context, workspace));
  std::vector<VideoMediaLink> links;
  if (folder == "media") links = TRY(readVideoLinks(workspace));
  for (int number = 1; number <= mostNames; ++number) {
    auto candidate = number == 1 ? name : numberedFileName(name, number);
    if (isLinked(links, candidate)) continue;
    auto created = draft.create(candidate);
    if (created) return candidate;
    if (!created.error().is(errors::exists)) return fail(created.error());
  }
  return fail("no free media file name for {}", text::quote(name));
}

Result<std::string> copyVideoImportFile(const Context& context, const std::string& source, const fs::path& workspace,
                                        std::string_view folder) {
  auto name = TRY(videoImportDestName(source));
  const auto file = asOnDisk(source);
  std::error_code error;
  auto status = fs::status(file, error);
  if (!fs::exists(status)) return fail("open source: {}", Error::ofSystem(error ? error.value() : ENOENT).text());
  if (!fs::is_regular_file(status)) return fail("source is not a regular file");
  auto room = files::freeDiskBytesAt(workspace / folder);
  if (room > 0 && room < fs::file_size(file, error) + leftFree) {
    return fail("there isn't enough free disk space for a copy - link the file instead");
  }
  return writeVideoMediaFile(context, workspace, folder, name,
                             [&](Draft& draft) { return files::copyWhole(context, file, draft); });
}

}  // namespace pelora::studio
