/*
 * Answers the pages' requests about video projects: finding or creating a project's workspace
 * folder, running a chat turn of an agent in it, attaching to a turn, and stopping one. A chat
 * needs a workspace that exists already. Its turn is registered as a generation under the account
 * and the conversation, and attaching finds it again by that pair. Studio::room() binds the
 * handlers to their routes and has the media and toolchain routes added to the same room.
 */
#include "studio/studio.h"

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "base/json_object.h"
#include "bridge/generations.h"
#include "chat/chat_streams.h"
#include "http/origins.h"
#include "http/replies.h"
#include "studio/toolchain/toolchain_routes.h"
#include "studio/video_turn.h"
#include "studio/workspace/media_routes.h"
#include "studio/workspace/skill_files.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

// The members are named differently here than in the chat request, "ProjectID" against
// "projectId", so a page has to spell them by route.
struct WorkspaceRequest {
  std::uint64_t projectID = 0;
  std::string name;

  void members(auto&& json) {
    json("ProjectID", projectID);
    json("Name", name);
  }
};

struct VideoStudioChatRequest {
  std::uint64_t projectID = 0, conversationID = 0;
  std::string message, cli, model, reasoningEffort;

  void members(auto&& json) {
    json("projectId", projectID);
    json("conversationId", conversationID);
    json("message", message);
    json("cli", cli);
    json("model", model);
    json("reasoningEffort", reasoningEffort);
  }
};

// Expects a CLI name that has been normalized already. The first test that fails gives the text of
// the 400 reply. An ID of 0 counts as missing, since that is what the member holds when the JSON
// leaves it out.
Result<> check(const VideoStudioChatRequest& request) {
  if (request.projectID == 0) return fail("projectId is required");
  if (request.conversationID == 0) return fail("conversationId is required");
  if (text::isBlank(request.message)) return fail("message is required");
  return agents::checkSupportedCLI(request.cli);
}

void handleVideoStudioWorkspace(http::Request& request, http::ResponseWriter& reply, Studio& studio) {
  auto project = videoProjectOf(request, reply);
  // Nothing is written here for 0: videoProjectOf() was given the reply for that case.
  if (project == 0) return;
  auto found = findVideoWorkspace(studio.bridge, project);
  if (!found) {
    studio.bridge.logf("[video] workspace lookup for project {} failed: {}", project, found.error().text());
    return http::writeError(reply, 500, "workspace lookup failed");
  }
  // The result has two layers. A failed lookup was answered with 500 above; a project that has no
  // workspace yet is an ordinary answer with "exists" false.
  if (!*found) return http::writeJSON(reply, 200, json::object("exists", false));
  const auto& [folder, manifest] = **found;
  http::writeJSON(reply, 200,
                  json::object("exists", true, "path", folder.string(), "name", manifest.name, "subdirs",
                               manifest.subdirs, "freeBytes", files::freeDiskBytesAt(folder)));
}

void createWorkspace(http::Request& request, http::ResponseWriter& reply, Studio& studio) {
  auto wanted = http::readJSON<WorkspaceRequest>(request, 16 << 10);
  if (!wanted) return http::writeError(reply, 400, "bad JSON");
  if (wanted->projectID == 0) return http::writeError(reply, 400, "ProjectID is required");
  auto ensured = ensureVideoWorkspace(studio.bridge, wanted->projectID, wanted->name);
  if (!ensured) {
    studio.bridge.logf("[video] workspace create for project {} failed: {}", wanted->projectID, ensured.error().text());
    return http::writeError(reply, 500, ensured.error().text());
  }
  // The skills are written just when the folder is new, so a repeated request leaves an existing
  // workspace's files alone. If writing them fails, that is logged and the request still succeeds,
  // because the workspace itself is there.
  if (ensured->created) {
    orLog(fmt::format("[video] skill materialization for project {}", wanted->projectID),
          materializeVideoSkills(request.context, studio.skills, ensured->folder));
  }
  http::writeJSON(reply, 200,
                  json::object("path", ensured->folder.string(), "created", ensured->created, "subdirs",
                               videoWorkspaceSubdirs, "freeBytes", files::freeDiskBytesAt(ensured->folder)));
}

void handleVideoStudioChat(http::Request& request, http::ResponseWriter& reply, Studio& studio) {
  auto& bridge = studio.bridge;
  auto wanted = http::readJSON<VideoStudioChatRequest>(request, 1 << 20);
  if (!wanted) return http::writeError(reply, 400, "bad JSON: " + wanted.error().text());
  // Has to come before check(), which tests the name, and before the generation and the turn,
  // which both use it.
  wanted->cli = agents::normalizeCLI(wanted->cli);
  if (auto checked = check(*wanted); !checked) return http::writeError(reply, 400, checked.error().text());
  // The generation's account and the turn's session both come from this one reading, so they can't
  // belong to different people.
  auto session = sessionOf(*bridge.config());  // somebody else may sign in meanwhile
  auto workspace = findVideoWorkspaceFor(reply, bridge, wanted->projectID, "chat");
  // The reply was handed to findVideoWorkspaceFor(), so nothing more is written here.
  if (!workspace) return;

  const auto id = std::to_string(wanted->conversationID);
  // A child of the bridge's context and not of the request's, so the turn isn't tied to the page's
  // connection. The generation's callback cancels this child alone, not the bridge.
  auto context = bridge.context().child();
  auto generation =
      bridge.generations().add(session.account, id, "video:" + wanted->cli, [context] { context.cancel(); });
  // The session is moved into the turn last, after its account has been used for the generation.
  const VideoAgentTurn turn{.studio = studio,
                            .context = context,
                            .generation = generation,
                            .workspace = std::move(*workspace),
                            .projectID = wanted->projectID,
                            .conversationID = wanted->conversationID,
                            .cli = wanted->cli,
                            .model = agents::normalizeSubscriptionCLIModel(wanted->cli, wanted->model),
                            .reasoningEffort = agents::effortToName(wanted->reasoningEffort),
                            .input = text::trimmed(wanted->message),
                            .session = std::move(session)};
  // Headers go out ahead of the body, so both are set before runAndRelay() gets the reply.
  reply.headers().set("X-Pelora-Conversation-Id", id);
  reply.headers().set("X-Pelora-Bridge-Owns-Persistence", "1");
  // The turn is captured by copy, so the run doesn't depend on this handler's local variable. The
  // request's own context is passed separately, for the relaying.
  chat::runAndRelay(
      bridge, request.context, *generation, [turn] { runVideoStudioChat(turn); }, reply);
}

void handleVideoStudioAttach(http::Request& request, http::ResponseWriter& reply, Studio& studio) {
  auto& bridge = studio.bridge;
  auto id = text::trimmed(request.parameter("conversationId"));
  // The ID has to be spelled as the chat handler made it, in plain decimal digits; trimming turns
  // " 42 " into "42". The account is the one signed in now, so after a change of account this no
  // longer asks for the earlier one's turn.
  auto generation = bridge.generations().get(accountOf(*bridge.config()), id);
  // Pending requests are looked up by a function and not passed as a value, so the broker is asked
  // when attach() calls it.
  chat::attach(request.context, generation, reply, [&] { return studio.broker.pendingFor(id); });
}

}  // namespace

Room Studio::room(const std::function<void(const Context& context)>& awaitSearchPath) {
  Room room;
  const http::Askers pages{http::desktopSetupOriginAllowed};
  // For the two handlers that relay a turn and may stay open for long: they are tied to the
  // bridge's shutdown request. The others here answer without such a tie.
  auto whileItRuns = [&](auto handle) { return http::until(bridge.shutdownRequested(), http::with(handle, *this)); };
  room.answer("GET", "/video-studio/workspace", http::with(handleVideoStudioWorkspace, *this), pages);
  room.answer("POST", "/video-studio/workspace", http::with(createWorkspace, *this), pages);
  room.answer("POST", "/video-studio/chat", whileItRuns(handleVideoStudioChat), pages);
  room.answer("GET", "/video-studio/attach", whileItRuns(handleVideoStudioAttach), pages);
  room.answer("POST", "/video-studio/stop", http::with(chat::handleChatStop, bridge), pages);
  addMediaRoutes(room, bridge);
  addToolchainRoutes(room, bridge, awaitSearchPath);
  return room;
}

}  // namespace pelora::studio
