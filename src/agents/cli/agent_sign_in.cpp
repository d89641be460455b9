#include "agents/cli/agent_sign_in.h"

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

bool programSaysSo(const Launcher& launcher, const Context& context, const CLILaunchMode& mode,
                   const AgentFacts& agent) {
  auto command = cliCommand(mode, agent.name, agent.statusArguments);
  command.environment = launcher.cliChildEnv(mode);
  command.folder = "/";  // away from any repository, whose settings the program might follow
  return run(context.within(8s), command).succeeded().has_value();
}

bool hasFileInWSL(const Context& context, const CLILaunchMode& mode, const std::string& file) {
  auto look = wslLoginCommand(mode.distro, fmt::format("test -s \"{}\" && echo yes || echo no", file));
  auto answer = wslProbe(context, "signin", look);
  return answer && answer->find("yes") != answer->npos;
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
  return codingAgent(agent->name).hasSignIn();
}

}  // namespace pelora::agents
