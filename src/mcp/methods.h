#pragma once

#include <optional>

#include "bridge/room.h"
#include "bridge/toolbox.h"
#include "mcp/json_rpc.h"

namespace pelora::mcp {

// Answers one message of an MCP client. None for a notification.
std::optional<RPCResponse> dispatch(const Context& context, const Toolbox& toolbox, const RPCRequest& request);

// The answer to a message that can't be read.
RPCResponse unreadable(const Error& error);

// POST /mcp/messages: one message a request.
Room room(const Toolbox& toolbox);

}  // namespace pelora::mcp
