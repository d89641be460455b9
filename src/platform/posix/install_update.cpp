#include "platform/posix/install_update.h"

#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <unistd.h>

#include "base/process.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::platform::posix {

namespace {

using Archive = std::unique_ptr<archive, int (*)(archive*)>;

Failure failure(const Archive& archive) {
  const char* text = ::archive_error_string(archive.get());
  return fail("{}", text ? text : "broken archive");
}

// Whether `path`, seen from a folder, stays within it.
bool staysInside(const fs::path& path) {
  auto plain = path.lexically_normal();
  return path.is_relative() && (plain.empty() || *plain.begin() != "..");
}

// Gives the entry, and what it links to, their places below `folder`.
Result<> place(archive_entry* entry, const fs::path& folder) {
  fs::path name = ::archive_entry_pathname(entry);
  if (!staysInside(name)) return fail("package entry {} lies outside", name.string());
  ::archive_entry_set_pathname(entry, (folder / name).c_str());
  if (auto* target = ::archive_entry_symlink(entry); target && !staysInside(name.parent_path() / target))
    return fail("package entry {} links outside", name.string());
  if (auto* target = ::archive_entry_hardlink(entry)) {
    if (!staysInside(target)) return fail("package entry {} links outside", name.string());
    ::archive_entry_set_hardlink(entry, (folder / target).c_str());
  }
  return {};
}

Result<> copyContent(const Archive& from, const Archive& to) {
  const void* block = nullptr;
  std::size_t size = 0;
  la_int64_t offset = 0;
  while (true) {
    int status = ::archive_read_data_block(from.get(), &block, &size, &offset);
    if (status == ARCHIVE_EOF) return {};
    if (status != ARCHIVE_OK) return failure(from);
    if (::archive_write_data_block(to.get(), block, size, offset) != ARCHIVE_OK) return failure(to);
  }
}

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
    TRY(place(entry, folder));
    if (::archive_write_header(disk.get(), entry) != ARCHIVE_OK) return failure(disk);
    TRY(copyContent(package, disk));
  }
  if (::archive_write_close(disk.get()) != ARCHIVE_OK) return failure(disk);
  return {};
}

// A folder that holds the program and nothing of anybody else: replacing, say, a folder of programs
// that the user keeps would lose them.
bool isInstallation(const fs::path& folder, const std::string& program) {
  return ::access((folder / program).c_str(), X_OK) == 0 && fs::is_directory(folder / "resources");
}

// Goes with everything that is still in it.
struct Workplace {
  fs::path folder;
  ~Workplace() {
    std::error_code ignored;
    fs::remove_all(folder, ignored);
  }
};

Result<> move(const fs::path& from, const fs::path& to) {
  if (::rename(from.c_str(), to.c_str()) != 0) return fail(Error::ofSystem(errno).in(from.string()));
  return {};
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

void writeToDisk(const fs::path& folder) {
  Descriptor descriptor(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  ::syncfs(descriptor.number());
}

}  // namespace

Result<> installUpdate(const fs::path& packageFile, const std::string& version, const fs::path& installation,
                       const std::string& program) {
  if (!isInstallation(installation, program))
    return fail("{} isn't a folder of this program alone", installation.string());
  Workplace workplace{installation.parent_path() / ("." + installation.filename().string() + "." + randomHex(6))};
  TRY(files::makeFolders(workplace.folder / "new", 0755));
  TRY_IN("unpack update", unpack(packageFile, workplace.folder / "new"));
  auto fresh = TRY(onlyFolderIn(workplace.folder / "new"));
  if (!isInstallation(fresh, program)) return fail("package holds no {}", program);
  writeToDisk(fresh);
  TRY(checkVersion(fresh / program, version));

  auto former = workplace.folder / "former";
  TRY_IN("set installation aside", move(installation, former));
  if (auto placed = move(fresh, installation); !placed) {
    if (move(former, installation)) return fail(placed.error().in("place update"));
    workplace.folder.clear();  // it holds the only installation now
    return fail("place update: {}; the installation is now in {}", placed.error().text(), former.string());
  }
  return {};
}

}  // namespace pelora::platform::posix
