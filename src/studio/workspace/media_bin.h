#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/json.h"

// The media of a video project: files in its `media`, and files that stay where they are and only have a name there,
// listed in media/.links.json. Nothing of the user's is ever overwritten.
namespace pelora::studio {

struct VideoMediaLink {
  std::string name;    // under which it is shown in `media`
  std::string source;  // as it was imported

  void members(auto&& json) {
    json("name", name);
    json("source", source);
  }
};

// None when there is no list.
Result<std::vector<VideoMediaLink>> readVideoLinks(const fs::path& workspace);

// The name that a file gets from its path, of this system or of Windows.
Result<std::string> videoImportDestName(std::string_view source);

// "clip (2).mp4" for clip.mp4 and 2
std::string numberedFileName(const std::string& name, int number);

// Gives pieces until an empty one; an error ends the copy.
using MediaSource = std::function<Result<std::string_view>()>;

// A new file in the folder with that name, or the next free one, which no link has either. It gets the name when it is
// whole. The result is the name.
Result<std::string> writeVideoMediaFile(const Context& context, const MediaSource& source, const fs::path& folder,
                                        const std::string& name, const std::vector<VideoMediaLink>& links);
Result<std::string> copyVideoImportFile(const Context& context, const fs::path& source, const fs::path& folder,
                                        const std::string& name, const std::vector<VideoMediaLink>& links);

}  // namespace pelora::studio
