#include "studio/studio.h"

#include "http/origins.h"
#include "http/replies.h"
#include "studio/toolchain/toolchain_routes.h"
#include "studio/workspace/media_routes.h"
#include "studio/workspace/skill_files.h"

namespace pelora::studio {

namespace {

struct WorkspaceRequest {
  std::uint64_t projectID = 0;
  std::string name;

  void members(auto&& json) {
    json("ProjectID", projectID);
    json("Name", name);
  }
};

struct WorkspaceReply {
  bool exists = true;
  std::string path = {}, name = {};
  std::vector<std::string> subdirs = {};
  std::uint64_t freeBytes = 0;

  void members(auto&& json) {
    json("exists", exists);
    if (!exists) return;
    json("path", path);
    json("name", name);
    json("subdirs", subdirs);
    json("freeBytes", freeBytes);
  }
};

struct CreatedReply {
  std::string path;
  bool created = false;
  std::vector<std::string> subdirs;
  std::uint64_t freeBytes = 0;

  void members(auto&& json) {
    json("path", path);
    json("created", created);
    json("subdirs", subdirs);
    json("freeBytes", freeBytes);
  }
};

}  // namespace

Studio::Studio(Bridge& bridge, runtime::Store& store, runtime::Adapters& providers, agents::Broker& broker,
               agents::AdapterTurn& adapterTurn, chat::Answers& answers, chat::Skills& skills)
    : bridge_(bridge),
      store_(store),
      providers_(providers),
      broker_(broker),
      adapterTurn_(adapterTurn),
      answers_(answers),
      skills_(skills),
      workspaces_(bridge) {}

Room Studio::room() {
  Room room;
  room.answer("/video-studio/workspace", http::from(http::desktopSetupOriginAllowed, http::RefusalForm::text,
                                                    http::with(&Studio::handleVideoStudioWorkspace, *this)));
  addMediaRoutes(room, workspaces_);
  addToolchainRoutes(room, bridge_);
  return room;
}

void Studio::handleVideoStudioWorkspace(http::Request& request, http::ResponseWriter& reply) {
  if (request.method == "POST") return createWorkspace(request, reply);
  if (request.method != "GET") return http::writeError(reply, 405, "GET or POST only");
  auto project = videoProjectOf(request, reply);
  if (project == 0) return;
  auto found = workspaces_.findVideoWorkspace(project);
  if (!found) {
    bridge_.logf("[video] workspace lookup for project {} failed: {}", project, found.error().text());
    return http::writeError(reply, 500, "workspace lookup failed");
  }
  if (!*found) return http::writeJSON(reply, 200, WorkspaceReply{.exists = false});
  const auto& [folder, manifest] = **found;
  http::writeJSON(reply, 200,
                  WorkspaceReply{.path = folder,
                                 .name = manifest.name,
                                 .subdirs = manifest.subdirs,
                                 .freeBytes = files::freeDiskBytesAt(folder)});
}

void Studio::createWorkspace(const http::Request& request, http::ResponseWriter& reply) {
  auto wanted = http::readJSON<WorkspaceRequest>(request, 16 << 10);
  if (!wanted) return http::writeError(reply, 400, "bad JSON");
  if (wanted->projectID == 0) return http::writeError(reply, 400, "ProjectID is required");
  auto ensured = workspaces_.ensureVideoWorkspace(wanted->projectID, wanted->name);
  if (!ensured) {
    bridge_.logf("[video] workspace create for project {} failed: {}", wanted->projectID, ensured.error().text());
    return http::writeError(reply, 500, ensured.error().text());
  }
  if (ensured->created) {
    orLog(fmt::format("[video] skill materialization for project {}", wanted->projectID),
          materializeVideoSkills(request.context, skills_, ensured->folder));
  }
  http::writeJSON(reply, 200,
                  CreatedReply{.path = ensured->folder,
                               .created = ensured->created,
                               .subdirs = videoWorkspaceSubdirs,
                               .freeBytes = files::freeDiskBytesAt(ensured->folder)});
}

}  // namespace pelora::studio
