#include "agents/cli/agent_sign_in.h"

#include <array>

#include "agents/cli/agent_facts.h"
#include "base/json.h"
#include "base/product_settings.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

std::string variable(const char* name) { return std::string(text::trim(environmentVariable(name))); }

bool codexAuthFilePresent() {
  if (!variable("CODEX_API_KEY").empty()) return true;  // it takes no notice of OPENAI_API_KEY
  std::error_code missing;
  auto file = product::homeFolder() / ".codex/auth.json";
  return fs::is_regular_file(file, missing) && fs::file_size(file, missing) > 0;
}

bool programSaysSo(const Launcher& launcher, const Context& context, const CLILaunchMode& mode,
                   const std::string& agent) {
  auto command = cliCommand(mode, agent, factsOf(agent).statusArguments);
  command.environment = launcher.environmentFor(mode);
  command.folder = "/";  // away from any repository, whose settings the program might follow
  return run(context.within(8s), command).succeeded().has_value();
}

bool hasFileInWSL(const Context& context, const CLILaunchMode& mode, const std::string& file) {
  auto look = wslLoginCommand(mode.distro, fmt::format("test -s \"$HOME/{}\" && echo yes || echo no", file));
  auto answer = wslProbe(context, "signin", look);
  return answer && answer->find("yes") != answer->npos;
}

struct ClaudeCredentials {
  struct Login {
    std::string accessToken;
    void members(auto&& json) { json("accessToken", accessToken); }
  } login;
  void members(auto&& json) { json("claudeAiOauth", login); }
};

struct CodexCredentials {
  std::string key;
  void members(auto&& json) { json("OPENAI_API_KEY", key); }
};

}  // namespace

bool cliSignedIn(Launcher& launcher, const Context& context, std::string_view name) {
  auto agent = text::lower(text::trim(name));
  if (!text::isOneOf(agent, std::array{"claude", "codex", "cursor"})) return false;
  auto mode = launcher.resolveCLILaunch(context, agent);
  if (!mode.found) return false;
  if (programSaysSo(launcher, context, mode, agent)) return true;
  if (agent == "codex") return mode.viaWSL ? hasFileInWSL(context, mode, ".codex/auth.json") : codexAuthFilePresent();
  if (agent == "cursor") return false;
  return mode.viaWSL ? hasFileInWSL(context, mode, ".claude/.credentials.json") : !readClaudeOAuthToken().empty();
}

std::string readClaudeOAuthToken() {
  if (auto token = variable("CLAUDE_CODE_OAUTH_TOKEN"); !token.empty()) return token;
  auto file = files::read(product::homeFolder() / ".claude/.credentials.json");
  auto credentials = json::decode<ClaudeCredentials>(file.value_or(""));
  return credentials ? std::string(text::trim(credentials->login.accessToken)) : "";
}

std::string readCodexAPIKey() {
  for (auto* name : {"CODEX_API_KEY", "OPENAI_API_KEY"}) {
    if (auto key = variable(name); !key.empty()) return key;
  }
  auto file = files::read(product::homeFolder() / ".codex/auth.json");
  auto credentials = json::decode<CodexCredentials>(file.value_or(""));
  return credentials ? std::string(text::trim(credentials->key)) : "";
}

}  // namespace pelora::agents
