#include "bridge/database_file.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "bridge/damaged_file.h"

namespace pelora::database_file {

namespace {

// An empty database that keeps a write-ahead log from its first byte on.
Result<std::string> emptyDatabase() {
  sqlite3* memory = nullptr;
  sqlite3_open(":memory:", &memory);
  sqlite3_exec(memory, "PRAGMA user_version = 0", nullptr, nullptr, nullptr);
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

Descriptor openFolder(const fs::path& folder) {
  return Descriptor(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

}  // namespace

Result<> make(const fs::path& file) {
  if (identityOf(file) != 0) return {};
  auto created = files::create(file, TRY(emptyDatabase()));
  return created || created.error().is(errors::exists) ? Result<>() : created;
}

ino_t identityOf(const fs::path& file) {
  struct stat status {};
  return ::stat(file.c_str(), &status) == 0 ? status.st_ino : 0;
}

Result<> setAside(const fs::path& file, ino_t identity) {
  // The folder is locked, as closing a descriptor of the database would drop SQLite's own locks on it.
  auto folder = openFolder(file.parent_path());
  while (::flock(folder.number(), LOCK_EX) != 0) {
    if (errno != EINTR) return fail(Error::ofSystem(errno).in(file.parent_path().string()));
  }
  if (identityOf(file) != identity) return {};
  return keepDamaged(file, {"-wal", "-shm", ""});  // its log first: a fresh database must never find it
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
    if (!log_) {  // not before, as the first write makes it
      log_ = Descriptor(::open((database_.string() + "-wal").c_str(), O_RDONLY | O_CLOEXEC));
      ::fsync(openFolder(database_.parent_path()).number());  // which has its name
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
