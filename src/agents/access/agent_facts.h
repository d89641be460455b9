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
  std::string type;                 // what the service calls the content
  std::string variable;             // names another folder to the program
  std::vector<std::string> others;  // variables with another sign-in, which the program would rather take

  // For this process and the programs that it starts.
  fs::path path() const;
  // For a shell that has variables of its own: "${CODEX_HOME:-$HOME/.codex}/auth.json".
  std::string pathInShell() const;
};

// All that is known of an agent without its program. A new one begins here. Then it needs an adapter for AI turns
// (provider_factories.cpp), a command line for runs without these (agent_command_line.cpp), its names in the service
// (execution_protocol.cpp), and a way to install it (set_up.cpp).
struct AgentFacts {
  std::string name, label;
  std::string product;                       // "Claude Code"
  std::string provider;                      // of its models, as long as it hasn't listed them
  std::vector<std::string> ownChoices = {};  // model names that mean the program's own default
  std::string fullNames = {};                // see runtime::ProviderInstance
  bool addsVersion = false;                  // to the address of a model service
  std::string program;
  std::string DevEnvironment::*chosenPath;  // the program that the user has named
  ManagedCompatibility tried;
  std::vector<std::string> statusArguments;      // tell whether the user is signed in
  std::vector<std::string> loginArguments = {};  // sign in
  bool silentWhenSignedOut = false;
  std::optional<SignInFile> signIn = {};
  bool chats = false;                             // also with the user, and in a terminal
  bool needsHelper = false;                       // a script of ours that speaks with it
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
