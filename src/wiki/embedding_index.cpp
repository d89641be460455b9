#include "wiki/embedding_index.h"

#include <algorithm>

#include "base/text.h"
#include "http/replies.h"
#include "wiki/document_cache.h"
#include "wiki/embedding_refresh.h"
#include "wiki/packed_vector.h"

namespace pelora::wiki {

namespace {

constexpr auto longestPass = 30min;
constexpr auto longestSearch = 1s;  // for a query's vector; after that the text alone must do

constexpr ErrorKind notInUse{"embeddings not in use"};

struct Embeddings {
  std::unique_ptr<EmbeddingServer> server;  // none where only the text is searched

  std::mutex mutex;
  bool refreshing = false, onceMore = false, warmingUp = false;
};

Embeddings& embeddings(Bridge& bridge) {
  return bridge.component<Embeddings>([] { return std::make_unique<Embeddings>(); });
}

Result<std::string> modelInUse(Bridge& bridge) {
  auto& server = embeddings(bridge).server;
  auto configured = bridge.config()->embeddingModel;
  if (!server || configured == "disabled") return fail(notInUse, "local embeddings are disabled");
  if (!configured.empty()) return configured;
  for (const auto& model : server->installedModels()) {
    if (text::lower(model).find("embedding") != model.npos) return model;
  }
  return fail(notInUse, "no embedding model is installed");
}

Result<> refreshOnce(Bridge& bridge, const Context& context) {
  auto model = TRY(modelInUse(bridge));
  return refreshVectors(bridge.database(), context, accountOf(*bridge.config()), *embeddings(bridge).server, model);
}

// Passes, until nobody has asked for one more.
void refresh(Bridge& bridge, const Context& context) {
  auto& own = embeddings(bridge);
  auto oneMore = [&] {
    std::lock_guard lock(own.mutex);
    own.refreshing = std::exchange(own.onceMore, false) && !context.ended();
    return own.refreshing;
  };
  auto refreshed = refreshOnce(bridge, context.within(longestPass));
  while (oneMore()) refreshed = refreshOnce(bridge, context.within(longestPass));
  if (refreshed || refreshed.error().is(notInUse) || context.ended()) return;
  bridge.logf("local embeddings: {}", refreshed.error().text());
}

// Starts the model's server, unless that is under way.
void warmUp(Bridge& bridge, const std::string& model) {
  auto& own = embeddings(bridge);
  {
    std::lock_guard lock(own.mutex);
    if (std::exchange(own.warmingUp, true)) return;
  }
  bridge.tasks().start("embedding start", [&bridge, &own, model](const Context& context) {
    auto started = own.server->ensureRunning(context, model);
    if (!started && !context.ended()) bridge.logf("local embeddings: {}", started.error().text());
    std::lock_guard lock(own.mutex);
    own.warmingUp = false;
  });
}

Result<std::string> vectorOf(EmbeddingServer& server, const Context& context, const std::string& model,
                             const std::string& text) {
  auto limited = context.within(longestSearch);
  auto address = TRY(server.ensureRunning(limited, model));
  auto vector = TRY(embed(limited, address, model, text));
  server.touch(model);
  return packVector(vector);
}

// All vectors are compared: reading them in their order is quick, and an index would cost more than it
// saves for a hundred thousand.
Result<std::vector<std::int64_t>> nearest(Bridge& bridge, const Context& context, const std::string& model,
                                          const std::string& vector, std::size_t most, std::int64_t spaceID) {
  auto account = accountOf(*bridge.config());
  const Query visible = {R"(SELECT row_id FROM documents
                            WHERE tenant_id = ?1 AND user_id = ?2 AND archived = 0 AND (?3 = 0 OR space_id = ?3))",
                         {account.tenantID, account.userID, spaceID}};
  std::vector<std::int64_t> rows;
  TRY(bridge.database().read(context, visible, into(rows, numberOf(0))));
  std::sort(rows.begin(), rows.end());

  std::vector<std::pair<float, std::int64_t>> found;
  auto next = rows.begin();
  const Query vectors = {"SELECT row_id, vector FROM document_embeddings WHERE model = ? ORDER BY row_id", {model}};
  TRY(bridge.database().read(context, vectors, [&](const Row& row) {
    while (next != rows.end() && *next < row.number(0)) ++next;
    if (next != rows.end() && *next == row.number(0)) found.emplace_back(similarity(vector, row.view(1)), *next);
    return next != rows.end();
  }));
  auto end = found.begin() + std::ptrdiff_t(std::min(most, found.size()));
  std::partial_sort(found.begin(), end, found.end(), std::greater<>());
  rows.clear();
  std::transform(found.begin(), end, std::back_inserter(rows), [](auto& each) { return each.second; });
  return rows;
}

struct ModelChoice {
  std::string model;  // "disabled" for none, empty for the first installed one

  void members(auto&& json) { json("model", model); }
};

bool canBeChosen(Bridge& bridge, const std::string& model) {
  if (model.empty() || model == "disabled") return true;
  auto& server = embeddings(bridge).server;
  auto installed = server ? server->installedModels() : std::vector<std::string>();
  return std::find(installed.begin(), installed.end(), model) != installed.end();
}

void handleEmbeddingModel(http::Request& request, http::ResponseWriter& reply, Bridge& bridge) {
  if (request.method == "GET") return http::writeJSON(reply, 200, ModelChoice{bridge.config()->embeddingModel});
  if (request.method != "PUT" && request.method != "POST") return http::writeError(reply, 405, "GET or PUT only");
  auto choice = http::readJSON<ModelChoice>(request);
  if (!choice) return http::writeError(reply, 400, "invalid JSON: " + choice.error().text());
  choice->model = text::trim(choice->model);
  if (!canBeChosen(bridge, choice->model)) {
    return http::writeError(reply, 400, "model not installed: " + choice->model);
  }
  auto saved = bridge.configuration().update([&](Config& config) { config.embeddingModel = choice->model; });
  if (!saved) return http::writeError(reply, 500, "save config: " + saved.error().text());
  if (auto& server = embeddings(bridge).server) server->stop();
  scheduleLocalEmbeddingRefresh(bridge);
  http::writeJSON(reply, 200, *choice);
}

}  // namespace

void useEmbeddingServer(Bridge& bridge, std::unique_ptr<EmbeddingServer> server) {
  embeddings(bridge).server = std::move(server);
}

void scheduleLocalEmbeddingRefresh(Bridge& bridge) {
  auto& own = embeddings(bridge);
  {
    std::lock_guard lock(own.mutex);
    own.onceMore = own.refreshing;
    if (std::exchange(own.refreshing, true)) return;
  }
  bridge.tasks().start("embeddings", [&bridge](const Context& context) { refresh(bridge, context); });
}

std::vector<std::int64_t> similarDocuments(Bridge& bridge, const Context& context, const std::string& text,
                                           std::size_t most, std::int64_t spaceID) {
  auto model = modelInUse(bridge);
  if (!model || text::isBlank(text)) return {};
  auto& server = *embeddings(bridge).server;
  if (!server.isWarm(*model)) return warmUp(bridge, *model), std::vector<std::int64_t>();
  auto vector = vectorOf(server, context, *model, text);
  if (!vector) return {};
  return nearest(bridge, context, *model, *vector, most, spaceID).value_or(std::vector<std::int64_t>());
}

void registerEmbeddingRoutes(http::RouteTable& routes, Bridge& bridge) {
  routes.add("/local-models/embedding", [&bridge](http::Request& request, http::ResponseWriter& reply) {
    handleEmbeddingModel(request, reply, bridge);
  });
}

}  // namespace pelora::wiki
