#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "bridge/device.h"
#include "runtime/protocol/provider_instance.h"

namespace pelora::agents {

// The versions of a program that this one was tested with.
struct ManagedCompatibility {
  std::string minimum, maximum;
};

// Where a program keeps the user's sign-in.
struct SignInFile {
  std::string folder, name;         // in the user's home: ".codex", "auth.json"
  std::string type, format;         // what the service calls the content
  std::string variable;             // names another folder to the program
  std::vector<std::string> others;  // variables with another sign-in, which the program would rather take

  // For this process and the programs that it starts.
  fs::path path() const;
};

// What keeps the program of an agent from harm, outside of a container.
enum class Guard {
  none,       // it does what it likes, or has a sandbox of which nothing is known
  questions,  // it asks the user first
  sandbox,    // for all its commands, and it asks nobody
};

// All that is known of an agent without its program; what the program does is told in its folder of agents/adapters.
// Whatever isn't said of a new agent, it can't do and doesn't get.
struct AgentFacts {
  std::string name, label;
  std::string adapterID;                     // what the service calls it: "codex-cli"
  std::vector<std::string> backends;         // where the service can have it work, see ExecutionTarget
  std::string product;                       // "Claude Code"
  std::string programLabel = {};             // "Codex CLI", where that isn't the same
  std::string provider;                      // of its models, as long as it hasn't listed them
  std::vector<std::string> ownChoices = {};  // model names that mean the program's own default
  std::string fullNames = {};                // see runtime::ProviderInstance
  bool addsVersion = false;                  // to the address of a model service
  std::string program;
  std::string DevEnvironment::*chosenPath = {};  // the program that the user has named
  ManagedCompatibility tried;
  std::vector<std::string> statusArguments;      // tell whether the user is signed in
  std::vector<std::string> loginArguments = {};  // sign in
  bool silentWhenSignedOut = false;
  std::optional<SignInFile> signIn = {};
  std::string installLine = {};                   // for any shell; without one it comes with the desktop application
  bool chats = false;                             // also with the user, and in a terminal
  bool needsHelper = false;                       // a script of ours that starts it anew for each AI turn
  bool forgets = false;                           // what it was told, and is told it anew with each message
  bool hasFastTier = false;                       // answers sooner, for more money
  bool isEngine = false;                          // for models of any service, which requests name
  bool canOnlyRead = false;                       // when it is told to
  bool takesSessionID = false;                    // a UUID, for a session that begins; others choose it themselves
  bool takesTools = false;                        // its command line can name a tool server
  bool thinksAloud = false;                       // only its last message is the answer, its error output for nobody
  Guard guard = Guard::none;                      // in runs
  std::map<std::string, std::string> homes = {};  // variables, each with its path below the agent's own folder
  runtime::RuntimeCapabilities capabilities;
};

const std::vector<AgentFacts>& allAgents();

// Null for any other name.
const AgentFacts* findAgent(std::string_view name);

// Those of Claude for any other name.
const AgentFacts& factsOf(std::string_view agent);

// Fails for an agent that isn't known. The name is in lower case.
Result<> checkAgent(std::string_view cli);

// The same, and for one with which people don't chat.
Result<> checkSupportedCLI(std::string_view cli);

// The instance by which the agent does AI turns: "codex-desktop".
std::string providerInstanceOf(std::string_view agent);

}  // namespace pelora::agents
