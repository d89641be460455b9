#include "agents/adapters/opencode/opencode_models.h"

#include <map>

#include "agents/adapters/agent_text_cleaner.h"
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

struct Provider {
  std::string id;
  std::map<std::string, json::Raw> models;

  void members(auto&& json) {
    json("id", id);
    json("models", models);
  }
};

// A "/" may belong to the model's own name. Only a model that doesn't tell its provider can have one that parts them.
std::string idOf(const Provider& provider, std::string_view key, std::string_view model) {
  auto own = firstNonBlank({json::at(model, "id"), key});
  bool whole = json::at(model, "providerID").empty() && own.find('/') != own.npos;
  return own.empty() || whole || provider.id.empty() ? own : fmt::format("{}/{}", provider.id, own);
}

runtime::ModelDescriptor describe(const std::string& id, std::string_view model) {
  auto variants = json::at<std::optional<Names>>(model, "variants");
  return {.id = id,
          .label = firstNonBlank({json::at(model, "name"), id}),
          .reasoningEfforts = variants ? variants->list : std::vector<std::string>{"minimal", "low", "medium", "high"},
          .contextWindow = json::at<std::int64_t>(model, "limit", "context")};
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
  auto connected = json::at<std::optional<std::vector<std::string>>>(text, "connected");
  auto providers = json::at<std::vector<Provider>>(text, "all");
  for (auto& more : json::at<std::vector<Provider>>(text, "providers")) providers.push_back(std::move(more));
  if (providers.empty()) providers = json::at<std::vector<Provider>>(text);

  std::map<std::string, runtime::ModelDescriptor> models;
  for (const auto& provider : providers) {
    if (connected && !text::isOneOf(provider.id, *connected)) continue;
    for (const auto& [key, model] : provider.models) {
      auto id = idOf(provider, key, model.text);
      if (!id.empty()) models.try_emplace(id, describe(id, model.text));
    }
  }
  std::vector<runtime::ModelDescriptor> sorted;
  for (auto& [id, model] : models) sorted.push_back(std::move(model));
  return sorted;
}

}  // namespace pelora::agents
