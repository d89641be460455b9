#include "wiki/wiki.h"

#include "http/replies.h"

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

void handleSync(http::Request& request, http::ResponseWriter& reply, Wiki& wiki) {
  reply.headers().set("Access-Control-Allow-Origin", "*");
  if (request.method != "POST") return http::writeText(reply, 405, "method not allowed");
  auto& bridge = wiki.bridge();
  // Under the bridge's context: the desktop shell hangs up after 3 s, and the pass should go on.
  SyncReply outcome{.documents = syncDocuments(bridge, bridge.context()), .spaces = {0}};
  if (outcome.documents.error.empty()) wiki.embeddings().refresh();
  outcome.spaces = syncSpaces(bridge, bridge.context());
  bool whole = outcome.documents.error.empty() && outcome.spaces.error.empty();
  http::writeJSON(reply, whole ? 200 : 206, outcome);
}

}  // namespace

Room Wiki::room() {
  Room room;
  room.answer("/sync", http::with(handleSync, *this));
  room.answer("/local-models/embedding", http::with(&EmbeddingIndex::handleModel, embeddings_));
  room.run("wiki sync", [this](const Context& context) {
    do {
      if (bridge_.config()->signedIn()) sync(context);
    } while (context.sleep(300s));
  });
  return room;
}

void Wiki::sync(const Context& context) {
  auto logged = [&](std::string_view what, const Result<std::int64_t>& result) {
    if (!result && !context.ended()) bridge_.logf("sync {}: {}", what, result.error().text());
    return result.has_value();
  };
  if (logged("documents", syncDocuments(bridge_, context))) embeddings_.refresh();
  logged("spaces", syncSpaces(bridge_, context));
  logged("system prompt", syncSystemPrompt(bridge_, context));
  logged("permission ruleset", syncPermissionRuleset(bridge_, context, checkRuleset_));
  logged("cli tools", syncCLITools(bridge_, context));
}

}  // namespace pelora::wiki
