#include "agents/adapters/opencode/opencode_config.h"

#include "agents/adapters/coding_agent.h"
#include "agents/repositories/git_command.h"
#include "base/json_object.h"
#include "base/json_value.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr auto fileName = "opencode.json";

// Empty for none.
std::string effortFor(const OpencodeModel& model) {
  auto effort = normalizeReasoningEffort(model.reasoningEffort);
  if (effort.empty()) effort = normalizeReasoningEffort(environmentVariable("OPENCODE_REASONING_EFFORT"));
  return effort == "off" || effort == "none" ? "" : effort;
}

json::Value providerBlock(const OpencodeModel& model) {
  json::Value options = json::Value::object();
  if (!text::isBlank(model.baseURL)) options["baseURL"] = model.baseURL;
  if (!model.localKey.empty()) options["apiKey"] = model.localKey;
  // The variable that has the key, if another is needed.
  if (!model.variables.empty()) options["apiKey"] = fmt::format("{{env:{}}}", model.variables.begin()->first);
  json::Value entry = {{"name", model.modelID}};
  if (model.providerID == "openrouter") {
    // Named also without an effort: OpenCode refuses models that are newer than its own list.
    entry = json::Value::object();
    if (auto effort = effortFor(model); !effort.empty()) entry["options"] = {{"reasoningEffort", effort}};
    return {{"openrouter", {{"models", {{model.modelID, entry}}}, {"options", options}}}};
  }
  // Else it would go on until the model's server refuses, instead of summing up what was before.
  if (model.contextSize > 0) entry["limit"] = {{"context", model.contextSize}, {"output", model.contextSize / 4}};
  bool isLocal = model.providerID == "local";
  return {{model.providerID,
           {{"models", {{model.modelID, entry}}},
            {"name", isLocal ? "On-device model" : "OpenCode Go"},
            {"npm", "@ai-sdk/openai-compatible"},
            {"options", options}}}};
}

}  // namespace

std::string opencodeRunConfig(const OpencodeModel& model, const OpencodePermissions& permissions) {
  json::Value entry = {{"model", model.modelSlug}};
  return json::encode(
      json::object("$schema", "https://opencode.ai/config.json", "agent", json::object("general", entry, "task", entry),
                   "model", model.modelSlug, "permission", permissions, "provider", providerBlock(model), "small_model",
                   model.modelSlug),
      "  ");
}

std::string opencodeServerConfig(const std::string& runConfig) {
  auto config = json::decode<json::Value>(runConfig).value_or(json::Value::object());
  config.merge_patch(
      {{"permission", {{"bash", "ask"}, {"edit", "ask"}, {"external_directory", "deny"}, {"webfetch", "ask"}}},
       {"share", "disabled"}});
  return json::encode(config);
}

Result<OpencodeConfigFile> OpencodeConfigFile::write(const Context& context, const fs::path& folder,
                                                     std::string content) {
  OpencodeConfigFile file(folder / fileName, std::move(content));
  auto written = files::create(file.path_, file.content_);
  if (!written && !written.error().is(errors::exists)) return fail(std::move(written).error());
  if (!written && !file.isOurs()) return file;  // else a bridge that was killed has left it
  // These may fail: the folder need not belong to a repository.
  (void)excludeFromGit(context, folder, {fileName});
  std::error_code unreadable;
  bool isUsed = fs::exists(folder / ".opencode", unreadable);  // what the agent adds there is for the repository
  if (!isUsed) (void)excludeFromGit(context, folder, {".opencode/"});
  return file;
}

OpencodeConfigFile::~OpencodeConfigFile() {
  if (!path_.empty() && isOurs()) (void)files::remove(path_);
}

bool OpencodeConfigFile::isOurs() const { return files::read(path_).value_or("") == content_; }

}  // namespace pelora::agents
