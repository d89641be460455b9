#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/bridge.h"
#include "http/message.h"

namespace pelora::studio {

// What stands in the project.json of a video project's folder.
struct VideoProjectManifest {
  int schemaVersion = 0;
  std::uint64_t projectID = 0;
  std::uint64_t tenantID = 0;  // 0: anybody's
  std::string name, installID;
  Time createdAt;
  std::vector<std::string> subdirs;

  void members(auto&& json) {
    json("SchemaVersion", schemaVersion);
    json("ProjectID", projectID);
    json("TenantID", tenantID);
    json("Name", name);
    json("InstallID", installID);
    json("CreatedAt", createdAt);
    json("Subdirs", subdirs);
  }
};

struct VideoWorkspace {
  fs::path folder;
  VideoProjectManifest manifest;
};

// The folder in which a video project of the signed-in user lies; none when it has none here. It is found by its
// project.json, whatever it is called: users copy and rename them, and leave a link to one on another disk. Nothing is
// remembered: the agents' tools, in processes of their own, find the same one at any time.
Result<std::optional<VideoWorkspace>> findVideoWorkspace(Bridge& bridge, std::uint64_t projectID);

// Fails without one, for those who can't go on then.
Result<fs::path> requireVideoWorkspace(Bridge& bridge, std::uint64_t projectID);

// For a page's request: answers it when there is none. `what` names the request in the log.
std::optional<fs::path> findVideoWorkspaceFor(http::ResponseWriter& reply, Bridge& bridge, std::uint64_t projectID,
                                              std::string_view what);

// Makes the folder when there is none, and what is missing in it.
struct EnsuredVideoWorkspace {
  fs::path folder;
  bool created = false;
};
Result<EnsuredVideoWorkspace> ensureVideoWorkspace(Bridge& bridge, std::uint64_t projectID, std::string_view name);

Result<VideoProjectManifest> readVideoProjectManifest(const fs::path& folder);

// For when an agent has taken that file's name for one of its own: without it nobody finds the project any more. Theirs
// gets another name.
Result<> restoreVideoProjectManifest(const fs::path& folder, const VideoProjectManifest& manifest);

// The folders within each.
extern const std::vector<std::string> videoWorkspaceSubdirs;

// "Pelora Video Projects" in the user's "Movies".
fs::path videoWorkspaceRoot();

// Makes it when it is missing, for this user alone: scripts in it are copies of pages that not everybody may see.
Result<> makeVideoWorkspaceRoot();

// What a project's folder is called when it is made: "my-launch-video-42".
std::string videoProjectSlug(std::string_view name, std::uint64_t projectID);

// A path as agents write it, told from the workspace: "media/a.mov" also for the whole path of that file.
std::string pathInWorkspace(const fs::path& workspace, std::string_view written);

// The file to which a path within the workspace leads. Fails with errors::notFound when there is none, and with
// errors::denied when it lies elsewhere, also behind a link.
Result<fs::path> resolveWorkspaceFile(const fs::path& workspace, std::string_view relative);

// A path within a workspace where this process is about to write. The folder is held open: whatever an agent puts in
// its place meanwhile, no link leads elsewhere. Good as long as this lives, and for no other program.
class WorkspacePath {
 public:
  explicit WorkspacePath(Descriptor folder, const fs::path& name = {});

  const fs::path& path() const { return path_; }
  operator const fs::path&() const { return path_; }

 private:
  Descriptor folder_;
  fs::path path_;
};

// A folder within the workspace, which is made when missing. Fails when there is a link on the way to it.
Result<WorkspacePath> workspaceFolder(const fs::path& workspace, std::string_view relative);

// The same for a file in such a folder.
Result<WorkspacePath> workspaceOutputPath(const fs::path& workspace, std::string_view relative);

// The `projectId` of a page's query; 0 when it is missing or wrong, which has been answered then.
std::uint32_t videoProjectOf(const http::Request& request, http::ResponseWriter& reply);

}  // namespace pelora::studio
