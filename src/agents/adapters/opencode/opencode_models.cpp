#include "agents/adapters/opencode/opencode_models.h"

#include <map>
#include <optional>

#include "base/text.h"

namespace pelora::agents {

namespace {

// The names of an object's members, in their order.
struct Names {
  std::vector<std::string> list;

  void readJSON(json::Reader& reader) {
    if (reader.takeNull()) return;
    reader.readObject([&](std::string_view name) {
      list.emplace_back(name);
      reader.skip();
    });
  }
};

struct Limit {
  std::int64_t context = 0;

  void members(auto&& json) { json("context", context); }
};

struct Model {
  std::string id, providerID, name;
  Limit limit;
  std::optional<Names> variants;

  void members(auto&& json) {
    json("id", id);
    json("providerID", providerID);
    json("name", name);
    json("limit", limit);
    json("variants", variants);
  }
};

struct Provider {
  std::string id;
  std::map<std::string, Model> models;

  void members(auto&& json) {
    json("id", id);
    json("models", models);
  }
};

struct Page {
  std::vector<Provider> all, providers;
  std::optional<std::vector<std::string>> connected;

  void members(auto&& json) {
    json("all", all);
    json("providers", providers);
    json("connected", connected);
  }
};

// A "/" may belong to the model's own name. Only a model that doesn't tell its provider can have one that parts them.
std::string idOf(const Provider& provider, std::string_view key, const Model& model) {
  auto own = text::isBlank(model.id) ? text::trim(key) : text::trim(model.id);
  bool whole = model.providerID.empty() && own.find('/') != own.npos;
  if (own.empty() || whole || provider.id.empty()) return std::string(own);
  return fmt::format("{}/{}", provider.id, own);
}

runtime::ModelDescriptor describe(const std::string& id, const Model& model) {
  static const std::vector<std::string> usualEfforts = {"minimal", "low", "medium", "high"};
  auto name = text::trim(model.name);
  return {.id = id,
          .label = name.empty() ? id : std::string(name),
          .reasoningEfforts = model.variants ? model.variants->list : usualEfforts,
          .contextWindow = model.limit.context};
}

}  // namespace

Result<std::vector<runtime::ModelDescriptor>> discoverModels(const Context& context, const OpencodeClient& client) {
  Error error("OpenCode returned no models");
  for (const auto* path : {"/provider", "/config/providers"}) {
    auto page = client.get(context, path);
    if (page) {
      if (auto models = parseModels(*page); !models.empty()) return models;
    } else {
      error = std::move(page).error();
      if (!error.is(errors::notFound)) break;
    }
  }
  return fail(std::move(error));
}

std::vector<runtime::ModelDescriptor> parseModels(std::string_view text) {
  auto page = json::decode<Page>(text).value_or(Page());
  auto& providers = page.all;
  providers.insert(providers.end(), page.providers.begin(), page.providers.end());
  if (providers.empty()) providers = json::decode<std::vector<Provider>>(text).value_or(std::vector<Provider>());

  std::map<std::string, runtime::ModelDescriptor> models;
  for (const auto& provider : providers) {
    if (page.connected && !text::isOneOf(provider.id, *page.connected)) continue;
    for (const auto& [key, model] : provider.models) {
      auto id = idOf(provider, key, model);
      if (!id.empty()) models.try_emplace(id, describe(id, model));
    }
  }
  std::vector<runtime::ModelDescriptor> sorted;
  for (auto& [id, model] : models) sorted.push_back(std::move(model));
  return sorted;
}

}  // namespace pelora::agents
