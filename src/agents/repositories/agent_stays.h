#pragma once

#include <map>

#include "agents/repositories/git_command.h"
#include "base/times.h"

// Agents can work in the user's checkout itself. The settings of the repository remember when one did, if it has
// changed what git runs there, so that the bridge runs nothing of theirs (settingsOfTheUser, checkHooks).
namespace pelora::agents {

struct AgentStay {
  std::string since;                            // in milliseconds
  std::map<std::string, std::string> programs;  // digests of what git runs there, as the agent finds it

  void members(auto&& json) {
    json("since", since);
    json("programs", programs);
  }
};
AgentStay newStay(const Context& context, const fs::path& checkout);

// To be told before the agent works there, and when it has ended.
Result<> noteAgentIn(const Context& context, const fs::path& checkout, const AgentStay& stay);
Result<> noteAgentGone(const Context& context, const fs::path& checkout, const AgentStay& stay, Time end);

// To be told when the bridge has switched branches there, from the commit `before` to a branch that began at `base` of
// the user: what agents have committed of these programs counts as if they had changed it now.
Result<> noteSwitch(const Context& context, const fs::path& checkout, const std::string& before,
                    const std::string& base);

// Whether one has ever worked there.
bool hasHadAgent(const Context& context, const fs::path& checkout);

// All branches on which agents have worked are noted, too. That outlives them: once such a branch is deleted here, its
// remote still has it.
void noteAgentsBranch(const Context& context, const fs::path& repository, const std::string& branch);

// Whether what a branch begins with may be an agent's word. Of a commit or a tag that can't be told.
bool mayBeOfAgent(const Context& context, const fs::path& repository, const std::string& base);

}  // namespace pelora::agents
