#include "platform/posix/install_update.h"

#include <archive.h>
#include <archive_entry.h>
#include <unistd.h>

#include "base/process.h"
#include "base/text.h"

namespace pelora::platform::posix {

namespace {

using Archive = std::unique_ptr<archive, int (*)(archive*)>;

Failure failure(const Archive& archive) {
  const char* text = ::archive_error_string(archive.get());
  return fail("{}", text ? text : "broken archive");
}

// The library keeps it within the folder: it refuses names with "..", and what would be written through a link.
Result<> unpack(const fs::path& packageFile, const fs::path& folder) {
  Archive package(::archive_read_new(), &::archive_read_free), disk(::archive_write_disk_new(), &::archive_write_free);
  ::archive_read_support_format_tar(package.get());
  ::archive_read_support_filter_gzip(package.get());
  ::archive_write_disk_set_options(
      disk.get(), ARCHIVE_EXTRACT_TIME | ARCHIVE_EXTRACT_SECURE_SYMLINKS | ARCHIVE_EXTRACT_SECURE_NODOTDOT);
  if (::archive_read_open_filename(package.get(), packageFile.c_str(), 64 << 10) != ARCHIVE_OK) return failure(package);
  archive_entry* entry = nullptr;
  while (true) {
    int status = ::archive_read_next_header(package.get(), &entry);
    if (status == ARCHIVE_EOF) break;
    if (status != ARCHIVE_OK) return failure(package);
    auto below = [&](const char* name) { return fmt::format("{}/{}", folder.string(), name); };
    ::archive_entry_set_pathname(entry, below(::archive_entry_pathname(entry)).c_str());
    if (auto* target = ::archive_entry_hardlink(entry)) ::archive_entry_set_hardlink(entry, below(target).c_str());
    if (::archive_read_extract2(package.get(), entry, disk.get()) != ARCHIVE_OK) return failure(package);
  }
  if (::archive_write_close(disk.get()) != ARCHIVE_OK) return failure(disk);
  return {};
}

// A folder that holds the program and nothing of anybody else: replacing, say, a folder of programs
// that the user keeps would lose them.
bool isInstallation(const fs::path& folder, const std::string& program) {
  return ::access((folder / program).c_str(), X_OK) == 0 && fs::is_directory(folder / "resources");
}

Result<fs::path> onlyFolderIn(const fs::path& folder) {
  std::vector<fs::path> entries;
  for (const auto& entry : fs::directory_iterator(folder)) entries.push_back(entry.path());
  if (entries.size() != 1) return fail("package must hold one folder");
  return entries[0];
}

// The program answers "--version" with its name and that.
Result<> checkVersion(const fs::path& program, const std::string& version) {
  auto answer = run(Context().within(30s), {program, {"--version"}});
  TRY_IN("start the new program", answer.succeeded());
  auto words = text::split(text::trim(answer.output), " ");
  if (words.back() == version) return {};
  return fail("package holds version {} instead of {}", words.back(), version);
}

}  // namespace

Result<> installUpdate(const fs::path& packageFile, const std::string& version, const fs::path& installation,
                       const std::string& program, const std::function<Result<>()>& makeWay) {
  if (!isInstallation(installation, program))
    return fail("{} isn't a folder of this program alone", installation.string());
  auto workplace = TRY(TemporaryFolder::make(".pelora-update-", installation.parent_path()));
  const auto unpacked = workplace.path() / "new", former = workplace.path() / "former";
  TRY(files::makeFolders(unpacked));
  TRY_IN("unpack update", unpack(packageFile, unpacked));
  auto fresh = TRY(onlyFolderIn(unpacked));
  if (!isInstallation(fresh, program)) return fail("package holds no {}", program);
  files::writeToDisk(fresh);
  TRY(checkVersion(fresh / program, version));

  TRY(makeWay());
  TRY_IN("set installation aside", files::move(installation, former));
  if (auto placed = files::move(fresh, installation); !placed) {
    if (files::move(former, installation)) return fail(placed.error().in("place update"));
    workplace.keep();  // it holds the only installation now
    return fail("place update: {}; the installation is now in {}", placed.error().text(), former.string());
  }
  return {};
}

}  // namespace pelora::platform::posix
