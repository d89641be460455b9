#include "shell/bridge/agents.h"

#include "base/program_folders.h"
#include "base/text.h"
#include "base/user_shell.h"

namespace pelora::shell {

namespace {

Finished runCLI(const Context& context, Command program, std::vector<std::string> arguments) {
  program.arguments = std::move(arguments);
  return run(context, program);
}

bool answersItsVersion(const Context& context, const Command& program) {
  return runCLI(context, program, {"--version"}).succeeded().has_value();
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
Finished replaceServer(const Context& context, const Command& program, bool isClaude, const std::string& bridgePath) {
  auto runWith = [&](std::vector<std::string> arguments) { return runCLI(context, program, std::move(arguments)); };
  if (!isClaude) {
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
    : agent_(agent),
      ofShell_(Context(), "login shell",
               [](const Context& context) -> Result<Variables> {
                 return TRY(variablesOfShell(context.within(1min))).front();
               }),
      isOnPath_(Context(), agent.program, [this](const Context& context) -> Result<bool> {
        return answersItsVersion(context, program(context));
      }) {}

Command AgentRegistration::program(const Context& context) {
  auto environment = Environment::ofThisProcess();
  auto path = environment.get("PATH");
  auto ofShell = ofShell_.get(context.within(5s), {}).value_or(Variables());
  for (const auto& [name, value] : ofShell) environment.set(name, value);
  path = environment.get("PATH") + ":" + path;  // start-up files may begin with one of their own
  auto found = findProgram(agent_.program, path + ":" + usualProgramFolders()).value_or(agent_.program);
  environment.set("PATH", searchPathFor(found, path));
  return {.program = found, .environment = environment};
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
  if (target != "host") return fail("unknown target: {}", target);
  auto agent = program(call.context());
  if (!answersItsVersion(call.context(), agent)) return fail("{}", agent_.missing);
  auto added = replaceServer(call.context(), agent, &agent_ == &claudeCLI, bridgePath);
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
