#include "bridge/database_file.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "bridge/device.h"
#include "bridge/logs.h"
#include "bridge/record_file.h"

namespace pelora::database_file {

namespace {

// An empty database that keeps a write-ahead log from its first byte on.
Result<std::string> emptyDatabase(int userVersion) {
  sqlite3* memory = nullptr;
  sqlite3_open(":memory:", &memory);
  sqlite3_exec(memory, fmt::format("PRAGMA user_version = {}", userVersion).c_str(), nullptr, nullptr, nullptr);
  sqlite3_int64 size = 0;
  auto* bytes = reinterpret_cast<char*>(sqlite3_serialize(memory, "main", &size, 0));
  std::string content;
  if (bytes) content.assign(bytes, std::size_t(size));
  sqlite3_free(bytes);
  sqlite3_close(memory);
  if (content.empty()) return fail("out of memory");
  content[18] = content[19] = 2;  // the format's write and read version: 2 is with such a log
  return content;
}

// Stands beside the database as long as that is in use.
std::string noteOf(const fs::path& file) { return file.string() + ".computer"; }

}  // namespace

ino_t noteNumber(const fs::path& file) {
  struct stat note {};
  return ::stat(noteOf(file).c_str(), &note) == 0 ? note.st_ino : 0;
}

bool isGone(const fs::path& file) { return identityOf(file) == 0 && noteNumber(file) == 0; }

Result<> make(const fs::path& file) {
  if (identityOf(file) != 0) return {};
  auto lock = record_file::lock(file);  // for whoever is about to put another one in the place of a damaged one
  auto created = files::create(file, TRY(emptyDatabase(0)));
  return created || created.error().is(errors::exists) ? Result<>() : created;
}

Result<Descriptor> keepOtherComputersOut(const fs::path& file) {
  const auto own = files::read("/proc/sys/kernel/random/boot_id").value_or("");  // a line
  const auto note = noteOf(file);
  Descriptor lock(::open(note.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
  bool isFirst = ::flock(lock.number(), LOCK_EX | LOCK_NB) == 0;
  if (isFirst && ::ftruncate(lock.number(), 0) == 0) (void)files::writeAll(lock.number(), own + bridgeHostName());
  bool canLock = ::flock(lock.number(), LOCK_SH) == 0;
  if (!canLock && errno == ENOLCK) {  // SQLite would say that somebody else has locked it
    return fail("{} can't be locked; name a folder of this computer as local_data_dir", file.string());
  }
  if (!canLock) return Descriptor();
  const auto user = files::read(note).value_or("");
  if (user.empty() || user.starts_with(own)) return lock;
  return fail("Pelora is still open on another computer, {}: quit it there first", user.substr(user.find('\n') + 1));
}

fs::path keptName(const fs::path& file, std::int64_t number) {
  return fmt::format("{}.damaged-{}", file.string(), number);
}

ino_t identityOf(const fs::path& file) {
  struct stat status {};
  // A disk that was away has the same file, but on another device: what was open there only gives errors.
  return ::stat(file.c_str(), &status) == 0 ? status.st_ino ^ (status.st_dev << 32) : 0;
}

Result<> setAside(const fs::path& file, ino_t identity) {
  auto lock = TRY(record_file::lock(file));
  if (identityOf(file) != identity) return {};
  int number = 1;
  while (identityOf(keptName(file, number)) != 0) ++number;
  const std::string name = file, kept = keptName(file, number), fresh = name + ".fresh";
  TRY(files::replace(fresh, TRY(emptyDatabase(number))));
  // The log goes first: a fresh database must never find it.
  const std::pair<std::string, std::string> moves[] = {
      {name + "-wal", kept + "-wal"}, {name + "-shm", kept + "-shm"}, {name, kept}, {fresh, name}};
  for (const auto& [from, to] : moves) {
    if (::rename(from.c_str(), to.c_str()) != 0 && errno != ENOENT) return fail(Error::ofSystem(errno).in(from));
  }
  logLine(fmt::format("{} is damaged, or of a later release: it is kept as {}, and a fresh one takes its place", name,
                      keptName(file, number).filename().string()));
  return {};
}

Result<std::shared_ptr<LogSync>> LogSync::open(const fs::path& log) {
  Descriptor file(::open(log.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return fail(Error::ofSystem(errno).in(log.string()));
  Descriptor folder(::open(log.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!folder) return fail(Error::ofSystem(errno).in(log.parent_path().string()));
  return std::shared_ptr<LogSync>(new LogSync(std::move(file), std::move(folder)));
}

bool LogSync::broken() {
  std::lock_guard lock(mutex_);
  return error_ != 0;
}

Result<> LogSync::wait() {
  std::unique_lock lock(mutex_);
  const auto mine = ++asked_;
  while (done_ < mine && error_ == 0) {
    if (running_) {
      changed_.wait(lock);
      continue;
    }
    running_ = true;
    const auto all = asked_;
    lock.unlock();
    if (folder_) {
      ::fsync(folder_.number());  // some file systems refuse that, and need none
      folder_.close();
    }
    int error = ::fdatasync(log_.number()) == 0 ? 0 : errno;
    lock.lock();
    running_ = false;
    if (error == 0) done_ = all;
    error_ = error;
    changed_.notify_all();
  }
  if (done_ >= mine) return {};
  return fail(Error::ofSystem(error_).in("write to disk"));
}

}  // namespace pelora::database_file
