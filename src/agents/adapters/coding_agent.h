#pragma once

#include <memory>
#include <optional>

#include "agents/access/model_service.h"
#include "agents/adapters/opencode/opencode_config.h"
#include "agents/adapters/turn_needs.h"
#include "base/text.h"

// The programs of the user's agents: their command lines, what their output means, how they reach their models.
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
  std::string agent;  // the name in its AgentFacts
  CLIAccess access = CLIAccess::read;
  std::string prompt;

  std::string model, reasoningEffort, serviceTier;  // as requests name them
  ModelService service = {};
  bool hasOwnModel = false;  // the program's own sign-in on this machine counts, with the user's settings for it

  // The agent's own name for the conversation that goes on. Claude also takes one, a UUID, for a new conversation.
  std::string session = {};
  bool resume = false;
  std::string skills = {};  // which that conversation knows; see Launcher::skillsFor()
  bool ephemeral = false;   // nobody will go on with it: it stays out of the user's own history of codex

  std::vector<fs::path> images = {};
  std::string worktree = {};  // all of it may be changed, also around the agent's folder
  TurnTools tools = {};  // claude can't ask for anything without them

  // Another service names its own model, if any; codex refuses to be told two.
  ModelService namedService() const;

  // For programs that would take some prompts for options, or for commands of their own.
  std::string plainPrompt() const;

  bool hasTools() const { return !tools.command.empty() && access != CLIAccess::none; }
};

struct CLIInvocation {
  std::vector<std::string> arguments;
  std::string input;    // for its standard input: the prompt, since other users can read arguments
  Variables variables;  // beside others

  void add(std::initializer_list<std::string> words) { arguments.insert(arguments.end(), words); }
  // For what somebody has typed. As a word of its own, "--share" would be an option.
  void addOption(const std::string& name, const std::string& value);
  void addModel(const CLITurn& turn);
};

// The content of a line of an agent's output; mostly one of these, or nothing.
struct AgentLine {
  std::string text;            // the next piece of the answer
  bool isFromProgram = false;  // the text isn't the model's: a warning, or why there is no answer
  std::string answer;          // the last message once more, when the turn is complete
  std::string progress;        // what the agent is doing: "Using local tools..."
  std::string session;         // the agent's own name for the conversation, by which it can be resumed
  bool isRefused = false;      // by the model, for what the conversation holds
  bool isOver = false;         // nothing more will come: codex takes up to six more seconds to end
};

// Parses what an agent's program writes to its standard output in one turn. By itself it takes each line for text. The
// error output is no use for this: it has warnings, and from codex its whole prompt.
class AgentOutput {
 public:
  virtual ~AgentOutput() = default;

  virtual AgentLine read(std::string_view line) { return {.text = std::string(line) + "\n", .isFromProgram = true}; }

  // Why the answer is incomplete though the program has reported no error, as opencode does. Else empty.
  virtual std::string_view brokenOff() const { return {}; }

 protected:
  std::string paragraph(std::string_view text) {
    if (text.empty()) return {};
    return (std::exchange(said_, true) ? "\n\n" : "") + std::string(text);
  }

  bool said_ = false;  // some text of the answer
};

// A model service for a program in a container, which has nothing of the user's there.
struct ContainerService {
  std::string name;  // for the gateway
  std::string baseURL, credential;
  OpencodeModel model = {};  // of an agent that has none of its own
};

// What has to be known of an agent's program, beside AgentFacts. Each agent has one, in the folder of its name.
class CodingAgent {
 public:
  virtual ~CodingAgent() = default;

  // The command line for one turn.
  virtual CLIInvocation invocation(const CLITurn& turn) const = 0;

  // What must stand before these arguments in this folder. Fails where the program would run what the folder brings.
  virtual Result<std::vector<std::string>> settingsFor(const Context&, const fs::path&) const {
    return std::vector<std::string>();
  }

  virtual std::unique_ptr<AgentOutput> output() const { return std::make_unique<AgentOutput>(); }

  // The one of its maker, with the key from the user's sign-in, if there is any. An agent without a service can't work
  // in a container.
  virtual ContainerService ownService() const { return {}; }

  // Why that key can't be used: as the error of a run, or with advice.
  struct Trouble {
    std::string error, detail, advice;
  };
  virtual std::optional<Trouble> signInTrouble() const { return {}; }

  // Whether the user is signed in on this system, by what lies there.
  virtual bool hasSignIn() const { return !ownService().credential.empty(); }

  // Leads a program in a container to its service, which has the gateway's address there, and a grant for a key.
  virtual void useService(CLIInvocation&, const ContainerService&) const {}
};

// That of claude for any other name.
const CodingAgent& codingAgent(std::string_view name);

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
