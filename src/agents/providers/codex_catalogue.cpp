#include "agents/providers/codex_catalogue.h"

#include "agents/adapters/codex/codex_models.h"
#include "base/json_at.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t mostModels = 32, mostEfforts = 8;

struct Model {
  std::string slug, displayName, visibility;
  std::vector<std::string> inputs, additionalTiers;
  std::vector<json::Raw> efforts, tiers;

  void members(auto&& json) {
    json("slug", slug);
    json("display_name", displayName);
    json("visibility", visibility);
    json("supported_reasoning_levels", efforts);
    json("input_modalities", inputs);
    json("additional_speed_tiers", additionalTiers);
    json("service_tiers", tiers);
  }
};

using Models = std::vector<AssistantModelCapability>;

Result<Models> askCodex(Launcher& launcher, const Context& context) {
  auto command = launcher.newCLICommand(context, "codex", {"debug", "models"});
  command.folder = "/";  // away from any repository, whose settings the program might follow
  auto finished = run(context.within(8s), command);
  TRY(finished.succeeded());
  auto models = parseCodexModels(finished.output);
  if (models.empty()) return fail("it tells none");
  return models;
}

}  // namespace

std::vector<AssistantModelCapability> parseCodexModels(std::string_view catalogue) {
  std::vector<AssistantModelCapability> offered;
  for (const auto& model : json::at<std::vector<Model>>(catalogue, "models")) {
    if (offered.size() == mostModels) break;
    auto id = text::trim(model.slug), label = text::trim(model.displayName);
    bool isNamed = runtime::isPlainName(id, 64) && runtime::isPlainName(label, 96, " ()._+-");
    if (model.visibility != "list" || !isNamed) continue;
    auto& one = offered.emplace_back(AssistantModelCapability{std::string(id), std::string(label), "codex"});
    for (const auto& [level] : model.efforts) {
      auto effort = text::trimmed(json::at(level, "effort"));
      if (one.reasoningEfforts.size() < mostEfforts && runtime::isPlainName(effort, 128, "_-")) {
        one.reasoningEfforts.push_back(std::move(effort));
      }
    }
    if (hasFastTier(model.additionalTiers, model.tiers)) one.speedTiers = {"fast"};
    one.vision = text::isOneOf("image", model.inputs);
  }
  return offered;
}

CodexModels::CodexModels(Launcher& launcher, CodexModelTimes times)
    : times_(times), models_(launcher.bridge().context(), "codex models", [&](const Context& own) {
        return askCodex(launcher, own);
      }) {}

std::vector<AssistantModelCapability> CodexModels::availableCodexModels(const Context& context, bool isSignedIn) {
  if (auto models = models_.last(times_.known)) return std::move(*models);
  if (!isSignedIn) return {};
  return models_.get(context, models_.last() ? times_.known : times_.unknown).value_or(Models());
}

}  // namespace pelora::agents
