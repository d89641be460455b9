#include "agents/cli/agent_sign_in.h"

#include "agents/access/agent_facts.h"
#include "base/json.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

std::string variable(const char* name) { return text::trimmed(environmentVariable(name)); }

fs::path signInFile(std::string_view agent) { return factsOf(agent).signIn->path(); }

bool codexAuthFilePresent() {
  if (!variable("CODEX_API_KEY").empty()) return true;  // it takes no notice of OPENAI_API_KEY
  std::error_code missing;
  auto file = signInFile("codex");
  return fs::is_regular_file(file, missing) && fs::file_size(file, missing) > 0;
}

bool programSaysSo(const Launcher& launcher, const Context& context, const CLILaunchMode& mode,
                   const AgentFacts& agent) {
  auto command = cliCommand(mode, agent.name, agent.statusArguments);
  command.environment = launcher.environmentFor(mode);
  command.folder = "/";  // away from any repository, whose settings the program might follow
  return run(context.within(8s), command).succeeded().has_value();
}

bool hasFileInWSL(const Context& context, const CLILaunchMode& mode, const std::string& file) {
  auto look = wslLoginCommand(mode.distro, fmt::format("test -s \"{}\" && echo yes || echo no", file));
  auto answer = wslProbe(context, "signin", look);
  return answer && answer->find("yes") != answer->npos;
}

struct ClaudeCredentials {
  struct Login {
    std::string accessToken;
    std::int64_t expiresAt = 0;  // in milliseconds since 1970

    void members(auto&& json) {
      json("accessToken", accessToken);
      json("expiresAt", expiresAt);
    }
  } login;
  void members(auto&& json) { json("claudeAiOauth", login); }
};

struct CodexCredentials {
  std::string key;
  void members(auto&& json) { json("OPENAI_API_KEY", key); }
};

constexpr auto claudeTokenVariable = "CLAUDE_CODE_OAUTH_TOKEN";

ClaudeCredentials::Login claudeLogin() {
  auto file = files::read(signInFile("claude"));
  return json::decode<ClaudeCredentials>(file.value_or("")).value_or(ClaudeCredentials()).login;
}

}  // namespace

bool cliSignedIn(Launcher& launcher, const Context& context, std::string_view name) {
  const auto* agent = findAgent(text::lower(text::trim(name)));
  if (!agent || agent->silentWhenSignedOut) return false;
  auto mode = launcher.resolveCLILaunch(context, agent->name);
  if (!mode.found) return false;
  if (programSaysSo(launcher, context, mode, *agent)) return true;
  if (!agent->signIn) return false;
  if (mode.viaWSL) return hasFileInWSL(context, mode, agent->signIn->pathInShell());
  return agent->name == "codex" ? codexAuthFilePresent() : !readClaudeOAuthToken().empty();
}

std::string readClaudeOAuthToken() {
  if (auto token = variable(claudeTokenVariable); !token.empty()) return token;
  return text::trimmed(claudeLogin().accessToken);
}

bool claudeSignInExpired() {
  if (!variable(claudeTokenVariable).empty()) return false;
  auto expiresAt = std::chrono::milliseconds(claudeLogin().expiresAt);
  return expiresAt > 0ms && std::chrono::system_clock::now().time_since_epoch() >= expiresAt;
}

std::string readCodexAPIKey() {
  for (auto* name : {"CODEX_API_KEY", "OPENAI_API_KEY"}) {
    if (auto key = variable(name); !key.empty()) return key;
  }
  auto file = files::read(signInFile("codex"));
  auto credentials = json::decode<CodexCredentials>(file.value_or(""));
  return credentials ? text::trimmed(credentials->key) : "";
}

}  // namespace pelora::agents
