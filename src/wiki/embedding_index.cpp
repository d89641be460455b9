#include "wiki/embedding_index.h"

#include "base/text.h"
#include "bridge/daemon_calls.h"
#include "http/replies.h"

namespace pelora::wiki {

namespace {

constexpr auto longestPass = 30min;
constexpr auto longestSearch = 150ms;  // for a query's vector; after that the text alone must do
constexpr auto longestLoading = 30s;   // where the text alone finds nothing: for the model to be loaded, too

using Rows = std::vector<std::int64_t>;

constexpr ErrorKind notInUse{"embeddings not in use"};

struct ModelChoice {
  std::string model;  // "disabled" for none, empty for the first installed one

  void members(auto&& json) { json("model", model); }
};

// By the daemon, which has the same database.
Rows similarByDaemon(Bridge& bridge, const Context& context, const Likeness& wanted) {
  auto limited = context.within(wanted.isAwaited ? longestLoading : 1s);
  auto told = callDaemon(bridge, limited, "/wiki/similar", json::encode(wanted));
  return told ? json::decode<Rows>(told->body).value_or(Rows()) : Rows();
}

}  // namespace

EmbeddingIndex::EmbeddingIndex(Bridge& bridge, EmbeddingServer* server)
    : bridge_(bridge), server_(server), warm_(bridge.context(), "embedding start", [this](const Context& context) {
        auto warm = warmUp(context);
        orLog(context, "local embeddings", warm);
        return warm;
      }) {}

void EmbeddingIndex::refresh() {
  vectors_.dropUnused();
  if (isPassWaiting_.exchange(true)) return;
  auto pass = [this](const Context& context) {
    auto held = passes_.take(context);
    isPassWaiting_ = false;
    if (!held) return;
    auto made = makeVectors(context.within(longestPass));
    if (made || !made.error().is(notInUse)) orLog(context, "local embeddings", made);
  };
  if (auto started = bridge_.tasks().start("embeddings", pass); !started) {
    isPassWaiting_ = false;
    orLog("local embeddings", started);
  }
}

Rows EmbeddingIndex::similar(const Context& context, const Account& account, const Likeness& wanted) {
  if (!server_) return similarByDaemon(bridge_, context, wanted);
  auto model = modelInUse();
  if (!model || text::isBlank(wanted.text)) return {};
  auto limited = context.within(wanted.isAwaited ? longestLoading : longestSearch);
  if (!server_->isWarm(*model)) {
    auto loaded = warm_.renew();
    if (!wanted.isAwaited || !loaded.await(limited) || !server_->isWarm(*model)) return {};
  }
  if (isEmbedding_ && !wanted.isAwaited) return {};  // the server is busy, with one text after the other
  auto address = server_->ensureRunning(limited, *model);
  auto vector = address ? embed(limited, *address, *model, wanted.text) : fail(address.error());
  if (!vector) return {};
  auto rows = vectors_.nearest(bridge_.database(), context, account, server_->editionOf(*model), packVector(*vector),
                               wanted.most, wanted.spaceID);
  return std::move(rows).value_or(Rows());
}

void EmbeddingIndex::handleSimilar(http::Request& request, http::ResponseWriter& reply) {
  auto wanted = http::readJSON<Likeness>(request);
  if (!wanted) return http::writeError(reply, 400, "bad JSON: " + wanted.error().text());
  auto account = accountOfCaller(request, bridge_);
  http::writeJSON(reply, 200, server_ ? similar(request.context, account, *wanted) : Rows());
}

void EmbeddingIndex::tellModel(http::Request&, http::ResponseWriter& reply) {
  http::writeJSON(reply, 200, ModelChoice{bridge_.config()->embeddingModel});
}

void EmbeddingIndex::chooseModel(http::Request& request, http::ResponseWriter& reply) {
  auto choice = http::readJSON<ModelChoice>(request);
  if (!choice) return http::writeError(reply, 400, "invalid JSON: " + choice.error().text());
  choice->model = text::trim(choice->model);
  bool isInstalled = server_ && text::isOneOf(choice->model, server_->installedModels());
  if (!isInstalled && !text::isOneOf(choice->model, {"", "disabled"})) {
    return http::writeError(reply, 400, "model not installed: " + choice->model);
  }
  auto saved = bridge_.configuration().update([&](Config& config) { config.embeddingModel = choice->model; });
  if (!saved) return http::writeError(reply, 500, "save config: " + saved.error().text());
  if (server_) server_->stop();
  refresh();
  http::writeJSON(reply, 200, *choice);
}

Result<std::string> EmbeddingIndex::modelInUse() {
  auto config = bridge_.config();
  const auto& configured = config->embeddingModel;
  if (!server_ || config->localModelsDisabled || configured == "disabled") {
    return fail(notInUse, "local embeddings are disabled");
  }
  if (!configured.empty()) return configured;
  for (const auto& model : server_->installedModels()) {
    if (isForEmbeddings(model)) return model;
  }
  return fail(notInUse, "no embedding model is installed");
}

Result<> EmbeddingIndex::makeVectors(const Context& context) {
  auto model = TRY(modelInUse());
  isEmbedding_ = true;
  std::shared_ptr<void> end(nullptr, [this](void*) { isEmbedding_ = false; });
  return vectors_.refresh(bridge_.database(), context, accountOf(*bridge_.config()), *server_, model);
}

Result<bool> EmbeddingIndex::warmUp(const Context& context) {
  auto model = TRY(modelInUse());
  TRY(server_->ensureRunning(context, model));
  TRY(vectors_.load(bridge_.database(), context, server_->editionOf(model)));
  return true;
}

}  // namespace pelora::wiki
