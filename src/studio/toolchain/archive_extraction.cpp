/*
 * Takes a short list of wanted files out of a downloaded zip, a packed tar or a bare file and
 * writes each below a target folder. videoToolExtractor() picks the function for the archive kind,
 * and all of them share one signature. Zip entries are looked up by name, while a tar is walked
 * once from front to back. Names in the archive serve for matching alone; the places come from the
 * targets.
 */
#include "studio/toolchain/archive_extraction.h"

#include <archive.h>
#include <archive_entry.h>

#include <map>

#include "base/text.h"
#include "base/zip_archive.h"

namespace pelora::studio {

namespace {

using Targets = std::vector<VideoToolTarget>;

Failure isMissing(const VideoToolTarget& target) { return fail("archive is missing {}", target.from); }

// "bin/ffmpeg" for "./bin\ffmpeg"
std::string cleanName(std::string_view name) { return fs::path(text::withSlashes(name)).lexically_normal().string(); }

// The mode is set here because the modes in the archive aren't read, and programs need the right
// to run. A place such as "bin/ffmpeg" needs its folder first.
Result<Draft> draftOf(const fs::path& place) {
  TRY(files::makeFolders(place.parent_path(), 0755));
  return Draft::of(place, 0755);
}

// `read` gives the number of bytes that it has put into the buffer; 0 at the end.
Result<> write(const Context& context, const fs::path& place, auto read) {
  auto draft = TRY(draftOf(place));
  std::string buffer(256 << 10, '\0');
  // Only a read of 0 puts the draft in its place. An error or an ended context returns earlier, so
  // a half-written file never gets the final name.
  while (!context.ended()) {
    std::size_t size = TRY(read(buffer.data(), buffer.size()));
    if (size == 0) return draft.replace();
    TRY(draft.write(std::string_view(buffer).substr(0, size)));
  }
  return fail(context.cause());
}

// Every target looks up and opens its entry anew, so two targets may take the same entry to
// different places.
Result<> extractVideoToolArchive(const Context& context, const fs::path& download, const Targets& targets,
                                 const fs::path& folder) {
  auto archive = TRY_IN("open archive", ZipArchive::open(download));
  std::map<std::string, std::size_t> entries;  // of several with one name, the last counts
  for (std::size_t i = 0; i < archive.entries().size(); ++i) entries[cleanName(archive.entries()[i].name)] = i;

  for (const auto& target : targets) {
    auto entry = entries.find(cleanName(target.from));
    if (entry == entries.end()) return isMissing(target);
    auto content = TRY_IN("extract " + target.from, archive.content(entry->second));
    auto read = [&](char* buffer, std::size_t size) { return content.read(buffer, size); };
    TRY_IN("extract " + target.from, write(context, folder / target.place, read));
  }
  return {};
}

using Tar = std::unique_ptr<archive, int (*)(archive*)>;

// The text belongs to the last error of this handle and can be null.
Failure failure(const Tar& tar) {
  const char* text = ::archive_error_string(tar.get());
  return fail("{}", text ? text::lower(text) : "broken archive");
}

using Unpacking = int (*)(archive*);

Result<Tar> openTar(const fs::path& download, Unpacking supportPacking) {
  Tar tar(::archive_read_new(), &::archive_read_free);
  ::archive_read_support_format_tar(tar.get());
  supportPacking(tar.get());
  if (::archive_read_open_filename(tar.get(), download.c_str(), 64 << 10) != ARCHIVE_OK) return failure(tar);
  // libarchive opens a plain tar as well, since that needs no filter. Filter 0 is then "none",
  // though gzip or xz was announced.
  if (::archive_filter_code(tar.get(), 0) == ARCHIVE_FILTER_NONE) return fail("it isn't packed as announced");
  return tar;
}

// The next regular file; null at the end.
Result<archive_entry*> nextFile(const Tar& tar) {
  archive_entry* entry = nullptr;
  while (true) {
    int status = ::archive_read_next_header(tar.get(), &entry);
    if (status == ARCHIVE_EOF) return nullptr;
    // The codes fall with severity: WARN is -20, FAILED -25 and FATAL -30, so a warning passes and
    // the other two stop the walk.
    if (status < ARCHIVE_WARN) return failure(tar);  // it warns of names beyond ASCII
    // A hard link can look like a regular file and yet carry no content, which would give an empty
    // program. A target that names one is reported as missing.
    bool isFile = ::archive_entry_filetype(entry) == AE_IFREG && !::archive_entry_hardlink(entry);
    if (isFile && ::archive_entry_pathname(entry)) return entry;
  }
}

Result<> extractVideoToolTar(const Context& context, const Tar& tar, const Targets& targets, const fs::path& folder) {
  std::map<std::string, const VideoToolTarget*> missing;
  for (const auto& target : targets) {
    // A new name gets a null pointer here, so one that is set means an earlier target has the same
    // name.
    auto& place = missing[cleanName(target.from)];
    if (place) return isMissing(*place);  // a tar is read once, so none of its files has two places
    place = &target;
  }
  auto read = [&](char* buffer, std::size_t size) -> Result<std::size_t> {
    auto count = ::archive_read_data(tar.get(), buffer, size);
    if (count < 0) return failure(tar);
    return std::size_t(count);
  };
  // The walk goes on to the end even when nothing is missing any more, so a broken header after
  // the last wanted file still fails the extraction.
  while (auto* entry = TRY_IN("read archive", nextFile(tar))) {
    std::string name = ::archive_entry_pathname(entry);
    auto target = missing.extract(cleanName(name));  // of several with one name, the first counts
    if (target) TRY_IN("extract " + name, write(context, folder / target.mapped()->place, read));
  }
  if (!missing.empty()) return isMissing(*missing.begin()->second);
  return {};
}

// The packing is a template argument so that each instance has the plain signature of
// ExtractVideoTool and fits a function pointer.
template <Unpacking packing>
Result<> extractPackedTar(const Context& context, const fs::path& download, const Targets& targets,
                          const fs::path& folder) {
  auto tar = TRY_IN("open archive", openTar(download, packing));
  return extractVideoToolTar(context, tar, targets, folder);
}

// Needs at least one target and uses the first; targetsOf() leaves exactly one for "none".
Result<> placeVideoToolFile(const Context& context, const fs::path& download, const Targets& targets,
                            const fs::path& folder) {
  auto draft = TRY(draftOf(folder / targets.front().place));
  TRY(files::readPieces(context, download, [&](std::string_view piece) { return draft.write(piece); }));
  return draft.replace();
}

}  // namespace

ExtractVideoTool videoToolExtractor(std::string_view archive) {
  if (archive == "zip") return extractVideoToolArchive;
  if (archive == "tar.gz") return extractPackedTar<::archive_read_support_filter_gzip>;
  if (archive == "tar.xz") return extractPackedTar<::archive_read_support_filter_xz>;
  return archive == "none" ? placeVideoToolFile : nullptr;
}

}  // namespace pelora::studio
