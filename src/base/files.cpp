#include "base/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>

#include "base/secrets.h"
#include "base/text.h"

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

// Agents may leave a pipe there, which nobody writes to.
Result<Descriptor> openToRead(const fs::path& file, struct stat& status) {
  auto descriptor = TRY(open(file, O_RDONLY | O_NONBLOCK));
  if (::fstat(descriptor.number(), &status) != 0) return failure(file);
  if (S_ISFIFO(status.st_mode)) return fail("{}: not a file", file.string());
  return descriptor;
}

fs::path folderOf(const fs::path& file) { return file.has_parent_path() ? file.parent_path() : "."; }

Result<> waitForLock(const Context& context, int descriptor) {
  for (Duration pause = 2ms; ::flock(descriptor, LOCK_EX | LOCK_NB) != 0; pause = std::min<Duration>(2 * pause, 20ms)) {
    if (errno != EWOULDBLOCK && errno != EINTR) return fail(Error::ofSystem(errno));
    TRY(context.sleep(pause));
  }
  return {};
}

// Holds what was just made, so that removeLeftovers() leaves it alone. False when that was faster.
bool hold(const Descriptor& made, const fs::path& path) {
  if (::flock(made.number(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return false;
  return ::access(path.c_str(), F_OK) == 0;
}

std::int64_t nanosecondsOf(const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

// Not every file system knows the first way, nor the second. The third keeps out whoever goes it too.
Result<> moveToFreeName(const fs::path& from, const fs::path& to) {
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return {};
  if (errno == EEXIST) return failure(to);
  if (::link(from.c_str(), to.c_str()) == 0) return files::remove(from);
  if (errno == EEXIST) return failure(to);
  auto folder = TRY(open(folderOf(to), O_RDONLY | O_DIRECTORY));
  TRY_IN(to.string(), waitForLock(Context().within(5s), folder.number()));
  errno = EEXIST;
  struct stat status {};
  if (::lstat(to.c_str(), &status) == 0) return failure(to);
  return files::move(from, to);
}

Result<> moveIntoPlaceBy(const Descriptor& written, const fs::path& from, const fs::path& to,
                         Result<> (*move)(const fs::path& from, const fs::path& to)) {
  if (::fsync(written.number()) != 0) return failure(to);
  TRY(move(from, to));
  if (auto folder = open(folderOf(to), O_RDONLY | O_DIRECTORY)) ::fsync(folder->number());
  return {};
}

Result<> putInPlace(const fs::path& file, std::string_view content, mode_t mode, Links links,
                    Result<> (Draft::*finish)()) {
  auto draft = TRY(Draft::of(file, mode, links));
  TRY(draft.write(content));
  return (draft.*finish)();
}

}  // namespace

Result<std::string> read(const fs::path& file, std::size_t limit) {
  struct stat status {};
  auto descriptor = TRY(openToRead(file, status));
  std::string content;
  if (status.st_size > 0) content.reserve(std::size_t(status.st_size));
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

Result<> readPieces(const Context& context, const fs::path& file,
                    const std::function<Result<>(std::string_view piece)>& take) {
  struct stat status {};
  auto descriptor = TRY(openToRead(file, status));
  std::string buffer(256 << 10, '\0');
  while (!context.ended()) {
    auto size = ::read(descriptor.number(), buffer.data(), buffer.size());
    if (size == 0) return {};
    if (size < 0 && errno == EINTR) continue;
    if (size < 0) return failure(file);
    TRY(take(std::string_view(buffer).substr(0, std::size_t(size))));
  }
  return fail(context.cause());
}

fs::path behindLinks(fs::path file) {
  std::error_code none;
  for (int links = 0; links < 40; ++links) {  // the system's own limit
    auto next = fs::read_symlink(file, none);
    if (none) break;
    file = file.parent_path() / next;
  }
  return file;
}

Result<> replace(const fs::path& file, std::string_view content, mode_t mode, Links links) {
  return putInPlace(file, content, mode, links, &Draft::replace);
}

Result<> create(const fs::path& file, std::string_view content, mode_t mode) {
  return putInPlace(file, content, mode, Links::replace, &Draft::create);
}

Result<> overwrite(const fs::path& file, std::string_view content) {
  auto descriptor = TRY(open(file, O_WRONLY));
  struct stat status {};
  if (::fstat(descriptor.number(), &status) != 0) return failure(file);
  auto writeAt = [&](std::size_t offset, std::string_view part) {
    ::lseek(descriptor.number(), off_t(offset), SEEK_SET);
    return writeAll(descriptor.number(), part);
  };
  // First what needs new room.
  auto old = std::min(std::size_t(status.st_size), content.size());
  if (auto longer = writeAt(old, content.substr(old)); !longer) {
    (void)::ftruncate(descriptor.number(), status.st_size);
    return fail(longer.error().in(file.string()));
  }
  TRY_IN(file.string(), writeAt(0, content.substr(0, old)));
  if (::ftruncate(descriptor.number(), off_t(content.size())) != 0) return failure(file);
  return {};
}

void removeLeftovers(const fs::path& folder, std::string_view prefix) {
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(folder, ignored)) {
    if (!entry.path().filename().string().starts_with(prefix)) continue;
    auto left = open(entry.path(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    struct stat status {};
    if (!left || ::fstat(left->number(), &status) != 0 || status.st_uid != ::geteuid()) continue;
    if (::flock(left->number(), LOCK_EX | LOCK_NB) != 0) continue;
    fs::remove_all(entry.path(), ignored);
  }
}

Result<> remove(const fs::path& file) {
  if (::unlink(file.c_str()) != 0 && errno != ENOENT) return failure(file);
  return {};
}

Result<> move(const fs::path& from, const fs::path& to) {
  if (::rename(from.c_str(), to.c_str()) != 0) return failure(to);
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

void writeToDisk(const fs::path& folder) {
  if (auto opened = open(folder, O_RDONLY | O_DIRECTORY)) ::syncfs(opened->number());
}

Result<> moveIntoPlace(const Descriptor& written, const fs::path& from, const fs::path& to) {
  return moveIntoPlaceBy(written, from, to, files::move);
}

Result<Descriptor> lock(const Context& context, const fs::path& file) {
  auto descriptor = TRY(open(file, O_RDWR | O_CREAT | O_NOFOLLOW, 0600));
  TRY_IN(fmt::format("lock {}", file.string()), waitForLock(context, descriptor.number()));
  return descriptor;
}

std::uint64_t freeDiskBytesAt(const fs::path& path) {
  for (auto folder = fs::absolute(path);; folder = folder.parent_path()) {
    struct statvfs status {};
    if (::statvfs(folder.c_str(), &status) == 0) return std::uint64_t(status.f_bavail) * status.f_frsize;
    if (folder == folder.parent_path()) return 0;
  }
}

fs::path ownProgram() {
  std::error_code unknown;
  auto program = fs::read_symlink("/proc/self/exe", unknown).string();
  constexpr std::string_view replaced = " (deleted)";  // which the system appends
  if (program.ends_with(replaced) && !fs::exists(program, unknown)) program.resize(program.size() - replaced.size());
  return program;
}

bool ChangeCheck::changed() {
  struct stat status {};
  timespec clock{};
  (void)::stat(file_.c_str(), &status);
  ::clock_gettime(CLOCK_REALTIME, &clock);
  std::array now = {std::int64_t(status.st_dev), std::int64_t(status.st_ino), std::int64_t(status.st_size),
                    nanosecondsOf(status.st_mtim), nanosecondsOf(status.st_ctim)};
  bool changed = now != seen_;
  bool recent = nanosecondsOf(clock) - std::max(now[3], now[4]) < 2'000'000'000;
  seen_ = recent ? decltype(seen_)() : now;
  return changed;
}

}  // namespace files

Result<Draft> Draft::of(const fs::path& file, mode_t mode, files::Links links) {
  Draft draft;
  draft.file_ = links == files::Links::follow ? files::behindLinks(file) : file;
  struct stat status {};
  bool isPrivate = ::lstat(draft.file_.c_str(), &status) == 0 && S_ISREG(status.st_mode) && !(status.st_mode & 077);
  if (isPrivate) mode &= 0700;
  do {
    draft.draft_ = files::folderOf(draft.file_) / fmt::format("{}{}", prefix, randomHex(6));
    draft.descriptor_ = Descriptor(::open(draft.draft_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (!draft.descriptor_) return files::failure(file);
  } while (!files::hold(draft.descriptor_, draft.draft_));
  ::fchmod(draft.descriptor_.number(), mode);  // whatever the umask says
  return draft;
}

Draft::~Draft() {
  if (descriptor_) ::unlink(draft_.c_str());
}

Result<> Draft::write(std::string_view piece) {
  TRY_IN(file_.string(), files::writeAll(descriptor_.number(), piece));
  return {};
}

Result<> Draft::replace() { return finish(files::move); }
Result<> Draft::create() { return finish(files::moveToFreeName); }

Result<> Draft::create(const fs::path& name) {
  file_.replace_filename(name);
  return create();
}

Result<> Draft::finish(Result<> (*move)(const fs::path& from, const fs::path& to)) {
  TRY(files::moveIntoPlaceBy(descriptor_, draft_, file_, move));
  descriptor_.close();
  return {};
}

Result<TemporaryFolder> TemporaryFolder::make(std::string_view prefix, fs::path parent) {
  std::error_code none;
  if (parent.empty()) parent = fs::temp_directory_path(none);
  if (none) return fail("temporary folder: {}", text::lower(none.message()));
  TemporaryFolder folder;
  do {
    auto path = (parent / fmt::format("{}XXXXXX", prefix)).string();
    if (!::mkdtemp(path.data())) return files::failure(path);
    folder.path_ = path;
    auto opened = files::open(path, O_RDONLY | O_DIRECTORY);
    if (!opened && !opened.error().is(errors::notFound)) return fail(opened.error());
    folder.descriptor_ = std::move(opened).value_or(Descriptor());
  } while (!files::hold(folder.descriptor_, folder.path_));
  return folder;
}

TemporaryFolder::~TemporaryFolder() {
  std::error_code ignored;
  if (descriptor_) fs::remove_all(path_, ignored);
}
}  // namespace pelora
