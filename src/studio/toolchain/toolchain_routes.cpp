#include "studio/toolchain/toolchain_routes.h"

#include <algorithm>

#include "base/keyed_turns.h"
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

struct VideoToolListItem {
  std::string key, name, version;
  bool required = false;
  std::string_view source = {};  // empty: it isn't installed
  std::string resolvedVersion = {}, installedVersion = {}, license = {}, licenseURL = {};
  std::int64_t sizeBytes = 0;
  bool available = false;
  std::string providedBy = {};

  void members(auto&& json) {
    bool installed = !source.empty();
    json("key", key);
    json("name", name);
    json("version", version);
    json("required", required);
    json("installed", installed);
    json("source", source, json::OmitEmpty);
    json("resolvedVersion", resolvedVersion, json::OmitEmpty);
    json("installedVersion", installedVersion, json::OmitEmpty);
    json("license", license, json::OmitEmpty);
    json("licenseURL", licenseURL, json::OmitEmpty);
    json("sizeBytes", sizeBytes, json::OmitEmpty);
    json("available", available);
    json("providedBy", providedBy, json::OmitEmpty);
  }
};

struct VideoToolsReply {
  std::vector<VideoToolListItem> tools;
  std::vector<VideoEnvListItem> environments;
  std::string_view platform = videoToolsPlatformKey();
  std::string manifestError = {};

  void members(auto&& json) {
    json("tools", tools);
    json("environments", environments);
    json("platform", platform);
    json("manifestError", manifestError, json::OmitEmpty);
  }
};

// Null when there is none for this machine.
template <class Entry>
auto platformOf(const Entry& entry) {
  auto found = entry.platforms.find(std::string(videoToolsPlatformKey()));
  return found == entry.platforms.end() ? nullptr : &found->second;
}

VideoToolListItem itemOf(const VideoToolsManifestTool& tool) {
  const auto* platform = platformOf(tool);
  return {.key = tool.key,
          .name = tool.name,
          .version = tool.version,
          .required = tool.required,
          .license = tool.license,
          .licenseURL = tool.licenseURL,
          .sizeBytes = platform ? platform->sizeBytes : 0,
          .available = platform != nullptr,
          .providedBy = tool.providedBy};
}

VideoToolListItem itemOf(const VideoToolCatalogEntry& tool) {
  return {.key = std::string(tool.key),
          .name = std::string(tool.name),
          .version = {},
          .required = tool.required,
          .available = text::isOneOf(videoToolsPlatformKey(), tool.platforms),
          .providedBy = std::string(tool.providedBy)};
}

void fillVideoToolLocalState(const Context& context, const Config& config, VideoToolListItem& item) {
  auto found = resolveVideoTool(config, item.key);
  if (!found) return;
  item.source = found->source;
  if (item.source == "managed") item.installedVersion = readVideoToolReceipt(videoToolsDir(config) / item.key);
  item.resolvedVersion = videoToolVersionLine(context, found->path, 3s).value_or("");
}

void handleVideoToolsList(Request& request, ResponseWriter& reply, Bridge& bridge) {
  auto config = bridge.config();
  VideoToolsReply list;
  if (auto manifest = fetchVideoToolsManifest(request.context, config->videoToolManifestURL)) {
    for (const auto& tool : manifest->tools) list.tools.push_back(itemOf(tool));
    for (const auto& each : manifest->environments) list.environments.push_back(videoEnvListItem(*config, each));
  } else {
    for (const auto& tool : videoTools()) list.tools.push_back(itemOf(tool));
    list.environments = videoEnvInstalledItems(*config);
    list.manifestError = manifest.error().text();
  }
  for (auto& item : list.tools) fillVideoToolLocalState(request.context, *config, item);
  http::writeJSON(reply, 200, list);
}

void handleVideoStudioDoctor(Request& request, ResponseWriter& reply, Bridge& bridge) {
  http::writeJSON(reply, 200, examineVideoSetup(request.context, *bridge.config()));
}

struct InstallRequest {
  std::string key;

  void members(auto&& json) { json("key", key); }
};

using Turn = KeyedTurns<std::string>::Turn;

// Things of a kind that can be installed, and whose turn it is for each of them.
template <class Entry>
class Installs {
 public:
  using Install = std::function<Result<>(const Context& context, const Config& config, const Entry& entry,
                                         const ReportVideoToolProgress& report)>;

  Installs(Bridge& bridge, std::string_view kind, std::vector<Entry> VideoToolsManifest::*entries, Install install)
      : bridge_(bridge), kind_(kind), entries_(entries), install_(std::move(install)) {}

  // Tells how far it has come, as events without a name. The last one is "done" or "error".
  void handle(Request& request, ResponseWriter& reply);

 private:
  std::optional<Entry> find(const Request& request, ResponseWriter& reply, const Config& config) const;
  Result<Turn> takeTurn(const Context& context, const std::string& key);

  Bridge& bridge_;
  const std::string_view kind_;
  std::vector<Entry> VideoToolsManifest::*const entries_;
  const Install install_;

  KeyedTurns<std::string> turns_;
  std::mutex mutex_;
  std::map<std::string, Context> last_;  // of the request whose turn it is or was, by key
};

template <class Entry>
void Installs<Entry>::handle(Request& request, ResponseWriter& reply) {
  auto config = bridge_.config();
  auto entry = find(request, reply, *config);
  if (!entry) return;
  auto turn = takeTurn(request.context, entry->key);
  if (!turn) return http::writeError(reply, 409, fmt::format("an install of {} is already in progress", entry->key));
  if (!reply.canFlush()) return http::writeError(reply, 500, "streaming not supported");

  http::startEventStream(reply);
  auto report = [&](const VideoToolProgress& progress) { (void)http::writeSSE(reply, {}, json::encode(progress)); };
  auto installed = install_(request.context, *config, *entry, report);
  if (!installed) report({.file = entry->key, .phase = "error", .error = installed.error().text()});
}

// None when the request has been answered.
template <class Entry>
std::optional<Entry> Installs<Entry>::find(const Request& request, ResponseWriter& reply, const Config& config) const {
  auto refuse = [&](int status, std::string_view text) {
    http::writeError(reply, status, text);
    return std::nullopt;
  };
  auto wanted = http::readJSON<InstallRequest>(request, 16 << 10);
  if (!wanted) return refuse(400, "bad JSON");
  auto key = text::trimmed(wanted->key);
  if (key.empty()) return refuse(400, "key is required");
  if (videoToolsDir(config).empty()) return refuse(500, "no data directory configured");
  auto manifest = fetchVideoToolsManifest(request.context, config.videoToolManifestURL);
  if (!manifest) return refuse(502, "fetch manifest: " + manifest.error().text());
  const auto& entries = (*manifest).*entries_;
  auto entry = std::find_if(entries.begin(), entries.end(), [&](const auto& each) { return each.key == key; });
  if (entry == entries.end()) return refuse(404, fmt::format("{} not in manifest: {}", kind_, key));
  if (!platformOf(*entry)) return refuse(400, fmt::format("no build of {} for this platform", key));
  return *entry;
}

template <class Entry>
Result<Turn> Installs<Entry>::takeTurn(const Context& context, const std::string& key) {
  std::unique_lock lock(mutex_);
  bool hasLeft = last_[key].ended();  // and its install is about to end
  lock.unlock();
  auto turn = TRY(turns_.take(context.within(hasLeft ? 5s : 0s), key));
  lock.lock();
  last_[key] = context;
  return turn;
}

}  // namespace

void addToolchainRoutes(Room& room, Bridge& bridge,
                        const std::function<void(const Context& context)>& awaitSearchPath) {
  auto answer = [&](std::string path, std::string_view method, http::Handler handler) {
    room.answer(std::move(path), http::from(http::desktopSetupOriginAllowed, http::RefusalForm::text,
                                            http::only(method, std::move(handler))));
  };
  auto answerInstall = [&](std::string path, auto installs) {
    auto handle = [installs](Request& request, ResponseWriter& reply) { installs->handle(request, reply); };
    answer(std::move(path), "POST", http::until(bridge.shutdownRequested(), handle));
  };
  auto look = [&](auto handle) {
    return [&bridge, awaitSearchPath, handle](Request& request, ResponseWriter& reply) {
      if (awaitSearchPath) awaitSearchPath(request.context);
      handle(request, reply, bridge);
    };
  };
  answer("/video-studio/doctor", "GET", look(handleVideoStudioDoctor));
  answer("/video-studio/tools", "GET", look(handleVideoToolsList));

  auto installTool = [](const Context& context, const Config& config, const auto& tool, const auto& report) {
    return installVideoTool(context, videoToolsDir(config), tool, *platformOf(tool), report);
  };
  auto installEnvironment = [](const Context& context, const Config& config, const auto& each, const auto& report) {
    return installVideoEnvironment(context, config, each, *platformOf(each), report);
  };
  answerInstall("/video-studio/tools/install", std::make_shared<Installs<VideoToolsManifestTool>>(
                                                   bridge, "tool", &VideoToolsManifest::tools, installTool));
  answerInstall("/video-studio/environments/install",
                std::make_shared<Installs<VideoToolsEnvironment>>(
                    bridge, "environment", &VideoToolsManifest::environments, installEnvironment));
}

}  // namespace pelora::studio
