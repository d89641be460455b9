#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "base/files.h"

namespace pelora::errors {
inline constexpr ErrorKind unfitting{"unfitting"};  // the tables aren't what a statement was written for
}  // namespace pelora::errors

// The database as files: what several processes share, and what power cuts and faulty disks befall.
namespace pelora::database_file {

// Makes an empty database, private to the user, unless there is one.
Result<> make(const fs::path& file);

// SQLite's log works within one computer only, and homes may lie on a server. Fails while another one has the database;
// else that one is refused as long as the descriptor is open. Where files can't be locked there is none.
Result<Descriptor> keepOtherComputersOut(const fs::path& file);

// Of what keepOtherComputersOut() has left in the folder: another one means another folder.
ino_t noteNumber(const fs::path& file);

// Whether the folder has lost all that stood there since keepOtherComputersOut(), as on an encrypted disk that was
// locked. Some can't be unlocked while anything lies there.
bool isGone(const fs::path& file);

// The name under which a damaged database is kept.
fs::path keptName(const fs::path& file, std::int64_t number);

// Tells a file from another one that has taken its place; 0 when there is none.
ino_t identityOf(const fs::path& file);

// Renames the damaged database `identity`, puts an empty one in its place, and logs it. The empty one has the
// number of the other as its user_version, until somebody has taken over what can be read there. Several
// processes may find the damage at once: only the first of them renames anything.
Result<> setAside(const fs::path& file, ino_t identity);

// Waits for the disk to have all that was written to a database's log. That takes as long for many
// writes as for one, so whoever comes while others wait shares the next wait.
class LogSync {
 public:
  static Result<std::shared_ptr<LogSync>> open(const fs::path& log);
  Result<> wait();

  // For good, after an error of the disk: what the log has lost breaks off all that follows there.
  bool broken();

 private:
  LogSync(Descriptor log, Descriptor folder) : log_(std::move(log)), folder_(std::move(folder)) {}

  // Opened beforehand: a process may run out of descriptors at any time.
  const Descriptor log_;
  Descriptor folder_;  // until the disk has the log's name, too
  std::mutex mutex_;
  std::condition_variable changed_;
  std::uint64_t asked_ = 0, done_ = 0;  // waits, counted
  bool running_ = false;
  int error_ = 0;
};

}  // namespace pelora::database_file
