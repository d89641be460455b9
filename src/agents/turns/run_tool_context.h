#pragma once

#include "agents/adapters/turn_needs.h"
#include "bridge/process_context.h"
#include "chat/builder_tools.h"
#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

// The command that starts the bridge as tool server with this context. It can be used until the tools are dropped.
Result<TurnTools> toolServer(Bridge& bridge, const MCPProcessContext& context);

// Whether a turn by an adapter is for an agent that works with the wiki, and not for a single answer.
bool needsTools(const runtime::ExecutionRequest& request);

// The same for such a turn; empty for others. `agent` is its name in the log.
Result<TurnTools> prepareManagedMCPContext(Bridge& bridge, chat::BuilderTools& builder, std::string_view agent,
                                           const runtime::ExecutionRequest& request);

// The account that the turn began under.
inline Account accountOfTurn(const runtime::ExecutionRequest& request) {
  return {request.service, request.tenantID, request.userID};
}

// What the turn builds on, and which of its pictures only show how that shall look.
ToolScope toolScopeOf(const runtime::ExecutionRequest& request);

}  // namespace pelora::agents
