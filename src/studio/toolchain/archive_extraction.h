#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

// Takes the few files that a tool needs out of its download. No name in an archive decides where anything goes.
namespace pelora::studio {

struct VideoToolTarget {
  std::string from;  // in the archive
  fs::path place;
};

// The file of each target, in their order, beside its place: it takes that by replace(). After an error there is none.
using ExtractVideoTool = Result<std::vector<Draft>> (*)(const Context& context, const fs::path& download,
                                                        const std::vector<VideoToolTarget>& targets);

// For "zip", "tar.gz", "tar.xz", and "none", when the download is the only file itself. Null for any other kind.
ExtractVideoTool videoToolExtractor(std::string_view archive);

}  // namespace pelora::studio
