#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "bridge/bridge.h"
#include "http/routes.h"
#include "mcp/json_rpc.h"

namespace pelora::mcp {

// Answers one message of an MCP client. None for a notification.
std::optional<RPCResponse> dispatch(const Context& context, Bridge& bridge, const RPCRequest& request);

// The answer to a message that can't be read.
RPCResponse unreadable(const Error& error);

// POST /mcp/messages: one message a request.
void registerRoutes(http::RouteTable& routes, Bridge& bridge);

}  // namespace pelora::mcp
