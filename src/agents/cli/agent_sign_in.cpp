#include "agents/cli/agent_sign_in.h"

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

bool programSaysSo(const Launcher& launcher, const Context& context, const fs::path& program, const AgentFacts& agent) {
  Command command{.program = program,
                  .arguments = agent.statusArguments,
                  .folder = "/",  // away from any repository, whose settings the program might follow
                  .environment = launcher.cliChildEnv(program)};
  return run(context.within(8s), command).succeeded().has_value();
}

}  // namespace

bool cliSignedIn(Launcher& launcher, const Context& context, std::string_view name) {
  const auto* agent = findAgent(text::lower(text::trim(name)));
  if (!agent || agent->silentWhenSignedOut) return false;
  auto program = launcher.resolveCLILaunch(context, agent->name);
  if (program.empty()) return false;
  return programSaysSo(launcher, context, program, *agent) || (agent->signIn && codingAgent(agent->name).hasSignIn());
}

}  // namespace pelora::agents
