#include "agents/turns/agent_program.h"

#include <signal.h>

#include "agents/access/agent_facts.h"
#include "agents/access/project_python.h"
#include "agents/turns/agent_driver.h"
#include "agents/turns/run_tool_context.h"
#include "base/stray_processes.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

// What is prepared for the program, until this is dropped.
struct Provisions {
  LentService lent;
  TurnTools tools;
};

Result<Provisions> provide(Bridge& bridge, ModelGateway& gateway, const ProgramCall& call) {
  const auto& [agent, service] = std::tie(call.turn.agent, call.turn.service);
  Provisions provisions{.lent = TRY(gateway.lend(agent, service))};
  if (!call.tools || !factsOf(agent).takesTools) return provisions;
  provisions.tools = TRY_IN("could not prepare Pelora MCP context", toolServer(bridge, *call.tools));
  return provisions;
}

}  // namespace

Result<> callAgentProgram(Launcher& launcher, ModelGateway& gateway, ProgramCall& call, AgentListener& listener) {
  launcher.awaitLoginShell(listener.program());  // it may know where the user's settings are
  auto provisions = provide(launcher.bridge(), gateway, call);
  if (!provisions) return fail(notBegun, "{}", provisions.error().text());
  std::string skills;
  if (call.turn.access != CLIAccess::none) skills = launcher.skillsFor(listener.program(), call.turn.skills);
  auto turn = call.turn;
  turn.prompt.insert(0, skills);
  if (turn.access >= CLIAccess::edit) turn.prompt += environmentInstructions(call.folder);
  turn.service = provisions->lent.service;
  turn.tools = provisions->tools;
  const auto& signIn = factsOf(turn.agent).signIn;
  turn.hasOwnModel = !turn.service.active() && !(signIn && call.variables.contains(signIn->variable));
  return runAgentProgram(launcher, listener.program(),
                         {.agent = turn.agent,
                          .folder = call.folder,
                          .invocation = codingAgent(turn.agent).invocation(turn),
                          .variables = call.variables,
                          .key = call.turn.service.apiKey,
                          .output = [&](std::string_view line) { listener.onLine(line); },
                          .errorOutput = [&](std::string_view line) { listener.onErrorLine(line); },
                          .caughtUp = [&] { listener.flush(); }});
}

Result<> runAgentProgram(Launcher& launcher, const Context& context, const AgentProgram& program) {
  const auto& invocation = program.invocation;
  auto arguments = TRY(codingAgent(program.agent).settingsFor(context, program.folder));
  arguments.insert(arguments.end(), invocation.arguments.begin(), invocation.arguments.end());
  auto variables = program.variables;
  variables.insert(invocation.variables.begin(), invocation.variables.end());
  auto command = launcher.newCLICommand(context, program.agent, arguments, variables);
  command.folder = program.folder;
  ProcessMark mark;
  mark.putOn(command);

  auto lines = [&](const AgentProgram::Lines& handler) {
    if (!handler) return OutputHandler();
    return byLine([&handler, &key = program.key](std::string_view line) {
      // Services of the user's own take keys as short as "x".
      bool repeats = key.size() >= 12 && line.find(key) != line.npos;
      handler(repeats ? text::replaceAll(std::string(line), key, "[redacted]") : line);
    });
  };
  auto output = lines(program.output);
  if (output && program.caughtUp) {
    output = [each = std::move(output), &program](const Context& context, std::string_view bytes) {
      each(context, bytes);
      program.caughtUp();
    };
  }
  auto child = TRY(Child::start(command, {std::move(output), lines(program.errorOutput)}));
  (void)child->write(context, invocation.input);  // a program need not read its input
  child->closeInput();
  auto status = child->wait(context);
  mark.endAll();  // before the outputs, which they may still hold
  child->signal(SIGKILL);
  bool isComplete = child->drain(status ? context : Context().within(1s));
  if (!status && status.error().is(turnIsOver)) return {};
  if (!status) return fail(status.error());
  if (!status->ok()) return fail("{}", status->text());
  if (!isComplete) return fail(context.cause());
  return {};
}

}  // namespace pelora::agents
