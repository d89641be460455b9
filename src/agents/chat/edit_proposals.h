#pragma once

#include "bridge/toolbox.h"
#include "http/message.h"

// How a change that an agent proposes to the document that the user has open reaches the user. The agent calls a tool
// of its MCP server, a process of its own; that tells the daemon, and the daemon those who watch the conversation.
namespace pelora::agents {

// For the MCP server: toolbox.afterCall(surfaceEditProposals(bridge)). The call fails where nobody can see the proposal.
Toolbox::Step surfaceEditProposals(Bridge& bridge);

// For the daemon, behind fromOwnProcess().
void handleInternalEditProposal(http::Request& request, http::ResponseWriter& reply, Bridge& bridge);

}  // namespace pelora::agents
