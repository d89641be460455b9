#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "base/context.h"
#include "base/result.h"

namespace pelora {

namespace fs = std::filesystem;

// An open descriptor that closes with its owner.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept;
  ~Descriptor() { close(); }

  explicit operator bool() const { return number_ >= 0; }
  int number() const { return number_; }
  int release() { return std::exchange(number_, -1); }
  void close();

 private:
  int number_ = -1;
};

namespace files {

// The whole file. Fails with errors::tooLarge when it has more than `limit` bytes.
Result<std::string> read(const fs::path& file, std::size_t limit = SIZE_MAX);

// The same in pieces, for large files. An error of `take` ends it.
Result<> readPieces(const Context& context, const fs::path& file,
                    const std::function<Result<>(std::string_view piece)>& take);

// What to do with a symbolic link: go to where it leads, whether anything is there or not, or put the
// file in the place of the link itself. The second is for folders in which others may have left links.
enum class Links { follow, replace };
fs::path behindLinks(fs::path file);

// Puts new content in the place of a file, or makes it. Whoever reads at the same time, or after a
// crash or a full disk, sees the old content or the new one, never a part. A file that only its owner
// may use stays so, whatever `mode` says.
Result<> replace(const fs::path& file, std::string_view content, mode_t mode = 0600, Links links = Links::follow);

// Writes into a file that exists, for folders and disks that take no new one. Only when replace() is
// refused: whoever reads meanwhile, or after a crash, may see a mixture. A full disk keeps the old content.
Result<> overwrite(const fs::path& file, std::string_view content);

// Makes a new file with its whole content. Fails with errors::exists when there is one already, also
// when it was made at the same moment.
Result<> create(const fs::path& file, std::string_view content, mode_t mode = 0600);

// Removes, with all they hold, the files and folders of this user whose names begin like this and that nobody holds:
// what killed processes have left of their drafts and temporary folders.
void removeLeftovers(const fs::path& folder, std::string_view prefix);

// A file that isn't there counts as removed.
Result<> remove(const fs::path& file);

// Gives a file or a folder another name on the same disk. A file that had it is replaced.
Result<> move(const fs::path& from, const fs::path& to);

// Makes the folder and those above it. What exists keeps its mode.
Result<> makeFolders(const fs::path& folder, mode_t mode = 0700);

Result<> writeAll(int descriptor, std::string_view content);

// Waits until all that has been written below `folder` is on the disk: before a name or a marker tells that it's whole.
void writeToDisk(const fs::path& folder);

// Gives a file that has been written as a whole its name, in the place of another one or not. Whoever finds it
// there, also after a crash, finds all of it.
Result<> moveIntoPlace(const Descriptor& written, const fs::path& from, const fs::path& to);

// Holds the exclusive lock on `file`, which is made when missing, until it is destroyed. Waits for
// other processes and threads. The lock of a file that is replaced or moved protects nobody: such a
// file needs another one for its lock.
Result<Descriptor> lock(const Context& context, const fs::path& file);

// What the user may still write where `path` is, or will be; 0 when it can't be told.
std::uint64_t freeDiskBytesAt(const fs::path& path);

// The file of the program that runs here, also after an update has put another one in its place. Empty
// when the system can't tell.
fs::path ownProgram();

// Whether a file may have changed since the last look, for one system call. A file that changed less
// than two seconds ago counts as changed: some file systems know no finer time.
class ChangeCheck {
 public:
  explicit ChangeCheck(fs::path file) : file_(std::move(file)) {}
  bool changed();  // ask before reading, or a change in between is missed

 private:
  const fs::path file_;
  std::array<std::int64_t, 5> seen_{};
};

}  // namespace files

// A file that is written piece by piece and gets its name when it is whole. Until then it lies beside
// its place, under a short name of its own; a draft that is dropped leaves nothing.
class Draft {
 public:
  static constexpr std::string_view prefix = ".pelora-draft-";

  static Result<Draft> of(const fs::path& file, mode_t mode = 0600, files::Links links = files::Links::follow);
  Draft(Draft&&) = default;
  ~Draft();

  Result<> write(std::string_view piece);

  // The last call: as files::replace() and files::create().
  Result<> replace();
  Result<> create();

  // The same under another name in that folder. When it is taken, the next can be tried.
  Result<> create(const fs::path& name);

 private:
  Draft() = default;
  Result<> finish(Result<> (*move)(const fs::path& from, const fs::path& to));

  fs::path file_, draft_;
  Descriptor descriptor_;  // closed once the draft has its name
};

// A folder that only this user may enter, removed with all it holds when its owner goes. It lies in the system's
// temporary one, or in `parent`.
class TemporaryFolder {
 public:
  static Result<TemporaryFolder> make(std::string_view prefix, fs::path parent = {});
  TemporaryFolder(TemporaryFolder&&) = default;
  ~TemporaryFolder();

  const fs::path& path() const { return path_; }
  void keep() { descriptor_.close(); }  // it isn't removed then

 private:
  TemporaryFolder() = default;

  fs::path path_;
  Descriptor descriptor_;
};

}  // namespace pelora
