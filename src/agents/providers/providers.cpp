#include "agents/providers/providers.h"

#include "agents/access/agent_facts.h"
#include "agents/providers/provider_factories.h"
#include "agents/turns/conversation_folders.h"
#include "runtime/built_in_adapters.h"
#include "runtime/provider_routes.h"

namespace pelora::agents {

namespace {

constexpr Duration describeTime = 10s;  // for one provider

// Side by side, as a program that hangs would hold up all others.
void forEachAgent(const Context& context, const std::function<void(const Context&, const std::string& agent)>& work) {
  Tasks tasks(context);
  for (const auto& facts : allAgents()) {
    auto forOne = [&](const Context& own) { work(own.within(describeTime), facts.name); };
    orLog(facts.name, tasks.start(facts.name, forOne));
  }
  (void)tasks.finish(Context());  // each ends with the context
}

}  // namespace

Room Providers::room() {
  Room room;
  runtime::addProviderHealth(room, *this);
  room.run("agents", [this](const Context& context) {
    bootstrap(context);
    auto tidy = [root = managedProvidersFolder(*bridge_.config())] {
      for (const auto* folder : {"attachments", "conversations"}) removeOld(root / folder);
    };
    for (tidy(); context.sleep(30min); tidy()) refreshCatalogues(context);
  });
  return room;
}

void Providers::rebuild() {
  orLog("managed AI runtime providers",
        bridge_.tasks().start("agents", [this](const Context& context) { bootstrap(context); }));
}

void Providers::bootstrap(const Context& context) {
  auto held = building_.take(context);
  if (!held) return;  // the bridge ends
  renew();
  auto added = addAll(context);
  complete();  // also without all: whoever waits for one learns that it isn't there
  if (added || context.ended()) return;
  bridge_.logf("warning: managed AI runtime providers unavailable: {}", added.error().text());
}

Result<> Providers::addAll(const Context& context) {
  std::vector<fs::path> folders{"conversations", "claude/config", "codex/home"};
  for (const auto& facts : allAgents()) {
    expect(managedProviderInstance(facts, bridge_));
    for (const auto& [variable, place] : facts.homes) folders.push_back(fs::path(facts.name) / place);
  }
  auto root = managedProvidersFolder(*bridge_.config());
  for (const auto& folder : folders) {
    TRY_IN("create managed provider directory", files::makeFolders(root / folder));
  }
  TRY(runtime::addBuiltInAdapters(*this, context, models_));
  launcher_.awaitLoginShell(context);  // it knows where the programs are
  forEachAgent(context, [this](const Context& limit, const std::string& agent) {
    auto added = rebuild(limit, agent);
    if (!added) bridge_.logf("ai runtime: provider registration failed: {}", added.error().text());
  });
  return {};
}

Result<> Providers::rebuild(const Context& context, const std::string& agent) {
  auto limit = context.within(describeTime);
  auto provider = TRY(newManagedProvider(limit, agent, launcher_, builder_, broker_));
  return add(limit, std::move(provider));
}

void Providers::refreshCatalogues(const Context& context) {
  forEachAgent(context, [this](const Context& limit, const std::string& agent) {
    if (auto provider = managed(agent)) (void)provider->refreshCatalogue(limit);  // its description tells how it went
  });
}

void Providers::refreshManagedCatalogueAfterLogin(const Context& context, const std::string& agent) {
  auto provider = managed(agent);
  if (!provider || Time::now() - provider->lastRefreshed() < 60s) return;
  // Its program may have been installed since it was made. Cursor's keeps the sign-in that it has begun with, and
  // nobody knows the file of that.
  if (!provider->lastRefreshed() || agent == "cursor") return orLog(context, agent, rebuild(context, agent));
  (void)provider->refreshCatalogue(context.within(describeTime));  // its description tells how it went
}

std::shared_ptr<AgentProvider> Providers::managed(const std::string& agent) const {
  auto known = adapters();
  return std::dynamic_pointer_cast<AgentProvider>(known[providerInstanceOf(agent)]);
}

}  // namespace pelora::agents
