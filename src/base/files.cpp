#include "base/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>

#include "base/secrets.h"

namespace pelora {

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
  close();
  number_ = other.release();
  return *this;
}

void Descriptor::close() {
  if (number_ >= 0) ::close(release());
}

namespace files {

namespace {

Failure failure(const fs::path& file) { return fail(Error::ofSystem(errno).in(file.string())); }

Result<Descriptor> open(const fs::path& file, int flags, mode_t mode = 0) {
  Descriptor descriptor(::open(file.c_str(), flags | O_CLOEXEC, mode));
  if (!descriptor) return failure(file);
  return descriptor;
}

// Writes what `file` shall hold into a new file beside it. On failure nothing stays.
Result<fs::path> writeBeside(const fs::path& file, std::string_view content, mode_t mode) {
  auto fresh = file.parent_path() / ("." + file.filename().string() + "." + randomHex(6) + ".new");
  Descriptor descriptor(::open(fresh.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (!descriptor) return failure(file);
  ::fchmod(descriptor.number(), mode);  // whatever the umask says
  auto written = writeAll(descriptor.number(), content);
  if (written && ::fsync(descriptor.number()) != 0) written = fail(Error::ofSystem(errno));
  if (written) return fresh;
  ::unlink(fresh.c_str());
  return fail(written.error().in(file.string()));
}

void syncFolder(const fs::path& folder) {
  if (auto descriptor = open(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY)) ::fsync(descriptor->number());
}

}  // namespace

Result<std::string> read(const fs::path& file, std::size_t limit) {
  auto descriptor = TRY(open(file, O_RDONLY));
  std::string content;
  struct stat status {};
  if (::fstat(descriptor.number(), &status) == 0 && status.st_size > 0) content.reserve(std::size_t(status.st_size));
  char buffer[64 << 10];
  while (true) {
    auto size = ::read(descriptor.number(), buffer, sizeof buffer);
    if (size == 0) return content;
    if (size < 0 && errno == EINTR) continue;
    if (size < 0) return failure(file);
    content.append(buffer, std::size_t(size));
    if (content.size() > limit) return fail(errors::tooLarge, "{}: more than {} bytes", file.string(), limit);
  }
}

Result<> replace(const fs::path& file, std::string_view content, mode_t mode) {
  std::error_code missing;
  auto target = fs::canonical(file, missing);
  if (missing) target = file;
  auto fresh = TRY(writeBeside(target, content, mode));
  if (::rename(fresh.c_str(), target.c_str()) != 0) {
    auto error = failure(target);
    ::unlink(fresh.c_str());
    return error;
  }
  syncFolder(target.parent_path());
  return {};
}

Result<> overwrite(const fs::path& file, std::string_view content) {
  auto descriptor = TRY(open(file, O_WRONLY | O_TRUNC));
  TRY_IN(file.string(), writeAll(descriptor.number(), content));
  return {};
}

Result<> create(const fs::path& file, std::string_view content, mode_t mode) {
  auto fresh = TRY(writeBeside(file, content, mode));
  bool linked = ::link(fresh.c_str(), file.c_str()) == 0;  // fails when the name is taken, unlike rename()
  auto error = errno;
  ::unlink(fresh.c_str());
  if (!linked) return fail(Error::ofSystem(error).in(file.string()));
  syncFolder(file.parent_path());
  return {};
}

Result<> remove(const fs::path& file) {
  if (::unlink(file.c_str()) != 0 && errno != ENOENT) return failure(file);
  return {};
}

Result<> makeFolders(const fs::path& folder, mode_t mode) {
  std::error_code unknown;  // making it will tell
  if (folder.empty() || fs::is_directory(folder, unknown)) return {};
  TRY(makeFolders(folder.parent_path(), mode));
  if (::mkdir(folder.c_str(), mode) != 0 && errno != EEXIST) return failure(folder);
  return {};
}

Result<> writeAll(int descriptor, std::string_view content) {
  while (!content.empty()) {
    auto size = ::write(descriptor, content.data(), content.size());
    if (size < 0 && errno == EINTR) continue;
    if (size < 0) return fail(Error::ofSystem(errno));
    content.remove_prefix(std::size_t(size));
  }
  return {};
}

Result<Descriptor> lock(const fs::path& file) {
  auto descriptor = TRY(open(file, O_RDWR | O_CREAT, 0600));
  while (::flock(descriptor.number(), LOCK_EX) != 0) {
    if (errno != EINTR) return failure(file);
  }
  return descriptor;
}

std::uint64_t freeDiskBytesAt(const fs::path& path) {
  for (auto folder = fs::absolute(path);; folder = folder.parent_path()) {
    struct statvfs status {};
    if (::statvfs(folder.c_str(), &status) == 0) return std::uint64_t(status.f_bavail) * status.f_frsize;
    if (folder == folder.parent_path()) return 0;
  }
}

}  // namespace files
}  // namespace pelora
