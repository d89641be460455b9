#include "bridge/database_file.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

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

Descriptor openFolder(const fs::path& folder) {
  return Descriptor(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

}  // namespace

Result<> make(const fs::path& file) {
  if (identityOf(file) != 0) return {};
  auto lock = record_file::lock(file);  // for whoever is about to put another one in the place of a damaged one
  auto created = files::create(file, TRY(emptyDatabase(0)));
  return created || created.error().is(errors::exists) ? Result<>() : created;
}

fs::path keptName(const fs::path& file, std::int64_t number) {
  return fmt::format("{}.damaged-{}", file.string(), number);
}

ino_t identityOf(const fs::path& file) {
  struct stat status {};
  return ::stat(file.c_str(), &status) == 0 ? status.st_ino : 0;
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
  logLine(fmt::format("{} is damaged: it is kept as {}, and a fresh one takes its place", name,
                      keptName(file, number).filename().string()));
  return {};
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
