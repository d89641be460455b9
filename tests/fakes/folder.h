#pragma once

#include <cstdlib>

#include "base/files.h"

namespace pelora::fakes {

// An empty folder that goes with its owner.
class Folder {
 public:
  Folder() {
    std::string name = (fs::temp_directory_path() / "pelora-test-XXXXXX").string();
    path_ = fs::canonical(::mkdtemp(name.data()));
  }
  ~Folder() {
    std::error_code ignored;
    fs::remove_all(path_, ignored);
  }
  Folder(const Folder&) = delete;
  Folder& operator=(const Folder&) = delete;

  const fs::path& path() const { return path_; }

 private:
  fs::path path_;
};

}  // namespace pelora::fakes
