#pragma once

#include "base/files.h"

namespace pelora::fakes {

// An empty folder that goes with its owner.
class Folder {
 public:
  const fs::path& path() const { return path_; }

 private:
  TemporaryFolder folder_ = TemporaryFolder::make("pelora-test-").value();
  fs::path path_ = fs::canonical(folder_.path());
};

}  // namespace pelora::fakes
