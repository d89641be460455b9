#include "studio/toolchain/archive_extraction.h"

#include <archive.h>
#include <archive_entry.h>

#include <map>
#include <optional>

#include "base/text.h"
#include "base/zip_archive.h"

namespace pelora::studio {

namespace {

using Targets = std::vector<VideoToolTarget>;
using Drafts = std::vector<Draft>;

Failure isMissing(const VideoToolTarget& target) { return fail("archive is missing {}", target.from); }

// "bin/ffmpeg" for "./bin\ffmpeg"
std::string cleanName(std::string_view name) { return fs::path(text::withSlashes(name)).lexically_normal().string(); }

Result<Draft> draftFor(const VideoToolTarget& target) {
  auto folder = target.place.parent_path();
  TRY(files::makeFolders(folder, 0755));
  files::removeLeftovers(folder, Draft::prefix);  // an install may have been killed
  return Draft::of(target.place, 0755, files::Links::replace);
}

// `read` gives the number of bytes that it has put into the buffer; 0 at the end.
Result<Draft> stage(const Context& context, const VideoToolTarget& target, auto read) {
  auto draft = TRY(draftFor(target));
  std::string buffer(256 << 10, '\0');
  while (!context.ended()) {
    std::size_t size = TRY(read(buffer.data(), buffer.size()));
    if (size == 0) return draft;
    TRY(draft.write(std::string_view(buffer).substr(0, size)));
  }
  return fail(context.cause());
}

Result<Drafts> extractVideoToolArchive(const Context& context, const fs::path& download, const Targets& targets) {
  auto archive = TRY_IN("open archive", ZipArchive::open(download));
  std::map<std::string, std::size_t> entries;  // of several with one name, the last counts
  for (std::size_t i = 0; i < archive.entries().size(); ++i) entries[cleanName(archive.entries()[i].name)] = i;

  Drafts files;
  for (const auto& target : targets) {
    auto entry = entries.find(cleanName(target.from));
    if (entry == entries.end()) return isMissing(target);
    auto content = TRY_IN("extract " + target.from, archive.content(entry->second));
    auto read = [&](char* buffer, std::size_t size) { return content.read(buffer, size); };
    files.push_back(TRY_IN("extract " + target.from, stage(context, target, read)));
  }
  return files;
}

using Tar = std::unique_ptr<archive, int (*)(archive*)>;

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
  if (::archive_filter_code(tar.get(), 0) == ARCHIVE_FILTER_NONE) return fail("it isn't packed as announced");
  return tar;
}

// The next regular file; null at the end.
Result<archive_entry*> nextFile(const Tar& tar) {
  archive_entry* entry = nullptr;
  while (true) {
    int status = ::archive_read_next_header(tar.get(), &entry);
    if (status == ARCHIVE_EOF) return nullptr;
    if (status < ARCHIVE_WARN) return failure(tar);  // it warns of names beyond ASCII
    bool isFile = ::archive_entry_filetype(entry) == AE_IFREG && !::archive_entry_hardlink(entry);
    if (isFile && ::archive_entry_pathname(entry)) return entry;
  }
}

Result<Drafts> extractVideoToolTar(const Context& context, const Tar& tar, const Targets& targets) {
  std::map<std::string, std::size_t> wanted;
  for (std::size_t i = 0; i < targets.size(); ++i) wanted[cleanName(targets[i].from)] = i;

  std::vector<std::optional<Draft>> found(targets.size());
  auto read = [&](char* buffer, std::size_t size) -> Result<std::size_t> {
    auto count = ::archive_read_data(tar.get(), buffer, size);
    if (count < 0) return failure(tar);
    return std::size_t(count);
  };
  while (auto* entry = TRY_IN("read archive", nextFile(tar))) {
    std::string name = ::archive_entry_pathname(entry);
    auto target = wanted.extract(cleanName(name));  // of several with one name, the first counts
    if (!target) continue;
    found[target.mapped()].emplace(TRY_IN("extract " + name, stage(context, targets[target.mapped()], read)));
  }

  Drafts files;
  for (std::size_t i = 0; i < targets.size(); ++i) {
    if (!found[i]) return isMissing(targets[i]);
    files.push_back(std::move(*found[i]));
  }
  return files;
}

template <Unpacking packing>
Result<Drafts> extractPackedTar(const Context& context, const fs::path& download, const Targets& targets) {
  auto tar = TRY_IN("open archive", openTar(download, packing));
  return extractVideoToolTar(context, tar, targets);
}

Result<Drafts> placeVideoToolFile(const Context& context, const fs::path& download, const Targets& targets) {
  auto draft = TRY(draftFor(targets.front()));
  TRY(files::readPieces(context, download, [&](std::string_view piece) { return draft.write(piece); }));
  Drafts files;
  files.push_back(std::move(draft));
  return files;
}

}  // namespace

ExtractVideoTool videoToolExtractor(std::string_view archive) {
  if (archive == "zip") return extractVideoToolArchive;
  if (archive == "tar.gz") return extractPackedTar<::archive_read_support_filter_gzip>;
  if (archive == "tar.xz") return extractPackedTar<::archive_read_support_filter_xz>;
  return archive == "none" ? placeVideoToolFile : nullptr;
}

}  // namespace pelora::studio
