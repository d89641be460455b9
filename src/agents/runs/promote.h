#pragma once

#include <string>

#include "agents/runs/run_registry.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

// How a run's branch leaves this machine: to the repository's origin, with a pull request where `gh` can open one.
namespace pelora::agents {

// Answers `/code-agent/promote`.
void addPromoteRoute(Room& room, Bridge& bridge, RunRegistry& runs);

// Where people read the repository, by the address from which it is cloned; empty when that can't be told. Without a
// user or token that stands in the address.
std::string remoteWebURL(std::string_view remote);

// The page that compares two branches and offers a pull request.
std::string compareURL(const std::string& web, std::string_view base, std::string_view branch);

}  // namespace pelora::agents
