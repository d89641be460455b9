#pragma once

#include "agents/cli/cli_launch.h"
#include "runtime/protocol/execution_request.h"

// Where agents work in turns that belong to no project. Each conversation of each account has a folder of its own:
// what one agent leaves there, the next one reads, and may go by.
namespace pelora::agents {

// Names the folder in the request, unless that has one. It is the same for every turn, since agents know their sessions
// by it, and lies in `all`, where no turn works.
Result<> giveFolder(runtime::ExecutionRequest& request, const fs::path& all, const CLILaunchMode& mode);

// Removes what has lain in the folder for more than a day, but no folders that hold something.
void removeOld(const fs::path& folder);

}  // namespace pelora::agents
