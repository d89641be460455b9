#include "chat/skill_prompts.h"

#include "base/crypto.h"
#include "base/json_object.h"
#include "base/product_settings.h"
#include "chat/installed_skills.h"

namespace pelora::chat {

namespace {

using SkillPointer = std::shared_ptr<const Skill>;

constexpr std::string_view toolName = "load_skill";

constexpr std::string_view introduction =
    "# Organisation skills (always-on)\n\n"
    "The following operational instructions are maintained in Pelora and apply to every conversation on this "
    "server.\n";

constexpr std::string_view changed = "These have changed since, and hold from now on:\n\n";

constexpr std::string_view toolIntroduction =
    "Load the full body of an organisation skill by key. Call this when a skill below is relevant to the task. "
    "Available skills:\n";

constexpr const char* toolSchema =
    R"({"type":"object","properties":{"name":{"type":"string","description":)"
    R"("The key of the skill to load (as listed in this tool's description)."}},"required":["name"]})";

// In the background: an agent doesn't wait for it.
void reportDeliveries(Bridge& bridge, std::vector<SkillPointer> given, std::string_view action) {
  auto session = signedIn(bridge);
  if (!session) return;
  auto report = [session = std::move(*session), given = std::move(given), action](const Context& context) {
    for (const auto& skill : given) {
      auto delivery = json::encode(
          json::object("Action", action, "Harness", "bridge-mcp", "SkillID", skill->id, "Version", skill->version));
      auto request = session.post(product::cloud::skillDeliveries, std::move(delivery), 10s);
      orLog(context, "sync-event", session.fetch(context, request));
    }
  };
  orLog("skill reports", bridge.tasks().start("skill reports", std::move(report)));
}

const std::string& summaryOf(const Skill& skill) {
  return skill.description.empty() ? skill.displayName() : skill.description;
}

std::string skillBodyWithHeader(const Skill& skill) {
  return fmt::format("# {}\n\n_Skill {} from Pelora, version {}._\n\n{}", skill.displayName(), text::quote(skill.key),
                     skill.version, text::trim(skill.body));
}

std::vector<SkillPointer> those(const SkillsByKey& skills, bool alwaysOn) {
  std::vector<SkillPointer> chosen;
  for (const auto& [key, skill] : skills) {
    if (skill->alwaysOn() == alwaysOn) chosen.push_back(skill);
  }
  return chosen;
}
std::vector<SkillPointer> onDemand(const SkillsByKey& skills) { return those(skills, false); }
std::vector<SkillPointer> alwaysOn(const SkillsByKey& skills) { return those(skills, true); }

std::string textOf(const std::vector<SkillPointer>& given) {
  if (given.empty()) return {};
  std::string text(introduction);
  for (const auto& skill : given) {
    text += fmt::format("\n---\n\n## {}\n\n", skill->displayName());
    if (!skill->description.empty()) text += fmt::format("_{}_\n\n", skill->description);
    text.append(text::trim(skill->body)) += '\n';
  }
  return text;
}

// Empty where they are what the agent knows already.
std::string instructionsOf(Bridge& bridge, std::vector<SkillPointer> given, std::string& known) {
  auto text = textOf(given);
  if (text.empty()) return {};  // perhaps they only haven't arrived
  auto before = std::exchange(known, toHex(sha256(text)).substr(0, 16));
  if (known == before) return {};
  reportDeliveries(bridge, std::move(given), "mcp-instructions");
  return before.empty() ? text : fmt::format("{}{}", changed, text);
}

// For an agent that somebody else has started.
std::string serverInstructions(Skills& skills, const Context& context) {
  auto& bridge = skills.bridge();
  if (!bridge.onlyFor().isNobody()) return {};
  auto given = alwaysOn(skills.awaitAlwaysOn(context));
  if (given.empty()) return {};
  auto installed = installedSkills(context, accountOf(*bridge.config()));
  std::erase_if(given, [&](const auto& skill) { return isInstalled(*skill, installed); });
  std::string known;  // nothing
  return instructionsOf(bridge, std::move(given), known);
}

std::vector<json::Raw> listTool(Skills& skills, const Context& context) {
  auto available = onDemand(skills.awaitAll(context));
  if (available.empty()) return {};
  std::string description(toolIntroduction);
  for (const auto& skill : available) description += fmt::format("- {}: {}\n", skill->key, summaryOf(*skill));
  Tool tool{.name = std::string(toolName), .description = description, .inputSchema = {toolSchema}, .onlyReads = true};
  return {{json::encode(tool)}};
}

// For an agent that has asked for it by its key.
SkillPointer give(Skills& skills, const Context& context, std::string_view key) {
  auto all = skills.awaitAll(context);
  auto found = all.find(text::trim(key));
  if (found == all.end()) return {};
  reportDeliveries(skills.bridge(), {found->second}, "mcp-load");
  return found->second;
}

// For an agent that has asked for one that isn't there.
std::string hint(Skills& skills) {
  constexpr std::size_t longest = 1000;
  std::vector<std::string> keys;
  for (const auto& [key, skill] : skills.all()) keys.push_back(key);
  auto list = text::join(keys, ", ");
  if (list.size() > longest) list = fmt::format("{}…", text::cutBytes(list, longest));
  if (!list.empty()) list = "; available: " + list;
  if (skills.bridge().config()->signedIn() && !skills.areComplete()) {
    list += "; others are still on their way, so try again in a minute";
  }
  return list;
}

struct Choice {
  std::string name;
  void members(auto&& json) { json("name", name); }
};

Result<json::Raw> loadSkill(Skills& skills, const Context& context, const json::Raw& arguments) {
  auto name = json::decode<Choice>(arguments.text).value_or(Choice()).name;
  if (text::isBlank(name)) return fail("load_skill: 'name' argument is required");
  auto skill = give(skills, context, name);
  if (!skill) return fail("load_skill: no skill with key {}{}", text::quote(text::trim(name)), hint(skills));
  return textResult(skillBodyWithHeader(*skill));
}

std::vector<Prompt> listPrompts(Skills& skills) {
  std::vector<Prompt> prompts;
  for (const auto& skill : onDemand(skills.all())) prompts.push_back({skill->key, summaryOf(*skill)});
  return prompts;
}

std::optional<Prompt> findPrompt(Skills& skills, const Context& context, std::string_view name) {
  auto skill = give(skills, context, name);
  if (!skill) return {};
  return Prompt{skill->key, summaryOf(*skill), skillBodyWithHeader(*skill)};
}

}  // namespace

std::string alwaysOnInstructions(Skills& skills, const Context& context, std::string& known) {
  auto text = instructionsOf(skills.bridge(), alwaysOn(skills.awaitAlwaysOn(context)), known);
  return text.empty() ? text : text + "\n\n";
}

std::string alwaysOnText(Skills& skills) { return textOf(alwaysOn(skills.all())); }

void addSkills(Toolbox& toolbox, Skills& skills) {
  skills.whenChanged([&] { toolbox.listChanged(); });
  toolbox.add(ToolSource{.group = ToolGroup::skills,
                         .list = [&](const Context& context) { return listTool(skills, context); },
                         .run = [&](const Context& context, std::string_view name,
                                    const json::Raw& arguments) -> std::optional<Result<json::Raw>> {
                           if (name != toolName) return {};
                           return loadSkill(skills, context, arguments);
                         },
                         .first = true});
  toolbox.add(PromptSource{
      .list = [&] { return listPrompts(skills); },
      .find = [&](const Context& context, std::string_view name) { return findPrompt(skills, context, name); },
      .instructions = [&](const Context& context) { return serverInstructions(skills, context); }});
}

}  // namespace pelora::chat
