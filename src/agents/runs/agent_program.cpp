#include "agents/runs/agent_program.h"

#include <signal.h>

#include "agents/adapters/stray_processes.h"

namespace pelora::agents {

Result<> runAgentProgram(Launcher& launcher, const Context& context, const AgentProgram& program) {
  const auto& invocation = program.invocation;
  auto variables = program.variables;
  variables.insert(invocation.variables.begin(), invocation.variables.end());
  auto command = launcher.newCLICommand(context, program.agent, invocation.arguments, variables);
  command.folder = program.folder;
  ProcessMark mark;
  mark.putOn(command);

  auto child = TRY(Child::start(command, {byLine(program.output), byLine(program.errorOutput)}));
  (void)child->write(context, invocation.input);  // a program need not read its input
  child->closeInput();
  auto status = child->wait(context);
  child->signal(SIGKILL);
  mark.endAll();  // before the outputs, which they may still hold
  bool heardAll = child->drain(status ? context : Context().within(1s));
  if (!status) return fail(status.error());
  if (!status->ok()) return fail("{}", status->text());
  if (!heardAll) return fail(context.cause());
  return {};
}

}  // namespace pelora::agents
