/*
 * Works out what this machine can do for the service. remoteHostAdvertisement() starts from the
 * agents that are ready, then adds local adapters and, in the room left, installed models.
 * remoteHostCapabilitySnapshotFor() turns that result into a snapshot and adds the agents' own
 * models from their providers. When a request comes in, remoteLocalAdapter() looks it up in the
 * same list of adapters that was advertised, so both sides have to go through
 * advertisedAdapters(). The sign-in checks are kept between calls, as each starts a program.
 */
#include "remote/host/capabilities.h"

#include "agents/cli/agent_sign_in.h"
#include "base/text.h"
#include "base/version.h"
#include "models/model_folders.h"

namespace pelora::remote {

namespace {

constexpr std::size_t mostEntries = 32;  // of each list that the service takes
constexpr std::size_t mostAdapters = 16;
constexpr Duration signInHolds = 5min;  // to ask for it starts a program
constexpr Duration patience = 2s;       // with a provider that shall tell its models
constexpr std::string_view harness = "harness:", localLlama = "harness:local-llama";

// Only the first of them, by their ids, are on offer.
std::vector<RemoteLocalAdapter> advertisedAdapters(const Config& config) {
  // Sorted before the cut, so that the choice doesn't hang on the order in the configuration. Of
  // 20 adapters the last four by ID are neither advertised nor accepted by remoteLocalAdapter().
  auto adapters = remoteLocalAdapters(config);
  std::sort(adapters.begin(), adapters.end(), [](auto& a, auto& b) { return a.id < b.id; });
  if (adapters.size() > mostAdapters) adapters.resize(mostAdapters);
  return adapters;
}

std::vector<std::string> remoteHostInstalledLocalLlamaModels(const Config& config) {
  std::vector<std::string> ids;
  // When the list can't be read, there are simply no installed models to offer.
  for (const auto& model : models::listInstalled(config).value_or(std::vector<models::Installed>())) {
    if (!model.isSpeech() && runtime::isPlainName(model.id, 72)) ids.push_back(model.id);
  }
  return ids;
}

// For the service, methods and models are one list of `mostEntries`.
void addInstalledModels(const std::vector<std::string>& installed, RemoteHostAdvertisement& offered) {
  auto& [methods, models, localModels, adapters] = offered;
  // Counted before the loop, which makes `models` grow. With 6 methods and 2 models the room is 32
  // - 6 - 2 - 1 = 23, and 7 methods with 25 models then make 32.
  const auto room = mostEntries - methods.size() - models.size() - 1;  // one is for the method of these models
  for (const auto& id : installed) {
    if (localModels.size() == room) break;
    // An ID that is in the list already, such as an adapter's, is left to its first owner and
    // takes up no room.
    if (std::ranges::find(models, id, &CapabilityLabel::id) != models.end()) continue;
    models.push_back({id, id});
    localModels.push_back(id);
  }
  if (!localModels.empty()) methods.emplace_back(localLlama);
}

bool isOffered(const runtime::ModelDescriptor& model) {
  bool hasLabel = model.label.empty() || runtime::isPlainName(model.label, 96, " ()+-._");
  return runtime::isPlainName(model.id, 64) && hasLabel && runtime::validateControls(model);
}

}  // namespace

// In a full list the last word gives way: 32 words are cut to 31 before the new one is added. A
// list that has the word already comes back unchanged.
std::vector<std::string> withLocalLoop(const Config& config, std::vector<std::string> words) {
  constexpr std::string_view localLoop = "desktop.local-loop.v1";
  if (!localLoopEnabled(config, accountOf(config)) || text::isOneOf(localLoop, words)) return words;
  if (words.size() >= mostEntries) words.resize(mostEntries - 1);
  words.emplace_back(localLoop);
  return words;
}

Capabilities::Capabilities(agents::Launcher& launcher, runtime::Adapters& providers, agents::CodexModels& codexModels)
    : launcher_(launcher),
      providers_(providers),
      codexModels_(codexModels),
      claude_(launcher.bridge().context(), "claude sign-in",
              [&](const Context& context) { return agents::cliSignedIn(launcher, context, "claude"); }),
      codex_(launcher.bridge().context(), "codex sign-in",
             [&](const Context& context) { return agents::cliSignedIn(launcher, context, "codex"); }) {}

void Capabilities::renewSignIns() {
  (void)claude_.renew();
  (void)codex_.renew();
}

// Claude and codex need a sign-in besides their program; for other agents the program is enough.
// It is looked for first, so a missing one saves the sign-in check, and a check that fails counts
// as not signed in.
bool Capabilities::isReady(const Context& context, std::string_view agent) {
  auto* signIn = agent == "claude" ? &claude_ : agent == "codex" ? &codex_ : nullptr;
  return launcher_.hasProgram(context, agent) && (!signIn || signIn->get(context, signInHolds).value_or(false));
}

std::vector<std::string> Capabilities::remoteHostBaseCapabilities(const Context& context) {
  (void)codex_.renew(signInHolds);  // side by side with the other
  std::vector<std::string> words;
  if (isReady(context, "claude")) words.emplace_back("cli:claude");
  if (isReady(context, "codex")) words.emplace_back("cli:codex");
  // Depends on no program, so the list has this word even when no agent is ready.
  words.emplace_back("automation:board-v1");
  if (isReady(context, "cursor")) words.emplace_back("cli:cursor");
  if (isReady(context, "opencode")) words.emplace_back("harness:opencode");
  return words;
}

RemoteHostAdvertisement Capabilities::remoteHostAdvertisement(const Context& context) {
  auto config = launcher_.bridge().config();
  RemoteHostAdvertisement offered{.methods = remoteHostBaseCapabilities(context),
                                  .localAdapters = advertisedAdapters(*config)};
  for (const auto& adapter : offered.localAdapters) {
    auto word = fmt::format("{}{}", harness, adapter.kind);
    // Two adapters of one kind share one method but make two entries in the models, where the
    // adapter's ID stands as the model's.
    if (!text::isOneOf(word, offered.methods)) offered.methods.push_back(std::move(word));
    offered.models.push_back({adapter.id, adapter.label});
  }
  // Has to come last, since the room for installed models is what methods and adapters have left.
  addInstalledModels(remoteHostInstalledLocalLlamaModels(*config), offered);
  return offered;
}

// Reads the configuration anew, so an adapter removed since the advertisement is refused. The kind
// must fit as well as the ID.
Result<RemoteLocalAdapter> Capabilities::remoteLocalAdapter(std::string_view id, std::string_view wanted) const {
  for (auto& adapter : advertisedAdapters(*launcher_.bridge().config())) {
    if (adapter.id == id && fmt::format("{}{}", harness, adapter.kind) == wanted) return std::move(adapter);
  }
  return fail("requested local runtime is not advertised");
}

CapabilitySnapshot Capabilities::remoteHostCapabilitySnapshotFor(const Context& context,
                                                                 const RemoteHostAdvertisement& offered) {
  CapabilitySnapshot snapshot{.hostVersion = "unknown",
                              .appVersion = "unknown",
                              .bridgeVersion = version,
                              .os = "darwin",
                              .readiness = "ready",
                              .executionMethods = withLocalLoop(*launcher_.bridge().config(), offered.methods),
                              .models = offered.models};
  // "harness:opencode" becomes the harness "opencode"; words with other prefixes, such as
  // "cli:codex", are passed over.
  for (std::string_view word : snapshot.executionMethods) {
    if (!word.starts_with(harness)) continue;
    std::string name(word.substr(harness.size()));
    snapshot.harnesses.push_back({name, name});
  }
  for (const auto& adapter : offered.localAdapters) {
    snapshot.localAdapters.push_back({adapter.id, adapter.label, adapter.kind});
  }
  // Both agents fill one list of at most `mostEntries` models, so codex, being first, can leave
  // less room for claude.
  for (const auto* agent : {"codex", "claude"}) {
    if (text::isOneOf(fmt::format("cli:{}", agent), offered.methods)) addProviderModels(context, agent, snapshot);
  }
  auto& models = snapshot.assistantModels;
  // The fallback for when the provider gave no catalogue for codex. These models go behind
  // claude's, so the cut to 32 takes from them first.
  if (text::isOneOf("cli:codex", offered.methods) && !snapshot.assistantCatalogues.contains("codex")) {
    for (auto& model : codexModels_.availableCodexModels(context, true)) models.push_back(std::move(model));
    if (models.size() > mostEntries) models.resize(mostEntries);
  }
  return snapshot;
}

void Capabilities::addProviderModels(const Context& context, const std::string& agent, CapabilitySnapshot& snapshot) {
  auto provider = providers_.resolve(context.within(patience), agent + "-desktop");
  if (!provider || !provider->instance.catalogue) return;
  const auto& instance = provider->instance;
  // The catalogue is told even if it has not been fetched successfully yet, but its models aren't.
  // Its presence also keeps the caller from falling back on availableCodexModels().
  snapshot.assistantCatalogues[agent] = *instance.catalogue;
  if (!instance.catalogue->lastSuccessfulAt) return;
  for (const auto& model : instance.models) {
    if (snapshot.assistantModels.size() == mostEntries) return;
    if (!isOffered(model)) continue;
    snapshot.assistantModels.push_back({.id = model.id,
                                        .label = model.label,
                                        .cli = agent,
                                        .reasoningEfforts = model.reasoningEfforts,
                                        .speedTiers = model.speedTiers,
                                        .vision = instance.capabilities.imageInput,
                                        .defaultReasoningEffort = model.defaultReasoningEffort,
                                        .controls = model.controls});
  }
}

}  // namespace pelora::remote
