#include "shell/bridge/agents.h"

#include "base/process.h"
#include "base/text.h"

namespace pelora::shell {

namespace {

Finished runCLI(const Context& context, const std::string& program, std::vector<std::string> arguments) {
  return run(context, {.program = program, .arguments = std::move(arguments), .folder = {}, .environment = {}});
}

bool answersItsVersion(const Context& context, const AgentCLI& agent) {
  return runCLI(context, agent.program, {"--version"}).succeeded().has_value();
}

// What the agent says of the new server.
Result<std::string> summarizeMCPAddOutput(const AgentCLI& agent, const Finished& added) {
  auto output = text::repair(added.output), errorOutput = text::repair(added.errorOutput);
  if (added.succeeded()) return text::trimmed(output + errorOutput);
  for (const auto& said : {errorOutput, output}) {
    if (!text::isBlank(said)) return fail("{}", text::trim(said));
  }
  auto code = added.status->code ? fmt::format("Some({})", *added.status->code) : "None";
  return fail("{} mcp add failed (exit code {})", agent.program, code);
}

// Runs the agent's own commands behind `prefix`; former registrations go first, if there are any.
Finished replaceServer(const Context& context, const std::vector<std::string>& prefix, const std::string& bridgePath) {
  auto runWith = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), prefix.begin() + 1, prefix.end());
    return runCLI(context, prefix.front(), std::move(arguments));
  };
  if (prefix.back() != claudeCLI.program) {
    (void)runWith({"mcp", "remove", "pelora"});
    return runWith({"mcp", "add", "pelora", "--", bridgePath, "--mode", "stdio"});
  }
  // Claude would know the server in one folder only, and one for that folder hides the one for all.
  for (const auto* scope : {"local", "user"}) (void)runWith({"mcp", "remove", "--scope", scope, "pelora"});
  return runWith({"mcp", "add", "--scope", "user", "pelora", "--", bridgePath, "--mode", "stdio"});
}

}  // namespace

const AgentCLI codexCLI = {"codex", "Codex",
                           "Pelora could not find the standalone Codex CLI. Install or update the Codex CLI, then "
                           "choose Check again."};
const AgentCLI claudeCLI = {
    "claude", "Claude",
    "Pelora could not find the Claude command. Install or update Claude Code, then choose Check again."};

AgentRegistration::AgentRegistration(const AgentCLI& agent)
    : agent_(agent), isOnPath_(Context(), agent.program, [this](const Context& context) -> Result<bool> {
        return answersItsVersion(context, agent_);
      }) {}

Result<std::string> AgentRegistration::registerOnHost(const Context& context, const std::string& bridgePath) {
  if (!answersItsVersion(context, agent_)) return fail("{}", agent_.missing);
  auto added = replaceServer(context, {agent_.program}, bridgePath);
  TRY_IN("Pelora could not start " + agent_.name, added.status);
  return summarizeMCPAddOutput(agent_, added);
}

Result<std::string> AgentRegistration::registerInWSL(const Context& context, const std::string& bridgePath) {
  auto path = TRY(windowsPathToWSL(bridgePath));
  auto added = replaceServer(context, {"wsl.exe", "--", agent_.program}, path);
  TRY_IN("failed to spawn wsl.exe", added.status);
  return summarizeMCPAddOutput(agent_, added);
}

Result<std::string> AgentRegistration::detect(const Call& call) {
  if (TRY(call.maybeFlag("forceRefresh")).value_or(false)) isOnPath_.forget();
  return fmt::format(R"({{"{0}_on_path":{1},"wsl_available":false,"wsl_{0}_on_path":false}})", agent_.program,
                     isOnPath_.get(call.context(), 30s).value_or(false));
}

Result<std::string> AgentRegistration::wireUp(const Call& call) {
  auto target = TRY(call.text("target"));
  auto bridgePath = TRY(call.text("bridgePath"));
  if (text::isBlank(bridgePath)) return fail("bridge_path is empty");
  if (target != "host" && target != "wsl") return fail("unknown target: {}", target);
  auto said = target == "host" ? registerOnHost(call.context(), bridgePath) : registerInWSL(call.context(), bridgePath);
  return json::encode(TRY(std::move(said)));
}

// As tasks: an agent that hangs must not stop the windows.
Commands AgentRegistration::commands() {
  return {
      {agent_.program + "_detect", Runs::asTask, [this](const Call& call) { return detect(call); }},
      {agent_.program + "_wire_up", Runs::asTask, [this](const Call& call) { return wireUp(call); }},
  };
}

Result<std::string> windowsPathToWSL(const std::string& path) {
  bool hasDrive =
      path.size() >= 3 && std::isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':' && path[2] == '\\';
  if (!hasDrive) return fail("path must start with a drive letter and backslash (e.g. C:\\): {}", path);
  return fmt::format("/mnt/{}/{}", text::lower(path.substr(0, 1)), text::replaceAll(path.substr(3), "\\", "/"));
}

}  // namespace pelora::shell
