#include "agents/adapters/coding_agent.h"

#include "agents/access/agent_facts.h"

namespace pelora::agents {

// Each in the folder of its name.
std::shared_ptr<const CodingAgent> claudeAgent(), codexAgent(), cursorAgent(), opencodeAgent();

const CodingAgent& codingAgent(std::string_view name) {
  static const std::map<std::string_view, std::shared_ptr<const CodingAgent>> agents = {
      {"claude", claudeAgent()}, {"codex", codexAgent()}, {"cursor", cursorAgent()}, {"opencode", opencodeAgent()}};
  return *agents.at(factsOf(name).name);
}

ModelService CLITurn::namedService() const {
  auto named = service;
  if (named.model.empty()) named.model = normalizeSubscriptionCLIModel(agent, model);
  return named;
}

std::string CLITurn::plainPrompt() const {
  auto words = promptWithImages(prompt, images);
  if (words.starts_with('-') || words.starts_with('/')) words.insert(0, "\n");
  return words;
}

void CLIInvocation::addOption(const std::string& name, const std::string& value) {
  if (value.empty()) return;
  value.starts_with('-') ? add({fmt::format("{}={}", name, value)}) : add({name, value});
}

void CLIInvocation::addModel(const CLITurn& turn) {
  if (!turn.service.active()) addOption("--model", normalizeSubscriptionCLIModel(turn.agent, turn.model));
}

std::string promptWithImages(std::string prompt, const std::vector<fs::path>& images) {
  if (!images.empty()) prompt += "\n\nAttached screenshots are available as files. Inspect them as image input:";
  for (const auto& image : images) prompt += "\n- " + image.string();
  return prompt;
}

std::string normalizeCLI(std::string_view agent) {
  auto name = text::lower(text::trim(agent));
  return name.empty() ? "claude" : name;
}

std::string normalizeSubscriptionCLIModel(std::string_view agent, std::string_view model) {
  model = text::trim(model);
  return text::isOneOf(model, factsOf(agent).ownChoices) ? "" : std::string(model);
}

std::string normalizeReasoningEffort(std::string_view effort) {
  auto word = text::lower(text::trim(effort));
  return word == "disable" || word == "disabled" ? "off" : word;
}

std::string effortToName(std::string_view effort) {
  auto word = normalizeReasoningEffort(effort);
  return word == "off" ? "" : word;
}

std::string normalizeServiceTier(std::string_view agent, std::string_view tier) {
  return factsOf(agent).hasFastTier && text::lower(text::trim(tier)) == "fast" ? "fast" : "";
}

}  // namespace pelora::agents
