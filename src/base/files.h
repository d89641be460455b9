#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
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

// Puts new content in the place of a file, or makes it. Whoever reads at the same time, or after a
// crash or a full disk, sees the old content or the new one, never a part. A link stays a link.
Result<> replace(const fs::path& file, std::string_view content, mode_t mode = 0600);

// Writes into a file that exists, for folders that take no new one. Only when replace() is refused: a
// full disk loses the old content.
Result<> overwrite(const fs::path& file, std::string_view content);

// Makes a new file with its whole content. Fails with errors::exists when there is one already.
Result<> create(const fs::path& file, std::string_view content, mode_t mode = 0600);

// A file that isn't there counts as removed.
Result<> remove(const fs::path& file);

// Makes the folder and those above it. What exists keeps its mode.
Result<> makeFolders(const fs::path& folder, mode_t mode = 0700);

Result<> writeAll(int descriptor, std::string_view content);

// Holds the exclusive lock on `file`, which is made when missing, until it is destroyed. Waits for
// other processes and threads.
Result<Descriptor> lock(const fs::path& file);

// What the user may still write where `path` is, or will be; 0 when it can't be told.
std::uint64_t freeDiskBytesAt(const fs::path& path);

}  // namespace files
}  // namespace pelora
