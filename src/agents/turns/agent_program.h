#pragma once

#include <functional>

#include "agents/cli/launcher.h"
#include "agents/turns/agent_command_line.h"

namespace pelora::agents {

// One turn of an agent's program.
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

// Whoever hears the program may end it with this error when it has said all. That is a success.
inline constexpr ErrorKind turnIsOver{"turn is over"};

// Runs it to its end. It fails as the program does: "exit status 1". When the context ends first, so does the program.
// Nothing that it has started goes on after this, in whatever session it runs. A line of more than 1 MiB is left out.
Result<> runAgentProgram(Launcher& launcher, const Context& context, const AgentProgram& program);

}  // namespace pelora::agents
