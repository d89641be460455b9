#pragma once

#include <memory>
#include <string>
#include <vector>

#include "agents/managed/cli_launch.h"
#include "bridge/process_context.h"
#include "chat/builder_tools.h"
#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

// For agents that else give up after some minutes: a tool may have to wait for the user.
inline constexpr int longestToolCall = 7 * 24 * 60 * 60;  // seconds

// How an agent starts the bridge as its tool server for one turn.
struct RunTools {
  std::vector<std::string> command;  // as the agent sees the program; empty when the turn needs no tools of ours
  std::shared_ptr<void> held;        // removes what the server would have read; to be dropped when the turn has ended

  std::vector<std::string> arguments() const { return {command.begin() + 1, command.end()}; }
};

// For a server that is to know `context`. What it reads lies in `folder` until then.
Result<RunTools> toolServer(Bridge& bridge, const CLILaunchMode& mode, const fs::path& folder,
                            const MCPProcessContext& context);

// `agent` names it in the log, `folder` is where it works.
Result<RunTools> prepareManagedMCPContext(Bridge& bridge, chat::BuilderTools& builder, std::string_view agent,
                                          const CLILaunchMode& mode, const fs::path& folder,
                                          const runtime::ExecutionRequest& request);

// What the turn builds on, and which of its pictures only show how that shall look.
ToolScope toolScopeOf(const runtime::ExecutionRequest& request);

}  // namespace pelora::agents
