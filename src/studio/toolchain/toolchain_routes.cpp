/*
 * Answers the page that sets up the video tools: a check of the machine, a list of tools and
 * environments, and installs that report as event streams. The list joins what the manifest offers
 * with what is found on this machine, and still works when the manifest can't be fetched. An
 * install request passes findWanted, which picks the manifest's entry or answers with an error,
 * then two locks for its key, and only then starts its stream. Tools and environments share this
 * path as templates, told apart by a pointer to the manifest's member.
 */
#include "studio/toolchain/toolchain_routes.h"

#include <algorithm>

#include "base/json_object.h"
#include "base/keyed_locks.h"
#include "http/origins.h"
#include "http/replies.h"
#include "studio/toolchain/doctor.h"
#include "studio/toolchain/python_environments.h"
#include "studio/toolchain/tool_install.h"
#include "studio/toolchain/tool_locator.h"

namespace pelora::studio {

namespace {

using http::Request;
using http::ResponseWriter;

// Null when there is none for this machine.
template <class Entry>
auto platformOf(const Entry& entry) {
  // The pointer leads into `entry`, which has to outlive it.
  auto found = entry.platforms.find(videoToolsPlatformKey());
  return found == entry.platforms.end() ? nullptr : &found->second;
}

// A tool's state on this machine beside what the manifest says of it. Asking for its version runs
// the program, for three seconds at most; if that fails, the tool still counts as installed and
// only "resolvedVersion" is left out. The receipt is read for managed tools alone, since it lies
// in the folder that installing fills.
json::Raw videoToolListItem(const Context& context, const Config& config, const VideoToolsManifestTool& tool) {
  const auto* platform = platformOf(tool);
  auto found = resolveVideoTool(config, tool.key);
  bool isManaged = found && found->source == "managed";
  return {json::encode(json::object(
      "key", tool.key, "name", tool.name, "version", tool.version, "required", tool.required, "installed",
      found.has_value(), "source", found ? found->source : "", json::OmitEmpty, "resolvedVersion",
      found ? videoToolVersionLine(context, found->path, 3s).value_or("") : "", json::OmitEmpty, "installedVersion",
      isManaged ? readVideoToolReceipt(videoToolsDir(config) / tool.key) : "", json::OmitEmpty, "license", tool.license,
      json::OmitEmpty, "licenseURL", tool.licenseURL, json::OmitEmpty, "sizeBytes", platform ? platform->sizeBytes : 0,
      json::OmitEmpty, "available", platform != nullptr, "providedBy", tool.providedBy, json::OmitEmpty))};
}

void handleVideoToolsList(Request& request, ResponseWriter& reply, Bridge& bridge) {
  auto config = bridge.config();
  std::vector<json::Raw> tools, environments;
  const auto manifest = fetchVideoToolsManifest(request.context, config->videoToolManifestURL);
  for (const auto& tool : manifest ? manifest->tools : videoTools()) {
    tools.push_back(videoToolListItem(request.context, *config, tool));
  }
  // Without a manifest the environments already installed are still listed; the loop below then
  // has nothing to go through.
  if (!manifest) environments = videoEnvInstalledItems(*config);
  for (const auto& each : manifest ? manifest->environments : std::vector<VideoToolsEnvironment>()) {
    environments.push_back(videoEnvListItem(*config, each));
  }
  // The status is 200 even when the manifest couldn't be fetched: the page gets the local
  // findings, and the reason in "manifestError".
  http::writeJSON(reply, 200,
                  json::object("tools", tools, "environments", environments, "platform", videoToolsPlatformKey(),
                               "manifestError", manifest ? "" : manifest.error().text(), json::OmitEmpty));
}

struct InstallRequest {
  std::string key;

  void members(auto&& json) { json("key", key); }
};

// What a request wants installed. None when the request has been answered.
template <class Entry>
std::optional<Entry> findWanted(const Request& request, ResponseWriter& reply, const Config& config,
                                std::string_view kind, std::vector<Entry> VideoToolsManifest::*entries) {
  auto refuse = [&](int status, std::string_view text) {
    http::writeError(reply, status, text);
    return std::nullopt;
  };
  auto wanted = http::readJSON<InstallRequest>(request, 16 << 10);
  if (!wanted) return refuse(400, "bad JSON");
  auto key = text::trimmed(wanted->key);
  if (key.empty()) return refuse(400, "key is required");
  if (videoToolsDir(config).empty()) return refuse(500, "no data directory configured");
  // Fetched last, after the checks that need no network. It is fetched anew for each install, so
  // the entry is the one that the service publishes now.
  auto manifest = fetchVideoToolsManifest(request.context, config.videoToolManifestURL);
  if (!manifest) return refuse(502, "fetch manifest: " + manifest.error().text());
  const auto& known = (*manifest).*entries;
  auto entry = std::find_if(known.begin(), known.end(), [&](const auto& each) { return each.key == key; });
  if (entry == known.end()) return refuse(404, fmt::format("{} not in manifest: {}", kind, key));
  if (!platformOf(*entry)) return refuse(400, fmt::format("no build of {} for this platform", key));
  // A copy, as the manifest ends with this function.
  return *entry;
}

// Installs what a request wants, and tells how far it has come by events without a name. The last one is "done" or
// "error".
template <class Entry>
http::Handler installing(Bridge& bridge, std::string_view kind, std::vector<Entry> VideoToolsManifest::*entries,
                         auto install) {
  // Both are shared by the requests to this handler. `watched` is given up once the page leaves,
  // `running` only when the handler returns. If a page installing "ffmpeg" is loaded anew, its
  // second request gets `watched` when the first one's leaving is noticed, then waits on `running`
  // until the first install has ended. Each call of this function makes its own pair, so a tool
  // and an environment of the same key don't hold each other up.
  auto watched = std::make_shared<KeyedLocks<std::string>>(), running = std::make_shared<KeyedLocks<std::string>>();
  return [=, &bridge](Request& request, ResponseWriter& reply) {
    auto config = bridge.config();
    auto entry = findWanted(request, reply, *config, kind, entries);
    if (!entry) return;
    // Refused while a page watches another install of it. One whose page has left is about to end, and is waited for:
    // a page that is loaded anew asks before the server has noticed that it had left.
    auto watching = watched->take(request.context.within(1s), entry->key);
    auto held = watching ? running->take(request.context, entry->key) : fail(watching.error());
    if (!held) return http::writeError(reply, 409, fmt::format("an install of {} is already in progress", entry->key));

    // From here on a failure can only be told as an event, so whatever needs a status of its own
    // has to be answered before.
    http::startEventStream(reply);
    auto onLeaving = request.context.onCancel([&] { watching->reset(); });
    auto report = [&](const VideoToolProgress& progress) { (void)http::writeSSE(reply, {}, json::encode(progress)); };
    // The platform isn't null: findWanted has refused entries without one.
    auto installed = install(request.context, *config, *entry, *platformOf(*entry), report);
    if (!installed) report({.file = entry->key, .phase = "error", .error = installed.error().text()});
  };
}

}  // namespace

void addToolchainRoutes(Room& room, Bridge& bridge,
                        const std::function<void(const Context& context)>& awaitSearchPath) {
  const http::Askers pages{http::desktopSetupOriginAllowed};
  auto onceSearchPathIsKnown = [&](auto handle) {
    // `awaitSearchPath` is copied, since the handler outlives the parameter, while the bridge is
    // kept by reference and has to outlive the room's handlers.
    return [&bridge, awaitSearchPath, handle](Request& request, ResponseWriter& reply) {
      if (awaitSearchPath) awaitSearchPath(request.context);
      handle(request, reply, bridge);
    };
  };
  room.answer("GET", "/video-studio/doctor", onceSearchPathIsKnown(handleVideoStudioDoctor), pages);
  room.answer("GET", "/video-studio/tools", onceSearchPathIsKnown(handleVideoToolsList), pages);

  auto answerInstall = [&](std::string path, http::Handler install) {
    room.answer("POST", std::move(path), http::until(bridge.shutdownRequested(), std::move(install)), pages);
  };
  answerInstall("/video-studio/tools/install",
                installing(bridge, "tool", &VideoToolsManifest::tools, installVideoTool));
  answerInstall("/video-studio/environments/install",
                installing(bridge, "environment", &VideoToolsManifest::environments, installVideoEnvironment));
}

}  // namespace pelora::studio
