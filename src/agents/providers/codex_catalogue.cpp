#include "agents/providers/codex_catalogue.h"

#include <algorithm>

#include "agents/cli/agent_sign_in.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t mostModels = 32, mostEfforts = 8;

struct Effort {
  std::string effort;
  void members(auto&& json) { json("effort", effort); }
};

struct Tier {
  std::string id, name;

  void members(auto&& json) {
    json("id", id);
    json("name", name);
  }

  bool isFast() const {
    auto trimmed = text::trim(id);
    return trimmed == "fast" || trimmed == "priority" || text::sameIgnoringCase(text::trim(name), "fast");
  }
};

struct Model {
  std::string slug, displayName, visibility;
  std::vector<Effort> efforts;
  std::vector<std::string> inputs, additionalTiers;
  std::vector<Tier> tiers;

  void members(auto&& json) {
    json("slug", slug);
    json("display_name", displayName);
    json("visibility", visibility);
    json("supported_reasoning_levels", efforts);
    json("input_modalities", inputs);
    json("additional_speed_tiers", additionalTiers);
    json("service_tiers", tiers);
  }

  bool hasFastTier() const {
    auto isFast = [](const std::string& tier) { return text::trim(tier) == "fast"; };
    return std::any_of(additionalTiers.begin(), additionalTiers.end(), isFast) ||
           std::any_of(tiers.begin(), tiers.end(), [](const Tier& tier) { return tier.isFast(); });
  }
};

struct Catalogue {
  std::vector<Model> models;
  void members(auto&& json) { json("models", models); }
};

// Whether a name is of a kind that the service takes: so long, and only of ASCII letters, digits and `others`.
bool isPlain(std::string_view name, std::size_t longest, std::string_view others) {
  auto fits = [&](char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || others.find(c) != others.npos;
  };
  return !name.empty() && name.size() <= longest && std::all_of(name.begin(), name.end(), fits);
}

}  // namespace

std::vector<AssistantModelCapability> parseCodexModels(std::string_view catalogue) {
  std::vector<AssistantModelCapability> offered;
  for (const auto& model : json::decode<Catalogue>(catalogue).value_or(Catalogue()).models) {
    if (offered.size() == mostModels) break;
    auto id = text::trim(model.slug), label = text::trim(model.displayName);
    if (model.visibility != "list" || !isPlain(id, 64, "._+-") || !isPlain(label, 96, " ()._+-")) continue;
    auto& one = offered.emplace_back(AssistantModelCapability{std::string(id), std::string(label), "codex"});
    for (const auto& [level] : model.efforts) {
      auto effort = text::trim(level);
      if (one.reasoningEfforts.size() < mostEfforts && isPlain(effort, 128, "_-")) {
        one.reasoningEfforts.emplace_back(effort);
      }
    }
    if (model.hasFastTier()) one.speedTiers = {"fast"};
    one.vision = text::isOneOf("image", model.inputs);
  }
  return offered;
}

std::vector<AssistantModelCapability> CodexModels::availableCodexModels(const Context& context, bool ready) {
  auto turn = asking_.take(context);
  if (!turn) return {};
  if (auto models = known()) return std::move(*models);
  if (!ready && !cliSignedIn(launcher_, context, "codex")) return {};
  auto command = launcher_.newCLICommand(context, "codex", {"debug", "models"});
  command.folder = "/";  // away from any repository, whose settings the program might follow
  auto finished = run(context.within(8s), command);
  auto models = finished.succeeded() ? parseCodexModels(finished.output) : std::vector<AssistantModelCapability>();

  std::lock_guard lock(mutex_);
  if (!context.ended()) askedAt_ = Clock::now();  // else nothing has been learnt of the program
  if (!models.empty()) models_ = std::move(models);
  return models_;
}

std::optional<std::vector<AssistantModelCapability>> CodexModels::known() {
  std::lock_guard lock(mutex_);
  if (!askedAt_ || Clock::now() - *askedAt_ >= (models_.empty() ? times_.unknown : times_.known)) return {};
  return models_;
}

void CodexModels::forget() {
  std::lock_guard lock(mutex_);
  models_.clear();
  askedAt_.reset();
}

}  // namespace pelora::agents
