#pragma once

#include <map>
#include <string>
#include <vector>

#include "bridge/device.h"
#include "runtime/protocol/provider_instance.h"

namespace pelora::agents {

// The versions of a program that were tried.
struct ManagedCompatibility {
  std::string minimum, maximum;
};

// All that is known of an agent without its program.
struct AgentFacts {
  std::string name, label;
  std::string provider;  // of its models, until it has told them
  std::string program;
  std::string DevEnvironment::*chosenPath;  // the program that the user has named
  ManagedCompatibility tried;
  std::vector<std::string> statusArguments;  // tell whether the user is signed in
  std::vector<std::string> loginArguments;   // sign in
  bool silentWhenSignedOut = false;
  bool needsHelper = false;                  // a script of ours that speaks with it
  std::map<std::string, std::string> homes;  // of its own: variables, and places in its folder
  runtime::RuntimeCapabilities capabilities;
};

const std::vector<AgentFacts>& allAgents();

// Any name that is none of an agent means Claude.
const AgentFacts& factsOf(std::string_view agent);

}  // namespace pelora::agents
