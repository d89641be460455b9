#pragma once

#include "agents/adapters/turn_needs.h"
#include "agents/cli/cli_launch.h"
#include "bridge/process_context.h"
#include "chat/builder_tools.h"
#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

// The bridge as tool server that is to know `context`. What it reads lies in `folder` until the tools are dropped.
Result<TurnTools> toolServer(Bridge& bridge, const CLILaunchMode& mode, const fs::path& folder,
                             const MCPProcessContext& context);

// The bridge as tool server, for a turn that needs one. `agent` names it in the log, `folder` is where it works.
Result<TurnTools> prepareManagedMCPContext(Bridge& bridge, chat::BuilderTools& builder, std::string_view agent,
                                           const CLILaunchMode& mode, const fs::path& folder,
                                           const runtime::ExecutionRequest& request);

// Under whom the turn began, whoever has signed in since.
inline Account accountOfTurn(const runtime::ExecutionRequest& request) {
  return {request.service, request.tenantID, request.userID};
}

// What the turn builds on, and which of its pictures only show how that shall look.
ToolScope toolScopeOf(const runtime::ExecutionRequest& request);

}  // namespace pelora::agents
