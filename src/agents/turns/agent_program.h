#pragma once

#include <functional>
#include <optional>

#include "agents/access/model_gateway.h"
#include "agents/cli/launcher.h"
#include "agents/turns/agent_command_line.h"
#include "agents/turns/agent_listener.h"
#include "bridge/process_context.h"

namespace pelora::agents {

// One turn of an agent, for its program.
struct ProgramCall {
  CLITurn turn;     // names the model service itself, which the program only gets lent, and no tools
  fs::path folder;  // in which the agent works
  Variables variables = {};
  std::optional<MCPProcessContext> tools = {};  // what the bridge is to know as its tool server; none: it isn't one
};

// Carries it out, from what the program needs beside all this to its end. Fails as the program does, and with notBegun
// when that couldn't be started.
Result<> callAgentProgram(Launcher& launcher, ModelGateway& gateway, const ProgramCall& call, AgentListener& listener);

// The program alone.
struct AgentProgram {
  using Lines = std::function<void(std::string_view line)>;

  std::string agent;
  fs::path folder;
  CLIInvocation invocation;
  Variables variables;        // beside those of the invocation
  std::string key = {};       // of its model service, which may repeat it: nobody hears that
  Lines output, errorOutput;  // each on a thread of its own; may be left out

  // After the lines of the output that came at once: whoever passes them on together keeps up with any program.
  std::function<void()> caughtUp = {};
};

// Runs it to its end. It fails as the program does: "exit status 1". When the context ends first, so does the program.
// Nothing that it has started goes on after this, in whatever session it runs. A line of more than 1 MiB is left out.
Result<> runAgentProgram(Launcher& launcher, const Context& context, const AgentProgram& program);

}  // namespace pelora::agents
