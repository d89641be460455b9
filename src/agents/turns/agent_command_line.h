#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/access/model_service.h"
#include "agents/cli/cli_launch.h"

// The command lines of the user's agents for one turn.
namespace pelora::agents {

// What a turn may do in the folder in which it works.
enum class CLIAccess {
  none,        // the agent has no tools at all
  read,        // it looks at files, and calls the bridge's tools
  ask,         // the same, and claude asks the user for more; it gets no shell
  edit,        // it changes files and runs commands: claude asks before, codex has a sandbox
  everything,  // unasked, on a machine or in a container that is there for nothing else
};

struct CLITurn {
  std::string agent;  // "claude", "codex", "cursor" or "opencode"
  CLIAccess access = CLIAccess::read;
  std::string prompt;

  std::string model, reasoningEffort, serviceTier;  // as requests name them
  ModelService service = {};

  // The agent's own name for the conversation that goes on. Claude also takes one, a UUID, for a new conversation.
  std::string session = {};
  bool resume = false;
  std::string skills = {};  // which that conversation knows; see Launcher::skillsFor()
  bool ephemeral = false;   // nobody will go on with it: it stays out of the user's own history of codex

  std::vector<fs::path> images = {};
  std::vector<std::string> tools = {};  // starts the bridge as tool server; claude can't ask for anything without it
};

struct CLIInvocation {
  std::vector<std::string> arguments;
  std::string input;    // for its standard input: the prompt, since other users can read arguments
  Variables variables;  // beside others
};

// All but cursor tell what they do in events, which AgentOutput reads.
CLIInvocation cliInvocation(const CLITurn& turn);

// For agents that look at pictures with their own tools.
std::string promptWithImages(std::string prompt, const std::vector<fs::path>& images);

// "codex" for " Codex"; claude when none is named.
std::string normalizeCLI(std::string_view agent);

// The model to name to the agent's program; empty when it shall use its own.
std::string normalizeSubscriptionCLIModel(std::string_view agent, std::string_view model);

// In lower case; "off" when the request wants none.
std::string normalizeReasoningEffort(std::string_view effort);

// The effort to name to the agent; empty when it shall use its own.
std::string effortToName(std::string_view effort);

// "fast", or empty for the usual one.
std::string normalizeServiceTier(std::string_view agent, std::string_view tier);

}  // namespace pelora::agents
