#include "models/models.h"

#include <algorithm>
#include <fstream>

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::models {

namespace {

constexpr auto computingLibrary = "ggml";
constexpr auto warmTime = 180s;

const ServerKind llama = {
    .program = llamaServer,
    .modelOption = "-m",
    .probePath = "/health",
    .needs200 = true,  // it answers before it has loaded the model
    .keyVariable = "LLAMA_API_KEY",
    // Any web page could use the model otherwise. And answers that are given side by side would share the context: both
    // break off when it is full. What it keeps of earlier conversations would take 8 GB after an evening, whatever the
    // computer has: here an eighth of the memory, in MiB.
    .environment = {{"LLAMA_ARG_CORS_ORIGINS", "localhost"},
                    {"LLAMA_ARG_N_PARALLEL", "1"},
                    {"LLAMA_ARG_CACHE_RAM", std::to_string(totalMemoryBytes() >> 23)}},
    .plainLines = computingLibrary,
    .logPrefix = "[local-llm]",
    .notFound = "locate binary",
    .notReady = "llama-server failed to become healthy",
};

// It works for hours where there are many documents, and nobody waits for that.
const ServerKind patientLlama = [] {
  auto kind = llama;
  kind.niceness = 19;
  return kind;
}();

const ServerKind whisper = {
    .program = whisperServer,
    .modelOption = "--model",
    .probePath = "/",
    .needs200 = false,
    .pathOption = "--request-path",
    .plainLines = computingLibrary,
    .logPrefix = "[whisper]",
    .notFound = "locate whisper-server",
    .notReady = "whisper-server failed to become ready",
};

// Distinguishes models of the same name and size. Their times don't: copies of a file have their own.
std::string endOf(const std::string& model) {
  std::string weights(1 << 16, '\0');
  std::ifstream file(model, std::ios::binary);
  file.seekg(-std::streamoff(weights.size()), std::ios::end);
  file.read(weights.data(), std::streamsize(weights.size()));
  return toHex(sha256(weights)).substr(0, 16);
}

}  // namespace

Models::Models(Bridge& bridge)
    : bridge_(bridge),
      chats_(llama, bridge.shutdownRequested()),
      embeddings_(patientLlama, bridge.shutdownRequested()),
      speech_(whisper, bridge.shutdownRequested()) {}

ServerPlan Models::llamaPlan(const Installed& model, bool embeds) const {
  auto config = bridge_.config();
  ServerPlan plan{.modelID = model.id, .modelPath = model.modelPath, .engine = resolvedEngine(*config)};
  auto add = [&](const std::vector<std::string>& options) {
    plan.options.insert(plan.options.end(), options.begin(), options.end());
  };
  // Each token takes some 100 KB of memory, and texts that are embedded have hardly more than these.
  constexpr int embedded = 2048;
  plan.contextSize = chooseContextSize(model.sizeBytes, embeds ? embedded : config->localModelCtxSize);
  add({"--no-webui", "--ctx-size", std::to_string(plan.contextSize)});
  embeds ? add({"--embedding", "--pooling", "last"}) : add({"--jinja"});
  if (plan.engine != "cpu") add({"-ngl", "99", "-fa", "on"});
  if (!model.mmprojPath.empty()) add({"--mmproj", model.mmprojPath});
  if (auto trained = trainedContextSize(model.modelPath)) plan.contextSize = std::min(plan.contextSize, trained);
  return plan;
}

// A change of the settings stops servers that are starting: those who wait get one with the new settings.
Result<Endpoint> Models::startLlama(const Context& context, ModelServers& servers, const Installed& model) {
  const bool embeds = &servers == &embeddings_;
  auto server = servers.ensureRunning(context, llamaPlan(model, embeds));
  bool again = !server && server.error().is(startStopped) && !bridge_.config()->localModelsDisabled;
  return again ? servers.ensureRunning(context, llamaPlan(model, embeds)) : server;
}

Result<Endpoint> Models::chatServer(const Context& context, const Installed& model) {
  chats_.stopUnused(model.id);
  return startLlama(context, chats_, model);
}

Result<Endpoint> Models::speechServer(const Context& context, const Installed& model) {
  return speech_.ensureRunning(
      context, {.modelID = model.id, .modelPath = model.modelPath, .engine = std::string(probedEngine)});
}

Result<wiki::EmbeddingServer::Address> Models::ensureRunning(const Context& context, const std::string& model) {
  auto installed = TRY(findInstalledModel(*bridge_.config(), model));
  auto server = TRY(startLlama(context, embeddings_, installed));
  return Address{std::move(server.baseURL), std::move(server.key), std::move(server.use)};
}

std::string Models::editionOf(const std::string& model) {
  auto found = findInstalledModel(*bridge_.config(), model);
  return found ? fmt::format("{} {} {}", model, found->sizeBytes, endOf(found->modelPath)) : model;
}

std::vector<std::string> Models::installedModels() {
  std::vector<std::string> models;
  for (const auto& model : listInstalled(*bridge_.config()).value_or(std::vector<Installed>())) {
    if (!model.isSpeech()) models.push_back(model.id);
  }
  return models;
}

Result<std::vector<Installed>> Models::chatModels() {
  auto config = bridge_.config();
  auto preferred = text::trim(config->preferredLocalModel);
  auto models = TRY_IN("list installed models", listInstalled(*config));
  std::erase_if(models, [&](const Installed& model) {
    bool embeds = model.id == config->embeddingModel || wiki::isForEmbeddings(model.id);
    return model.isSpeech() || (embeds && model.id != preferred);
  });
  auto chosen = std::find_if(models.begin(), models.end(), [&](auto& model) { return model.id == preferred; });
  if (chosen != models.end()) std::rotate(models.begin(), chosen, chosen + 1);
  return models;
}

Result<Installed> Models::preferredInstalledModel() {
  auto models = TRY(chatModels());
  if (!models.empty()) return std::move(models.front());
  return fail(errors::notFound, "no local model installed; visit Setup -> Local Models");
}

void Models::keepWarm() {
  embeddings_.keepWarm(warmTime);
  if (!chats_.keepWarm(warmTime)) prewarm();
}

void Models::prewarm() {
  if (bridge_.config()->localModelsDisabled) return;
  auto model = preferredInstalledModel();
  if (!model || std::uint64_t(model->sizeBytes) > totalMemoryBytes() / 2) return;  // nobody has asked for it yet
  // Should it fail, the first chat loads the model.
  (void)bridge_.tasks().start("pre-warm", [this, model](const Context& context) {
    auto server = chatServer(context, *model);
    if (server || bridge_.shutdownRequested().isSet()) return;
    bridge_.logf("[local-llm] pre-warm of {} failed: {}", model->id, server.error().text());
  });
}

bool Models::isLoaded(const std::string& model) { return chats_.isWarm(model) || embeddings_.isWarm(model); }

void Models::stopLanguageModels() {
  chats_.stopAll();
  embeddings_.stopAll();
}

void Models::stopUnusedLanguageModels() {
  chats_.stopUnused();
  embeddings_.stopAll();  // nobody waits for them
}

}  // namespace pelora::models
