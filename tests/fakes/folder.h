#pragma once

#include <sys/stat.h>

#include "base/files.h"

namespace pelora::fakes {

// An empty folder that goes with its owner. Its name is as hard on programs as those that people give.
class Folder {
 public:
  const fs::path& path() const { return path_; }

 private:
  TemporaryFolder folder_ = TemporaryFolder::make("Pelora's tests (größer) ").value();
  fs::path path_ = fs::canonical(folder_.path());
};

inline mode_t modeOf(const fs::path& path) {
  struct stat status {};
  ::stat(path.c_str(), &status);
  return status.st_mode & 0777;
}

}  // namespace pelora::fakes
