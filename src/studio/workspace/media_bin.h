#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/json.h"
#include "base/times.h"

// The media of a video project: files in its `media`, and files that stay where they are and only have a name there,
// listed in media/.links.json. Nothing of the user's is ever overwritten.
namespace pelora::studio {

struct VideoMediaLink {
  std::string name;           // under which it is shown in `media`
  std::string source;         // where it was last
  std::uint64_t size = 0;     // by which it is known when its disk comes back under another name; 0: not known yet
  std::int64_t modified = 0;  // so too; in seconds since 1970
  bool isMissing = false;     // now

  void members(auto&& json) {
    json("name", name);
    json("source", source);
    json("size", size, json::OmitEmpty);
    json("modified", modified, json::OmitEmpty);
  }
};

// A file as pages see it.
struct VideoFileEntry {
  std::string name;
  std::uint64_t sizeBytes = 0;
  Time modifiedAt;
  bool linked = false, missing = false;
  std::string source = {};

  void members(auto&& json) {
    json("name", name);
    json("sizeBytes", sizeBytes);
    json("modifiedAt", modifiedAt);
    json("linked", linked, json::OmitEmpty);
    json("missing", missing, json::OmitEmpty);
    json("source", source, json::OmitEmpty);
  }
};

struct VideoImportResult {
  std::string source, dest, error;  // one of the last two

  void members(auto&& json) {
    json("source", source);
    json("dest", dest, json::OmitEmpty);
    json("error", error, json::OmitEmpty);
  }
};

VideoImportResult importResultOf(const std::string& source, const Result<std::string>& dest);

bool videoMediaFile(std::string_view name);  // by its extension

// As their files lie now. None when there is no list.
Result<std::vector<VideoMediaLink>> readVideoLinks(const fs::path& workspace);

// The file behind what agents call a recording: a path in the workspace, its name in `media`, linked or not, or where a
// linked one lies.
Result<fs::path> resolveVideoMediaSource(const fs::path& workspace, std::string_view media);

// The regular files of a folder, and those that are linked. Neither is sorted.
Result<std::vector<VideoFileEntry>> videoFileEntries(const fs::path& folder);
Result<std::vector<VideoFileEntry>> linkedVideoFileEntries(const fs::path& workspace);

// What there is to import at a path: a file, or the media in a folder and below it.
Result<std::vector<std::string>> collectVideoImportSources(const Context& context, std::string_view path);

// The name that a file gets from its path, of this system or of Windows.
Result<std::string> videoImportDestName(std::string_view source);

// "clip (2).mp4" for clip.mp4 and 2
std::string numberedFileName(const std::string& name, int number);

// Removes what killed processes have left of their imports, which may be as large as the footage.
void removeUnfinishedImports(const fs::path& workspace);

// Adds files to the list, if any, and gives their names there. One that is there already keeps it. Agents read the
// list, so it also tells then where all files are now.
std::vector<Result<std::string>> linkVideoImportSources(const Context& context, const std::vector<std::string>& sources,
                                                        const fs::path& workspace);

// A new file in a folder of the workspace, such as "media", with that name or the next free one, which no link has
// either. It gets the name when `fill` has written it. The result is the name.
using FillFile = std::function<Result<>(Draft& draft)>;
Result<std::string> writeVideoMediaFile(const Context& context, const fs::path& workspace, std::string_view folder,
                                        const std::string& name, const FillFile& fill);

// The same with a copy of a file that lies elsewhere, under its own name.
Result<std::string> copyVideoImportFile(const Context& context, const std::string& source, const fs::path& workspace,
                                        std::string_view folder);

}  // namespace pelora::studio
