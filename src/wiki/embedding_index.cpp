#include "wiki/embedding_index.h"

#include <algorithm>

#include "base/text.h"
#include "http/replies.h"
#include "wiki/embedding_refresh.h"
#include "wiki/packed_vector.h"

namespace pelora::wiki {

namespace {

constexpr auto longestPass = 30min;
constexpr auto longestSearch = 1s;  // for a query's vector; after that the text alone must do

constexpr ErrorKind notInUse{"embeddings not in use"};

// All vectors are compared: reading them in their order is quick, and an index would cost more than it
// saves for a hundred thousand.
Result<std::vector<std::int64_t>> nearest(Database& database, const Context& context, const Account& account,
                                          const std::string& model, const std::string& vector, std::size_t most,
                                          std::int64_t spaceID) {
  const Query visible = {R"(SELECT row_id FROM documents
                            WHERE service = ?1 AND tenant_id = ?2 AND user_id = ?3 AND archived = 0
                              AND (?4 = 0 OR space_id = ?4))",
                         {account.service, account.tenantID, account.userID, spaceID}};
  std::vector<std::int64_t> rows;
  TRY(database.read(context, visible, into(rows, numberOf(0))));
  std::sort(rows.begin(), rows.end());

  std::vector<std::pair<float, std::int64_t>> found;
  auto next = rows.begin();
  const Query vectors = {"SELECT row_id, vector FROM document_embeddings WHERE model = ? ORDER BY row_id", {model}};
  TRY(database.read(context, vectors, [&](const Row& row) {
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

}  // namespace

void EmbeddingIndex::refresh() {
  {
    std::lock_guard lock(mutex_);
    onceMore_ = refreshing_;
    if (std::exchange(refreshing_, true)) return;
  }
  auto work = [this](const Context& context) { refreshUntilDone(context); };
  startOr(refreshing_, "embeddings", work);
}

std::vector<std::int64_t> EmbeddingIndex::similar(const Context& context, const Account& account,
                                                  const std::string& text, std::size_t most, std::int64_t spaceID) {
  auto model = modelInUse();
  if (!model || text::isBlank(text)) return {};
  if (!server_->isWarm(*model)) return warmUp(*model), std::vector<std::int64_t>();
  auto vector = vectorOf(context, *model, text);
  if (!vector) return {};
  auto rows = nearest(bridge_.database(), context, account, *model, *vector, most, spaceID);
  return std::move(rows).value_or(std::vector<std::int64_t>());
}

void EmbeddingIndex::handleModel(http::Request& request, http::ResponseWriter& reply) {
  if (request.method == "GET") return http::writeJSON(reply, 200, ModelChoice{bridge_.config()->embeddingModel});
  if (request.method != "PUT" && request.method != "POST") return http::writeError(reply, 405, "GET or PUT only");
  auto choice = http::readJSON<ModelChoice>(request);
  if (!choice) return http::writeError(reply, 400, "invalid JSON: " + choice.error().text());
  choice->model = text::trim(choice->model);
  if (!canBeChosen(choice->model)) {
    return http::writeError(reply, 400, "model not installed: " + choice->model);
  }
  auto saved = bridge_.configuration().update([&](Config& config) { config.embeddingModel = choice->model; });
  if (!saved) return http::writeError(reply, 500, "save config: " + saved.error().text());
  if (server_) server_->stop();
  refresh();
  http::writeJSON(reply, 200, *choice);
}

Result<std::string> EmbeddingIndex::modelInUse() {
  auto configured = bridge_.config()->embeddingModel;
  if (!server_ || configured == "disabled") return fail(notInUse, "local embeddings are disabled");
  if (!configured.empty()) return configured;
  for (const auto& model : server_->installedModels()) {
    if (text::lower(model).find("embedding") != model.npos) return model;
  }
  return fail(notInUse, "no embedding model is installed");
}

bool EmbeddingIndex::canBeChosen(const std::string& model) {
  if (model.empty() || model == "disabled") return true;
  auto installed = server_ ? server_->installedModels() : std::vector<std::string>();
  return std::find(installed.begin(), installed.end(), model) != installed.end();
}

Result<> EmbeddingIndex::refreshOnce(const Context& context) {
  auto model = TRY(modelInUse());
  return refreshVectors(bridge_.database(), context, accountOf(*bridge_.config()), *server_, model);
}

// Passes, until nobody has asked for one more.
void EmbeddingIndex::refreshUntilDone(const Context& context) {
  auto oneMore = [&] {
    std::lock_guard lock(mutex_);
    refreshing_ = std::exchange(onceMore_, false) && !context.ended();
    return refreshing_;
  };
  auto refreshed = refreshOnce(context.within(longestPass));
  while (oneMore()) refreshed = refreshOnce(context.within(longestPass));
  if (refreshed || !refreshed.error().is(notInUse)) orLog(context, "local embeddings", refreshed);
}

// Starts the model's server, unless that is under way.
void EmbeddingIndex::warmUp(const std::string& model) {
  {
    std::lock_guard lock(mutex_);
    if (std::exchange(warmingUp_, true)) return;
  }
  auto work = [this, model](const Context& context) {
    orLog(context, "local embeddings", server_->ensureRunning(context, model));
    std::lock_guard lock(mutex_);
    warmingUp_ = false;
  };
  startOr(warmingUp_, "embedding start", work);
}

// Takes back that work is `underWay` when it can't be started.
void EmbeddingIndex::startOr(bool& underWay, const std::string& name, std::function<void(const Context&)> work) {
  auto started = bridge_.tasks().start(name, std::move(work));
  if (started) return;
  orLog("local embeddings", started);
  std::lock_guard lock(mutex_);
  underWay = false;
}

Result<std::string> EmbeddingIndex::vectorOf(const Context& context, const std::string& model,
                                             const std::string& text) {
  auto limited = context.within(longestSearch);
  auto address = TRY(server_->ensureRunning(limited, model));
  auto vector = TRY(embed(limited, address, model, text));
  server_->touch(model);
  return packVector(vector);
}

}  // namespace pelora::wiki
