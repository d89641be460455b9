#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/bridge.h"
#include "http/routes.h"

// How the offline wiki, and the small configuration records beside it, keep up with the cloud.
namespace pelora::wiki {

// What the rooms above have to do with it. They add theirs before the first pass.
struct SyncFollowers {
  // Whether the permission rules may replace those in use.
  std::function<Result<>(std::string_view body)> checkRuleset = [](std::string_view) { return Result<>(); };

  // After each time that all documents have arrived.
  std::vector<std::function<void(const Context& context)>> documentsArrived;
};
SyncFollowers& syncFollowers(Bridge& bridge);

// Each takes over what the service has and tells how much that was. On any failure the last good
// state stays.
Result<std::int64_t> syncDocuments(Bridge& bridge, const Context& context);
Result<std::int64_t> syncSpaces(Bridge& bridge, const Context& context);

// These give the version that is in use afterwards.
Result<std::int64_t> syncSystemPrompt(Bridge& bridge, const Context& context);
Result<std::int64_t> syncPermissionRuleset(Bridge& bridge, const Context& context);
Result<std::int64_t> syncCLITools(Bridge& bridge, const Context& context);

// All of them at once, then every five minutes.
void runSyncLoop(Bridge& bridge, const Context& context);

// POST /sync; also fetches everything when another user signs in.
void registerSyncRoute(http::RouteTable& routes, Bridge& bridge);

}  // namespace pelora::wiki
