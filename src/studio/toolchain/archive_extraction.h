#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

// Takes the few files that a tool needs out of its download. No name in an archive decides where anything goes.
namespace pelora::studio {

struct VideoToolTarget {
  std::string from;  // in the archive
  fs::path place;    // below the folder
};

// Puts the file of each target into `folder`, a new one. After an error some may be there.
using ExtractVideoTool = Result<> (*)(const Context& context, const fs::path& download,
                                      const std::vector<VideoToolTarget>& targets, const fs::path& folder);

// For "zip", "tar.gz", "tar.xz", and "none", when the download is the only file itself. Null for any other kind.
ExtractVideoTool videoToolExtractor(std::string_view archive);

}  // namespace pelora::studio
