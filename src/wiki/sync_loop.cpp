#include "bridge/routes.h"
#include "http/replies.h"
#include "wiki/embedding_index.h"
#include "wiki/sync.h"

namespace pelora::wiki {

namespace {

struct Outcome {
  std::int64_t count = 0;
  std::string error;

  Outcome(const Result<std::int64_t>& result) {
    if (result) count = *result;
    if (!result) error = result.error().text();
  }
  void members(auto&& json) {
    json("count", count);
    json("error", error);
  }
};

struct SyncReply {
  Outcome documents, spaces;

  void members(auto&& json) {
    json("documents", documents);
    json("spaces", spaces);
  }
};

void pass(Bridge& bridge, const Context& context) {
  auto logged = [&](std::string_view what, const Result<std::int64_t>& result) {
    if (!result && !context.ended()) bridge.logf("sync {}: {}", what, result.error().text());
    return result.has_value();
  };
  if (logged("documents", syncDocuments(bridge, context))) {
    for (const auto& follow : syncFollowers(bridge).documentsArrived) follow(context);
    scheduleLocalEmbeddingRefresh(bridge);
  }
  logged("spaces", syncSpaces(bridge, context));
  logged("system prompt", syncSystemPrompt(bridge, context));
  logged("permission ruleset", syncPermissionRuleset(bridge, context));
  logged("cli tools", syncCLITools(bridge, context));
}

void handleSync(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  reply.headers().set("Access-Control-Allow-Origin", "*");
  if (request.method != "POST") return http::writeText(reply, 405, "method not allowed");
  // Under the bridge's context: the desktop shell hangs up after 3 s, and the pass should go on.
  SyncReply outcome{.documents = syncDocuments(bridge, bridge.context()), .spaces = {0}};
  if (outcome.documents.error.empty()) scheduleLocalEmbeddingRefresh(bridge);
  outcome.spaces = syncSpaces(bridge, bridge.context());
  bool whole = outcome.documents.error.empty() && outcome.spaces.error.empty();
  http::writeJSON(reply, whole ? 200 : 206, outcome);
}

}  // namespace

SyncFollowers& syncFollowers(Bridge& bridge) {
  return bridge.component<SyncFollowers>([] { return std::make_unique<SyncFollowers>(); });
}

void runSyncLoop(Bridge& bridge, const Context& context) {
  do {
    if (bridge.config()->signedIn()) pass(bridge, context);
  } while (context.sleep(300s));
}

void registerSyncRoute(http::RouteTable& routes, Bridge& bridge) {
  routes.add("/sync", [&bridge](auto& request, auto& reply) { handleSync(request, reply, bridge); });
  followers(bridge).signIn.push_back([&bridge](const Context& context, bool newScope) {
    if (newScope) pass(bridge, context);
  });
}

}  // namespace pelora::wiki
