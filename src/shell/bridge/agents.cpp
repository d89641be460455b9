#include "shell/bridge/agents.h"

#include "base/process.h"
#include "base/program_folders.h"
#include "base/text.h"

namespace pelora::shell {

namespace {

Finished runCLI(const Context& context, const std::string& program, std::vector<std::string> arguments) {
  auto environment = Environment::ofThisProcess();
  environment.set("PATH", environment.get("PATH") + ":" + usualProgramFolders());
  return run(context,
             {.program = program, .arguments = std::move(arguments), .folder = {}, .environment = environment});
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

// Former registrations go first, if there are any.
Finished replaceServer(const Context& context, const AgentCLI& agent, const std::string& bridgePath) {
  auto runWith = [&](std::vector<std::string> arguments) {
    return runCLI(context, agent.program, std::move(arguments));
  };
  if (agent.program != claudeCLI.program) {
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

Result<std::string> AgentRegistration::detect(const Call& call) {
  if (TRY(call.maybeFlag("forceRefresh")).value_or(false)) isOnPath_.forget();
  return fmt::format(R"({{"{0}_on_path":{1},"wsl_available":false,"wsl_{0}_on_path":false}})", agent_.program,
                     isOnPath_.get(call.context(), 30s).value_or(false));
}

Result<std::string> AgentRegistration::wireUp(const Call& call) {
  auto target = TRY(call.text("target"));
  auto bridgePath = TRY(call.text("bridgePath"));
  if (text::isBlank(bridgePath)) return fail("bridge_path is empty");
  if (target != "host") return fail("unknown target: {}", target);
  if (!answersItsVersion(call.context(), agent_)) return fail("{}", agent_.missing);
  auto added = replaceServer(call.context(), agent_, bridgePath);
  TRY_IN("Pelora could not start " + agent_.name, added.status);
  return json::encode(TRY(summarizeMCPAddOutput(agent_, added)));
}

// As tasks: an agent that hangs must not stop the windows.
Commands AgentRegistration::commands() {
  return {
      {agent_.program + "_detect", Runs::asTask, [this](const Call& call) { return detect(call); }},
      {agent_.program + "_wire_up", Runs::asTask, [this](const Call& call) { return wireUp(call); }},
  };
}

}  // namespace pelora::shell
